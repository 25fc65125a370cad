/*
 * Builds composite fonts in a document in two ways: from a TrueType program, or from a mere name
 * that a substitute font stands in for. For a program, CreateCIDTrueTypeDict reads the FreeType
 * face and fills in widths, the map from CIDs to glyphs, the texts, the descriptor and, on
 * request, the program itself. The requested encoding decides whether codes are glyph indexes or
 * UTF-16 units, and with it how the widths and maps are made. Both ways register their font under
 * a key through FindOrAddPrivateFont.
 */
#include <algorithm>
#include <cmath>
#include <functional>

#include <freetype/freetype.h>
#include <freetype/ftadvanc.h>

#include "Common/Text/UString.h"
#include "Common/Text/Uni.h"
#include "Filters/FilterWriter.h"
#include "FontSupport/FontCommon.h"
#include "PDF/Font/Creation/FontObjects.h"
#include "PDF/Font/Creation/FontSource.h"
#include "PDF/Font/FontImpl.h"
#include "PDF/Font/FontName.h"
#include "PDF/Font/FontProgram.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF {

using Fnt::FontSource;
using SDF::Obj;
using SDF::SDFDoc;

namespace {

// Codes have two bytes here, so this bounds CIDs, glyph indexes and UTF-16 units alike.
constexpr std::size_t s_cid_count = 0x10000;

// --- From a program

// By glyph index, in thousandths of the font size. Never empty.
std::vector<double> ReadAdvances(FT_Face face) {
  // The lower limit of 1 makes sure that there is an advances[0], which serves as the fallback
  // below and as the default width.
  std::vector<double> advances(std::clamp<FT_Long>(face->num_glyphs, 1, s_cid_count));
  for (std::size_t glyph = 0; glyph < advances.size(); ++glyph) {
    FT_Fixed advance = 0;
    // Without scaling FreeType answers in font units: 1139 of 2048 units become 556. A glyph that
    // fails gets the width of glyph 0, and glyph 0 itself gets 1000.
    if (FT_Get_Advance(face, glyph, FT_LOAD_NO_SCALE, &advance) == 0)
      advances[glyph] = std::round(static_cast<double>(advance) * 1000 / face->units_per_EM);
    else
      advances[glyph] = glyph == 0 ? 1000 : advances[0];
  }
  return advances;
}

// In ascending order.
template <class Visit>
void ForEachCharacter(FT_Face face, const Visit& visit) {
  // Works on the character map that is selected in the face, so one must be selected before.
  // FreeType sets the glyph to 0 when there are no more characters, which ends the loop.
  FT_UInt glyph = 0;
  for (FT_ULong code = FT_Get_First_Char(face, &glyph); glyph != 0 && code <= 0x10FFFF;
       code = FT_Get_Next_Char(face, code, &glyph)) {
    // Glyphs from 0x10000 on are left out, or the cast would turn them into other glyphs.
    if (glyph < s_cid_count) visit(static_cast<char32_t>(code), static_cast<std::uint16_t>(glyph));
  }
}

// The glyph index of each UTF-16 unit in the face's best character map.
std::vector<std::uint16_t> MapUnitsToGlyphs(FT_Face face) {
  const bool has_symbols = FontSupport::SelectUnicodeCharMap(face) == FontSupport::e_windows_symbol;
  // Units without a character stay at 0, the glyph for missing ones.
  std::vector<std::uint16_t> glyphs(s_cid_count);
  ForEachCharacter(face, [&](char32_t character, std::uint16_t glyph) {
    // Characters beyond the first plane take two units, and neither half has a glyph of its own.
    if (character < s_cid_count) glyphs[character] = glyph;
  });
  // Symbol fonts keep their characters from 0xF000 on. The codes 0 to 0xFFF are therefore looked
  // up anew, in place of what the loop above found for them.
  for (std::uint32_t code = 0; has_symbols && 0xF000 + code < s_cid_count; ++code)
    glyphs[code] = FontSupport::FindGlyphOrSymbol(face, code);
  return glyphs;
}

// High byte first, as the map from CIDs to glyphs wants it: 0x1234 becomes 12 34.
std::vector<std::uint8_t> ToBigEndian(const std::vector<std::uint16_t>& numbers) {
  std::vector<std::uint8_t> bytes;
  bytes.reserve(2 * numbers.size());
  for (const std::uint16_t number : numbers) {
    bytes.push_back(number >> 8);
    bytes.push_back(number & 0xFF);
  }
  return bytes;
}

// Of the characters that share a glyph the first is the usual one, unless it is a radical.
Fnt::TextsByCode MapGlyphsToTexts(FT_Face face) {
  Fnt::TextsByCode texts;
  const auto is_radical = [](char32_t character) { return character >= 0x2E80 && character <= 0x2FDF; };
  ForEachCharacter(face, [&](char32_t character, std::uint16_t glyph) {
    if (character >= 0xD800 && character <= 0xDFFF) return;
    // The key is the glyph index as a two-byte code, which is what strings hold when codes are
    // glyph indexes.
    std::u16string& text = texts[{glyph, 2}];
    // Relies on the ascending order of the visits. If U+2F00 and U+4E00 share a glyph, the radical
    // comes first and then gives way to the ideograph; whatever follows is ignored.
    if (!text.empty() && (!is_radical(text[0]) || is_radical(character))) return;
    char16_t units[2];
    text.assign(units, Uni::CodePoint_to_UTF16Nat(character, units, std::size(units)));
  });
  return texts;
}

// Lists the runs of CIDs that don't have the default width.
void PutWidths(Obj& descendant, const std::vector<double>& widths, double default_width) {
  // Widths of 500, 600, 600, 500, 700, 800 with a default of 500 give the list 1 2 600 4 [700
  // 800]. A run of equal widths is written as first CID, last CID and width, any other run as
  // first CID and an array.
  descendant.PutNumber(SDF::e_DW, default_width);
  Obj* const list = descendant.PutArray(SDF::e_W);
  for (auto start = widths.begin(), end = start; end != widths.end();) {
    start = std::find_if(end, widths.end(), [&](double width) { return width != default_width; });
    end = std::find(start, widths.end(), default_width);
    // Both are at the end of the list here, as otherwise the run would hold at least one width.
    if (start == end) break;
    list->PushBackNumber(static_cast<double>(start - widths.begin()));
    // Looks for two neighbours that differ; finding none means that the whole run has one width. A
    // single CID goes into an array instead.
    if (end - start > 1 && std::adjacent_find(start, end, std::not_equal_to()) == end) {
      list->PushBackNumber(static_cast<double>(end - 1 - widths.begin()));
      list->PushBackNumber(*start);
    } else {
      Obj* const run = list->PushBackArray();
      std::for_each(start, end, [&](double width) { run->PushBackNumber(width); });
    }
  }
}

// The defaults are what a font from bytes in memory gets.
struct Request {
  bool embed = true, subset = true;
  Font::Encoding encoding = Font::e_Indices;
  // The caller writes the texts of the glyphs that it uses in place of these.
  bool has_interim_texts = false;
};

// These two answer the width of each CID.
std::vector<double> UseGlyphIndexCodes(FT_Face face, Obj& font, Obj& descendant, std::vector<double> advances,
                                       bool has_interim_texts) {
  // Code, CID and glyph index are the same number here, so the advances serve as widths unchanged.
  descendant.PutName(SDF::e_CIDToGIDMap, "Identity");
  const std::string texts = Fnt::FormatToUnicodeCMap(MapGlyphsToTexts(face));
  const std::span bytes(reinterpret_cast<const std::uint8_t*>(texts.data()), texts.size());
  // Interim texts go in uncompressed, as others will take their place.
  font.Put(SDF::e_ToUnicode, has_interim_texts ? font.GetDoc()->CreateIndirectStream(bytes)
                                               : Fnt::CreateFlateStream(*font.GetDoc(), bytes));
  return advances;
}

// The CID is a UTF-16 unit here, so there are 65536 widths, and the map to glyphs takes 131072
// bytes before compression.
std::vector<double> UseUnicodeCodes(FT_Face face, Obj& font, Obj& descendant,
                                    const std::vector<double>& advances) {
  const std::vector<std::uint16_t> glyphs = MapUnitsToGlyphs(face);
  descendant.Put(SDF::e_CIDToGIDMap, Fnt::CreateFlateStream(*font.GetDoc(), ToBigEndian(glyphs)));
  font.Put(SDF::e_ToUnicode, Fnt::CreateIdentityToUnicodeCMap(*font.GetDoc()));
  std::vector<double> widths;
  widths.reserve(glyphs.size());
  // The map can name glyphs beyond those that were measured; they get the width of glyph 0.
  for (const std::uint16_t glyph : glyphs) widths.push_back(advances[glyph < advances.size() ? glyph : 0]);
  return widths;
}

Obj* CreateCIDTrueTypeDict(SDFDoc& doc, const FontSource& source, const Request& request) {
  FT_FaceRec* const face = source.GetFace();
  // MapGlyphsToTexts reads whatever map is selected and doesn't choose one itself.
  FontSupport::SelectUnicodeCharMap(face);
  Obj* const font = Fnt::CreateFontDict(doc, SDF::e_Type0, source.GetName());
  Obj& descendant = Fnt::PutIdentityEncoding(*font, SDF::e_CIDFontType2);
  const std::vector<double> advances = ReadAdvances(face);
  const std::vector<double> widths =
      request.encoding == Font::e_Indices
          ? UseGlyphIndexCodes(face, *font, descendant, advances, request.has_interim_texts)
          : UseUnicodeCodes(face, *font, descendant, advances);
  // With codes in Unicode every unit without a glyph has the width of glyph 0. Taking that as the
  // default keeps all of them out of the list.
  PutWidths(descendant, widths, advances[0]);
  Obj* const descriptor = source.CreateDescriptor(doc);
  // There is at least one width in either encoding, so the iterator can be read.
  descriptor->PutNumber(SDF::e_MaxWidth, *std::max_element(widths.begin(), widths.end()));
  descendant.Put(SDF::e_FontDescriptor, descriptor);
  if (request.embed) source.EmbedAsTrueType(*font, *descriptor, request.subset);
  return font;
}

constexpr Fnt::FontMaker s_cid_maker = {"Type0Font.cpp", "flx::PDF::Fnt::Type0Font::CreateCIDTrueTypeFont",
                                        "flx::PDF::Fnt::CreateCIDTrueTypeFontHelper"};

Font CreateFromSource(SDFDoc& doc, const FontSource& source, const Request& request) {
  // The encoding is part of the key, since the same program yields different maps and widths for
  // each.
  return Font(Fnt::FindOrAddPrivateFont(doc, source.GetKey() + '_' + std::to_string(request.encoding),
                                        [&] { return CreateCIDTrueTypeDict(doc, source, request); }));
}

// --- From a name

void PutNames(Obj& descriptor, const std::string& name) {
  descriptor.PutName(SDF::e_FontName, name);
  descriptor.PutString(SDF::e_FontFamily, name);
}

Obj* CreateSubstFontDict(SDFDoc& doc, const std::string& name, Uni::CharSet char_set) {
  Obj* const font_dict = Fnt::CreateFontDict(doc, SDF::e_Type0, name);
  // Starts out empty. When a document is saved, an array under this key is read as the list of the
  // codes in use.
  font_dict->PutArray(SDF::e_private_Subst);
  font_dict->PutName(SDF::e_ToUnicode, "Identity-H");
  Obj& descendant = Fnt::PutIdentityEncoding(*font_dict, SDF::e_CIDFontType0);
  descendant.PutNumber(SDF::e_private_CharSet, char_set);
  Obj& descriptor = *descendant.PutDict(SDF::e_FontDescriptor);
  descriptor.PutName(SDF::e_Type, SDF::e_FontDescriptor);
  PutNames(descriptor, name);

  Font font(font_dict);
  // The substitute writes its own name there.
  PutNames(*font.InitSubstFontDescriptor(), name);
  // Has to come after the names are put back, or the font would read those of the substitute.
  font.ReadFontDescriptor();
  return font_dict;
}

Font CreateSubstFont(SDFDoc& doc, const FontName& font_name, const UString* sample_text) {
  const std::string name = AppendStyleSuffix(font_name);
  // The character set comes from the sample text, or is the default without one. It is part of the
  // key too, so one name can stand for several fonts, one for each set.
  const Uni::CharSet char_set =
      sample_text ? Uni::DetectCharSet(sample_text->Units()).char_set : Uni::e_default_charset;
  return Font(Fnt::FindOrAddPrivateFont(doc, name + '_' + std::to_string(char_set),
                                        [&] { return CreateSubstFontDict(doc, name, char_set); }));
}

}  // namespace

Font Font::CreateCIDTrueTypeFont(SDFDoc& doc, const UString& path, bool embed, bool subset, Encoding encoding,
                                 std::uint32_t collection_index) {
  return CreateFromSource(doc, FontSource(s_cid_maker, path, collection_index), {embed, subset, encoding});
}

Font Font::CreateCIDTrueTypeFont(SDFDoc& doc, std::span<const std::uint8_t> bytes) {
  return CreateFromSource(doc, FontSource(s_cid_maker, bytes), {});
}

// For importers, which know the texts of the glyphs better than the font does.
Font Font::CreateCIDTrueTypeFont(SDFDoc& doc, Filters::Filter& input, std::uint32_t collection_index) {
  return CreateFromSource(doc, FontSource(s_cid_maker, input, collection_index),
                          {.subset = false, .has_interim_texts = true});
}

void Font::WriteFontEncodingSimple(Filters::FilterWriter& writer) const {
  const FontImpl* const mp_impl = GetImpl();
  FLX_CHECK(mp_impl, "Bad font");
  // A composite font has its program in the descendant, so the question is passed on.
  if (GetType() == e_Type0) return GetDescendant().WriteFontEncodingSimple(writer);
  const Fnt::FontProgram* const program = mp_impl->LoadFontFace();
  // Writes 131072 bytes in any case, two for each UTF-16 unit; without a program they are all 0.
  writer.WriteBuffer(ToBigEndian(program ? MapUnitsToGlyphs(program->Borrow().Get())
                                         : std::vector<std::uint16_t>(s_cid_count)));
  writer.FlushAll();
}

Font Font::CreateFromName(SDFDoc& doc, const char* name, const UString* sample_text) {
  // A null name counts as an empty one.
  return CreateSubstFont(doc, NormalizeFontName(name ? name : ""), sample_text);
}

Font Font::CreateFromFont(SDFDoc& doc, const Font& model, const UString* sample_text) {
  const char* const name = model.GetName();
  // Weight and slant of the model are passed along with its name, as the name alone may not tell
  // them.
  return CreateSubstFont(doc, NormalizeFontName(name, model.IsForceBold(), model.IsItalic()), sample_text);
}

}  // namespace flx::PDF
