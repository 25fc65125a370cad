/*
 * Serves the 14 standard fonts from built-in data: their metrics, their usual names, shared font
 * objects that draw their glyphs, and new dictionaries for documents. The enum value of a font
 * indexes both the metric records and the font objects, and `Base14FromName` does arithmetic on
 * it, so the enum's order ties all of these together. Drawing and embedding take the fonts from
 * the resource document and throw without it, while metrics and names do without. Records and font
 * objects are made on first use and then shared.
 */
#include "PDF/Font/Substitutes/StandardFonts.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <mutex>
#include <string>

#include "Common/Exception.h"
#include "PDF/Font/FontImpl.h"
#include "PDF/Font/Substitutes/StdGlyphWidthTable.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF::Fnt {

namespace {

// `e_null` comes right after the last font, so its value is also their number.
constexpr std::size_t s_font_count = Font::e_null;

// The cast turns a negative value into a huge one, so a single comparison rejects both ends.
bool IsStandard(Font::StandardType1Font type) { return static_cast<std::size_t>(type) < s_font_count; }

// Apps tell failures apart by file and function, which for these aren't the ones that throw.
[[noreturn]] void Fail(const char* condition, const char* file, const char* function, const char* message) {
  throw Common::Exception(condition, __LINE__, file, function, message);
}

// The box is left, bottom, right, top. The name must be spelled as in `StdGlyphWidthTable`, or
// `widths` would be null, and `GetStdFontGlyphPath` uses it unchecked.
Base14FontRecord MakeRecord(const char* name, std::int16_t ascent, std::int16_t descent,
                            std::array<std::int16_t, 4> box, EncodingKind encoding = e_standard_encoding) {
  return {
      name, encoding, ascent, descent, box[0], box[1], box[2], box[3], StdGlyphWidthTable::FindTable(name)};
}

// The styles of each Latin family are numbered in this order.
enum Style { e_regular = 0, e_bold = 1, e_italic = 2 };

// Names are compared with what `RemoveStyle` leaves, so an entry with a capital, a space or a
// hyphen would never match.
constexpr struct {
  std::string_view name;
  Font::StandardType1Font regular;
} s_latin_families[] = {
    {"arial", Font::e_helvetica},
    {"arialmt", Font::e_helvetica},
    {"helvetica", Font::e_helvetica},
    {"courier", Font::e_courier},
    {"couriernew", Font::e_courier},
    {"couriernewpsmt", Font::e_courier},
    {"timesnewroman", Font::e_times_roman},
    {"timesnewromanps", Font::e_times_roman},
    {"timesnewromanpsmt", Font::e_times_roman},
};

bool RemoveWord(std::string& name, std::string_view word) {
  const std::size_t position = name.find(word);
  if (position != std::string::npos) name.erase(position, word.size());
  return position != std::string::npos;
}

// Leaves the family's name, in lower case and without punctuation.
int RemoveStyle(std::string& name) {
  // Only ASCII letters are changed, so the result doesn't depend on the locale.
  for (char& c : name)
    if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
  // Styles combine as bits. "Arial,BoldItalic" loses "bold" and "italic", which gives 1 | 2 = 3,
  // and then its comma, which leaves "arial".
  int style = RemoveWord(name, "bold") ? e_bold : e_regular;
  if (RemoveWord(name, "italic")) style |= e_italic;
  if (RemoveWord(name, "oblique")) style |= e_italic;
  const auto is_punctuation = [](char c) { return !(c >= 'a' && c <= 'z') && !(c >= '0' && c <= '9'); };
  // The first character stays even if it is punctuation. An empty name has no `begin() + 1` to
  // start from.
  if (!name.empty()) name.erase(std::remove_if(name.begin() + 1, name.end(), is_punctuation), name.end());
  return style;
}

// The trailer of the resource document holds a dictionary `F`, in which each font is found under
// its standard name.
SDF::Obj* GetBuiltInDict(SDF::SDFDoc& resources, Font::StandardType1Font type) {
  return resources.GetTrailer()->Get("F").Value()->Get(GetBase14Font(type)->name).Value();
}

}  // namespace

const Base14FontRecord* GetBase14Font(Font::StandardType1Font type) {
  if (!IsStandard(type))
    Fail("false", "FontUtil.cpp", "flx::PDF::Fnt::GetBase14Font", "The font is not Standard Font");
  // The first caller fills this while other threads wait, as the language guarantees for local
  // statics. The rows must be in the order of the enum, because `type` is the index.
  static const Base14FontRecord records[s_font_count] = {
      MakeRecord("Times-Roman", 683, -217, {-168, -218, 1000, 898}),
      MakeRecord("Times-Bold", 683, -217, {-168, -218, 1000, 935}),
      MakeRecord("Times-Italic", 683, -217, {-169, -217, 1010, 883}),
      MakeRecord("Times-BoldItalic", 683, -217, {-200, -218, 996, 921}),
      MakeRecord("Helvetica", 718, -207, {-166, -225, 1000, 931}),
      MakeRecord("Helvetica-Bold", 718, -207, {-170, -228, 1003, 962}),
      MakeRecord("Helvetica-Oblique", 718, -207, {-170, -225, 1116, 931}),
      MakeRecord("Helvetica-BoldOblique", 718, -207, {-174, -228, 1114, 962}),
      MakeRecord("Courier", 629, -157, {-23, -250, 715, 805}),
      MakeRecord("Courier-Bold", 629, -157, {-113, -250, 749, 801}),
      MakeRecord("Courier-Oblique", 629, -157, {-27, -250, 849, 805}),
      MakeRecord("Courier-BoldOblique", 629, -157, {-57, -250, 869, 801}),
      MakeRecord("Symbol", 1010, -293, {-180, -293, 1090, 1010}, e_symbol_encoding),
      MakeRecord("ZapfDingbats", 820, -143, {-1, -143, 981, 820}, e_zapf_dingbats_encoding),
  };
  return &records[type];
}

Font::StandardType1Font Base14FromName(const char* font_name) {
  if (!font_name) return Font::e_null;
  std::string family = font_name;
  const int style = RemoveStyle(family);
  const auto styled = [style](Font::StandardType1Font regular) {
    return static_cast<Font::StandardType1Font>(regular + style);
  };
  for (const auto& known : s_latin_families)
    if (family == known.name) return styled(known.regular);
  // "Times-Roman" leaves "timesroman" and "Times-Bold" leaves "times", so each form counts only
  // with or without a style. A bare "Times" is not recognized.
  if (family == (style == e_regular ? "timesroman" : "times")) return styled(Font::e_times_roman);
  // A style on Symbol is ignored, whereas one on ZapfDingbats makes the name unknown.
  if (family == "symbol") return Font::e_symbol;
  return family == "zapfdingbats" && style == e_regular ? Font::e_zapf_dingbats : Font::e_null;
}

FontImpl* StdFontSingleton::GetFont(Font::StandardType1Font type) {
  if (!IsStandard(type)) return nullptr;
  static std::atomic<FontImpl*> fonts[s_font_count];
  std::atomic<FontImpl*>& font = fonts[type];
  // A font that exists is read without the lock. The second check, under the lock, keeps two
  // threads that both saw null from making it twice. If `Init` throws, the pointer stays null and
  // the next call tries again.
  if (!font) {
    const std::lock_guard lock(SDF::GetResourceMutex());
    if (!font) font = Init(type);
  }
  return font;
}

FontImpl* StdFontSingleton::Init(Font::StandardType1Font type) {
  SDF::SDFDoc* const doc = SDF::SDFDoc::GetResourceDoc();
  if (!doc) Fail("doc", "FontUtil.cpp", "flx::PDF::Fnt::StdFontSingleton::Init", "Lumora is not initialized");
  return FontImpl::Create(GetBuiltInDict(*doc, type)).release();
}

// The build refuses programs with other units, so none has to be opened for this.
std::uint16_t GetStdFontUnitsPerEm(Font::StandardType1Font) { return 1000; }

bool GetStdFontGlyphPath(Font::StandardType1Font type, const char* glyph_name, GlyphOutline& outline,
                         bool conics_to_cubics, const Common::Matrix2D* transform) {
  if (!IsStandard(type)) return false;
  if (!glyph_name || std::string_view(glyph_name) == "space") return true;
  double advance = 0;
  const bool found =
      StdFontSingleton::GetFont(type)->GetGlyphPath(glyph_name, outline, conics_to_cubics, &advance);
  // A few glyphs of the programs, such as the euro sign, don't have the published width.
  const std::optional<std::uint16_t> width = GetBase14Font(type)->widths->FindWidth(glyph_name);
  // Stretches only horizontally: an advance of 500 with a published width of 600 scales x by 1.2.
  // The test for a positive advance also prevents a division by zero.
  if (found && width && advance > 0 && advance != *width)
    outline.Transform(Common::Matrix2D(*width / advance, 0, 0, 1, 0, 0));
  // Comes after the width correction, which has to act along the glyph's own x axis, before the
  // caller's matrix can turn or skew it.
  if (transform) outline.Transform(*transform);
  return found;
}

SDF::Obj* CreateStdFontDict(SDF::SDFDoc& doc, Font::StandardType1Font type, bool embed) {
  // Fetched even when embedding, so that `e_null` throws before the document is changed.
  const Base14FontRecord& record = *GetBase14Font(type);
  if (embed) {
    SDF::SDFDoc* const res_doc = SDF::SDFDoc::GetResourceDoc();
    if (!res_doc) Fail("res_doc", "FontImpl.cpp", "flx::PDF::FontImpl::Create", "Lumora is not initialized");
    return doc.ImportObj(GetBuiltInDict(*res_doc, type), true);
  }
  // Without widths or a descriptor, this relies on the reader knowing the metrics of the standard
  // fonts, as PDF allows for these 14.
  SDF::Obj* const dict = doc.CreateIndirectDict();
  dict->PutName("Type", "Font");
  dict->PutName("Subtype", "Type1");
  dict->PutName("BaseFont", record.name);
  // The symbol fonts have none of the glyphs that this encoding names.
  if (record.encoding == e_standard_encoding) dict->PutName("Encoding", "WinAnsiEncoding");
  return dict;
}

}  // namespace flx::PDF::Fnt
