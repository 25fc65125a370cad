#pragma once
#include <cstdint>
#include <initializer_list>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "Common/Exception.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "PDF/Font/Font.h"
#include "SDF/PDFFile.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF {

// Big-endian numbers of 16 bits.
inline std::string Words(std::initializer_list<std::size_t> values) {
  std::string bytes;
  for (const std::size_t value : values) bytes += {static_cast<char>(value >> 8), static_cast<char>(value)};
  return bytes;
}

// A TrueType program of 2,000 units to the em, with an ascender of 1,600 and a descender of -400. Glyph 1 is
// blank. Any other glyph g advances by 100 g + 1,000, and is a curve from (0, 0) over (30, 60) to (90, 0).
struct SmallTrueType {
  struct CharMap {
    std::size_t platform, encoding;
    std::map<std::size_t, std::size_t> glyphs;
  };

  std::size_t glyph_count = 8;
  std::vector<CharMap> char_maps{};
  // Of the glyphs from 1 on.
  std::vector<std::string> names{};
  // Each glyph's instructions.
  std::string hints{};
  // If set, each glyph from 2 on is made of so many copies of the one before it instead.
  std::size_t copies = 0;
  // If set, the outlines come from this program instead.
  std::string cff{};

  std::string Build() const {
    std::map<std::string, std::string> tables;
    tables["head"] = Words({1, 0, 0, 0, 0, 0, 0x5F0F, 0x3CF5, 0, 2000}) + std::string(16, 0) +
                     Words({0, 0, 90, 60, 0, 8, 2, 1, 0});
    tables["hhea"] = Words({1, 0, 1600, 0x10000 - 400}) + std::string(26, 0) + Words({glyph_count});
    tables["maxp"] = Words({1, 0, glyph_count, 3, 1, 0, 0, 2, 0, 0, 0, 0, 16, 16, 0, 0});
    for (std::size_t glyph = 0; glyph < glyph_count; ++glyph)
      tables["hmtx"] += Words({100 * glyph + 1000, 0});
    if (cff.empty())
      AddOutlines(tables["glyf"], tables["loca"]);
    else
      tables["CFF "] = cff;
    if (!char_maps.empty()) tables["cmap"] = BuildCharMaps();
    tables["post"] = BuildNames();

    std::string directory = (cff.empty() ? Words({1, 0}) : "OTTO") + Words({tables.size(), 0, 0, 0}), data;
    for (const auto& [tag, table] : tables) {
      directory += tag + Words({0, 0, 0, 12 + 16 * tables.size() + data.size(), 0, table.size()});
      data += table + std::string(-table.size() % 4, 0);
    }
    return directory + data;
  }

private:
  void AddOutlines(std::string& outlines, std::string& offsets) const {
    for (std::size_t glyph = 0; glyph <= glyph_count; ++glyph) {
      offsets += Words({0, outlines.size()});
      if (glyph == 1 || glyph == glyph_count) continue;
      if (glyph > 1 && copies > 0) {
        outlines += Words({0xFFFF, 0, 0, 90, 60});
        for (std::size_t i = 1; i <= copies; ++i) outlines += Words({i < copies ? 0x22u : 2, glyph - 1, 0});
        continue;
      }
      outlines += Words({1, 0, 0, 90, 60, 2, hints.size()}) + hints + std::string("\1\0\1", 3) +
                  Words({0, 30, 60, 0, 60, 0x10000 - 60});
    }
  }
  std::string BuildCharMaps() const {
    std::string records = Words({0, char_maps.size()}), data;
    for (const CharMap& map : char_maps) {
      records += Words({map.platform, map.encoding, 0, 4 + 8 * char_maps.size() + data.size()});
      data += Words({12, 0, 0, 16 + 12 * map.glyphs.size(), 0, 0, 0, map.glyphs.size()});
      for (const auto& [code, glyph] : map.glyphs)
        data += Words({code >> 16, code, code >> 16, code, 0, glyph});
    }
    return records + data;
  }
  std::string BuildNames() const {
    if (names.empty()) return Words({3, 0}) + std::string(28, 0);
    std::string indices = Words({2, 0}) + std::string(28, 0) + Words({names.size() + 1, 0}), texts;
    for (std::size_t i = 0; i < names.size(); ++i) {
      indices += Words({258 + i});
      texts += static_cast<char>(names[i].size()) + names[i];
    }
    return indices + texts;
  }
};

// A document whose object 2 is a font.
class FontDoc {
public:
  explicit FontDoc(std::string_view entries, std::uint32_t pdfa_level = 0) : m_pdfa_level(pdfa_level) {
    Add(1, "<< /Type /Catalog >>").Add(2, "<< " + std::string(entries) + " >>");
  }
  // Also with object 3, a descriptor, and object 4, its program.
  FontDoc(const std::string& entries, int flags, std::string_view program, std::uint32_t pdfa_level = 0)
      : FontDoc(entries, pdfa_level) {
    Add(3, "<< /Flags " + std::to_string(flags) + " /FontFile2 4 0 R >>").AddStream(4, program);
  }

  FontDoc& Add(int obj_num, std::string_view text) {
    m_file.Add(obj_num, text);
    return *this;
  }
  FontDoc& AddStream(int obj_num, std::string_view data, std::string_view entries = "") {
    m_file.AddStream(obj_num, entries, data);
    return *this;
  }
  SDF::SDFDoc& GetDoc() {
    if (!mp_doc) {
      mp_doc = std::make_unique<SDF::SDFDoc>(
          std::make_unique<Filters::ExtBufInputFilter>(m_file.AddXRef().Bytes()), false, m_pdfa_level);
    }
    return *mp_doc;
  }
  Font GetFont(std::uint32_t obj_num = 2) { return Font(GetDoc().GetObj(obj_num)); }

private:
  SDF::PDFFile m_file;
  std::uint32_t m_pdfa_level;
  std::unique_ptr<SDF::SDFDoc> mp_doc;
};

// After a question mark when the font doesn't know it.
inline std::u16string GetText(const Font& font, std::uint32_t code, int capacity = 8) {
  std::u16string text(capacity, 0);
  int count = 0;
  const bool is_known = font.MapToUnicode(code, text.data(), capacity, count);
  return (is_known ? u"" : u"?") + text.substr(0, count);
}

// -1 when there is no answer.
inline int GetGlyph(const Font& font, std::uint32_t code) {
  std::uint32_t glyph = 0;
  return font.GetGlyphIndex(code, glyph) ? static_cast<int>(glyph) : -1;
}

// Empty when the call succeeds.
template <class Call>
std::string GetFailure(const Call& call) {
  try {
    call();
  } catch (const Common::Exception& failure) {
    return failure.GetMessage();
  }
  return "";
}

}  // namespace flx::PDF
