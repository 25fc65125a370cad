#pragma once
#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "PDF/Font/Font.h"

namespace flx::PDF {
class FontUsage;
}
namespace flx::xps {
class PackageWriterContext;
}

namespace flx::pdf2xps {

// A character code of a font, as pages show it.
struct CodeRecord {
  std::uint16_t glyph = 0;
  // Whether the text doesn't lead to the glyph by itself.
  bool needs_index = false;
  // What leads to the glyph in the font's part; 0 for nothing.
  char16_t unit = 0;
  // One unit or more, all of which XML can hold.
  std::u16string text;
  // In ems, as the part has it.
  double width = 0;
};

// A font of the document that becomes a part: it gets a glyph for each code that is asked for. Those of a
// Type 3 font are blank, since its characters are drawings.
class FontPart {
public:
  FontPart(const PDF::Font& font, std::string part_name);

  const std::string& GetPartName() const { return m_part_name; }
  const PDF::Font& GetFont() const { return m_font; }
  int GetUnitsPerEm() const { return m_units_per_em; }
  // The part's em in multiples of the font size. It is another only for Type 3 fonts: they may draw
  // characters of any size, of which the widest is taken for an em.
  static double GetEmSize(const PDF::Font& font);
  // In the order of their glyphs.
  const std::vector<std::uint32_t>& GetCodes() const { return m_codes; }
  // Of one of these.
  const std::u16string& GetText(std::uint32_t code) const { return m_records.at(code).text; }
  // Null when the part can't take another code.
  const CodeRecord* MapCharCode(std::uint32_t code);
  // The part takes no other codes from now on. A glyph without an outline is blank.
  std::vector<std::uint8_t> Encode(std::size_t segment_limit);

private:
  CodeRecord MakeRecord(std::uint32_t code);
  bool ChooseUnit(CodeRecord& record);

  PDF::Font m_font;
  int m_units_per_em;
  std::string m_part_name;
  std::unordered_map<std::uint32_t, CodeRecord> m_records;
  // In the order of their glyphs.
  std::vector<std::uint32_t> m_codes;
  std::map<char16_t, std::uint16_t> m_units;
  char16_t m_next_private_unit = 0xE000;
  bool m_is_written = false;
};

// All fonts of a document.
class FontParts {
public:
  explicit FontParts(xps::PackageWriterContext& context) : m_context(context) {}

  struct Entry {
    FontPart* part;
    const CodeRecord* record;
  };
  // What the pages to come will ask for. Fonts that start from now on have it at once, so that they may be
  // written early. Must outlive this; may be null.
  void SetUsage(const PDF::FontUsage* usage) { mp_usage = usage; }
  // Starts another part when the font's last one can't take the code.
  Entry Find(const PDF::Font& font, std::uint32_t code);
  // The one that has waited longest; null when none does.
  FontPart* TakePending();
  const std::vector<std::unique_ptr<FontPart>>& GetAll() const { return m_parts; }

private:
  void AddKnownCodes(FontPart& part, const PDF::Font& font) const;

  xps::PackageWriterContext& m_context;
  const PDF::FontUsage* mp_usage = nullptr;
  std::vector<std::unique_ptr<FontPart>> m_parts;
  // By the serial number of the font.
  std::unordered_map<std::uint64_t, FontPart*> m_latest;
  std::deque<FontPart*> m_pending;
};

}  // namespace flx::pdf2xps
