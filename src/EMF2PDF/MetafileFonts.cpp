/*
 * Chooses a PDF font for each face that a picture's text asks for, and translates the text's units
 * into that font's codes. Find makes a variant once and keeps it; bytes go through Decode first,
 * and units then through GetCode, whose result GetWidth takes. Symbol fonts and glyph indices mean
 * something only in the very font, so these need its file or a known translation, and otherwise
 * the font stays unusable. NoteMissing gathers what can't be shown, and DescribeMissing turns it
 * into sentences.
 */
#include "EMF2PDF/MetafileFonts.h"

#include <iconv.h>

#include <algorithm>
#include <cerrno>
#include <mutex>
#include <optional>
#include <utility>

#include <freetype/freetype.h>
#include <freetype/tttables.h>

#include "Common/Text/UString.h"
#include "EMF2PDF/GdiObjects.h"
#include "FontSupport/SystemFonts.h"
#include "PDF/Font/Creation/FontObjects.h"
#include "PDF/Font/FontName.h"
#include "PDF/Font/Substitutes/SymbolFamily.h"
#include "PDF/Font/Substitutes/SystemFontQuery.h"

namespace flx::PDF::EMF {

namespace {

constexpr std::uint8_t s_symbol_char_set = 2, s_fixed_pitch = 1;
constexpr std::int32_t s_semibold = 600;
// From the first index on, they are the codes of ASCII less this.
constexpr int s_first_common_glyph = 3, s_last_common_glyph = 97, s_glyph_offset = 29;

// Goes by the character set of a LogFont and gives names for iconv. For a null, CodePage reads
// bytes as in Western Europe.
const char* GetCodePageName(std::uint8_t char_set) {
  switch (char_set) {
    case 77:
      return "MACINTOSH";
    case 128:
      return "CP932";
    case 129:
      return "UHC";
    case 130:
      return "JOHAB";
    case 134:
      return "GBK";
    case 136:
      return "BIG5";
    case 161:
      return "CP1253";
    case 162:
      return "CP1254";
    case 163:
      return "CP1258";
    case 177:
      return "CP1255";
    case 178:
      return "CP1256";
    case 186:
      return "CP1257";
    case 204:
      return "CP1251";
    case 222:
      return "CP874";
    case 238:
      return "CP1250";
    case 255:
      return "CP437";
    default:
      return nullptr;
  }
}

// What file names and the PDF font can be sought by. Names in other scripts stand for fonts that have Latin
// names too, and only their characters tell what to look for.
std::string GetFaceName(const LogFont& font) {
  std::string name;
  for (const char16_t unit : font.face_name) {
    // A comma would be taken for the start of the style in font names and keys, and an @ in front
    // only marks a font for vertical text: "@Arial" becomes "Arial".
    if (unit >= u' ' && unit < 0x7F && unit != u'@' && unit != u',') name += static_cast<char>(unit);
  }
  if (!name.empty()) return name;
  return (font.pitch_and_family & 3) == s_fixed_pitch ? "Courier New" : "Arial";
}

// Makes "Times New Roman" and "times-new-roman" equal. Only ASCII letters are folded, whatever the
// locale.
std::string ToKey(std::string_view name) {
  std::string key;
  for (const char c : name) {
    if (c != ' ' && c != '-') key += static_cast<char>(c >= 'A' && c <= 'Z' ? c + 32 : c);
  }
  return key;
}

bool HasCommonGlyphOrder(const std::string& name) {
  const std::string key = ToKey(name);
  return key == "arial" || key == "timesnewroman" || key == "couriernew";
}

bool IsFormulaFont(const std::string& name) { return ToKey(name) == "mtextra"; }

// None for arrows over letters, which other fonts hang on the letter before, and for what no known file has.
char16_t FormulaSignToUnicode(std::uint8_t code) {
  // The two strings of a row go together by position, so they must stay equally long: "<" has
  // index 2 in the second row and gives ⊲. The space returned for other codes is what LacksSign
  // goes by.
  constexpr std::pair<std::u16string_view, std::u16string_view> signs[] = {
      {u"$%&", u"ˆ˜˙"},
      {u":;<=>?@ABCDIJ", u"∼≃⊲≪⊳≫≜≙≐∐ƛ∩℧"},
      {u"KLMNOPQRSUVWXYZ", u"…⋯⋮⋰⋱∥∵∡∢∪△□▭▱↗"},
      {u"[]^abcdefhlmop", u"↙↘↖↦↕⇕○⊙≻ℏℓ∓∘≺"},
      {u"\x80\x83\x86\x87\xA1\xA2\xA3\xA4\xA5\xA7\xA8", u"⇄⇌⇀↽ℝℤℂℚℕ⟦⟧"},
  };
  for (const auto& [codes, characters] : signs) {
    const std::size_t index = codes.find(code);
    if (index != std::u16string_view::npos) return characters[index];
  }
  return u' ';
}

// Replaces the default measures by those of the best face found, even if that is another font.
// What the face doesn't tell keeps its default.
void ReadMeasures(const FontSupport::SystemFontQuery& query, MetafileFont& font) {
  FontSupport::SharedFace* const shared = FontSupport::SystemFonts::Find(query)->GetBestFace();
  if (!shared) return;
  // The face is shared, and FreeType doesn't allow two threads to use one face at once.
  const std::lock_guard lock(shared->mutex);
  const FT_Face face = shared->handle.get();
  const double em = face->units_per_EM;
  if (face->underline_thickness > 0) {
    font.underline_position = face->underline_position / em;
    font.underline_thickness = face->underline_thickness / em;
  }
  const auto* const os2 = static_cast<const TT_OS2*>(FT_Get_Sfnt_Table(face, FT_SFNT_OS2));
  // Two zeros would leave lines without height. With 2048 units to the em, an ascent of 1854 gives
  // 0.905.
  if (!os2 || os2->usWinAscent + os2->usWinDescent == 0) return;
  font.ascent = os2->usWinAscent / em;
  font.descent = os2->usWinDescent / em;
  if (os2->yStrikeoutSize <= 0) return;
  font.strikeout_position = os2->yStrikeoutPosition / em;
  font.strikeout_thickness = os2->yStrikeoutSize / em;
}

// The file of the very font, not of one that could stand in for it.
std::optional<FontSupport::FontFileFace> FindInstalled(const FontSupport::SystemFontQuery& query) {
  const auto fonts = FontSupport::SystemFonts::Find(query);
  FontSupport::SharedFace* const shared = fonts->GetBestFace();
  if (!shared) return std::nullopt;
  {
    const std::lock_guard lock(shared->mutex);
    const char* const family = shared->handle.get()->family_name;
    // The query may find a substitute, so the family's name decides. At least one family must be
    // given.
    if (!family || ToKey(family) != ToKey(query.families[0])) return std::nullopt;
  }
  return fonts->FindFileWith({});
}

}  // namespace

// Glyph 36 of the common order gives 36 + 29 = 65, the letter A, and indices outside 3 to 97 give
// a space. Where the low byte counts, 0xF041 and 0x41 are the same.
char16_t MetafileFont::GetCode(char16_t unit) const {
  switch (units) {
    case Units::e_bytes:
      return unit & 0xFF;
    case Units::e_wingdings:
      return Fnt::WingdingsToUnicode(unit & 0xFF);
    case Units::e_formula_signs:
      return FormulaSignToUnicode(unit & 0xFF);
    case Units::e_common_glyphs:
      return unit >= s_first_common_glyph && unit <= s_last_common_glyph ? unit + s_glyph_offset : u' ';
    default:
      return unit;
  }
}

bool MetafileFont::LacksSign(char16_t unit) const {
  // Indices below the first one become spaces without being reported.
  if (units == Units::e_common_glyphs) return unit > s_last_common_glyph;
  return units == Units::e_formula_signs && (unit & 0xFF) > ' ' && GetCode(unit) == u' ';
}

double MetafileFont::GetWidth(char16_t code) {
  constexpr double unknown_width = 0.5;
  if (!font) return unknown_width;
  const auto [entry, is_new] = m_widths.try_emplace(code, 0);
  // PDF widths are in thousandths of the em: 500 becomes 0.5. Each code is looked up once.
  if (is_new) entry->second = font.GetWidth(code) / 1000;
  return entry->second;
}

// Turns bytes into UTF-16 by a table of the C library. Without one, they are as in Western Europe.
class MetafileFonts::CodePage {
public:
  explicit CodePage(const char* name) : m_table(name ? iconv_open("UTF-16LE", name) : nullptr) {}
  CodePage(const CodePage&) = delete;
  CodePage& operator=(const CodePage&) = delete;
  ~CodePage() {
    if (HasTable()) iconv_close(m_table);
  }

  std::vector<TextUnit> Decode(std::span<const std::uint8_t> text) {
    std::vector<TextUnit> units;
    units.reserve(text.size());
    while (!text.empty()) {
      const std::size_t count = DecodeCharacter(text, units);
      text = text.subspan(count);
    }
    return units;
  }

private:
  // iconv_open reports failure as -1, not as null; null means that no table was asked for.
  bool HasTable() const { return m_table && reinterpret_cast<std::intptr_t>(m_table) != -1; }

  // How many bytes it had.
  std::size_t DecodeCharacter(std::span<const std::uint8_t> text, std::vector<TextUnit>& units) {
    // One byte is tried first, then two. In CP932, 0x82 alone is incomplete, while 0x82 0xA0 gives
    // U+3042 with a count of 2. ASCII bytes, and those that the table can't turn, are read as
    // Western below, one at a time.
    for (std::size_t count = 1; HasTable() && text[0] >= 0x80 && count <= 2 && count <= text.size();
         ++count) {
      std::uint8_t output[8];
      char* from = reinterpret_cast<char*>(const_cast<std::uint8_t*>(text.data()));
      char* to = reinterpret_cast<char*>(output);
      std::size_t from_left = count, to_left = sizeof output;
      // Forgets what a failed try or the last character left in the table's state.
      iconv(m_table, nullptr, nullptr, nullptr, nullptr);
      // Some code pages hold a letter back, as an accent may follow it.
      if (iconv(m_table, &from, &from_left, &to, &to_left) == static_cast<std::size_t>(-1)) continue;
      // Writes out a letter that was held back. If less than one unit has come out even then, a
      // longer sequence is tried.
      iconv(m_table, nullptr, nullptr, &to, &to_left);
      if (to_left > sizeof output - 2) continue;
      units.push_back({static_cast<char16_t>(output[0] | output[1] << 8), static_cast<std::uint32_t>(count)});
      return count;
    }
    const UString western(text.data(), 1, UString::e_winansi);
    units.push_back({western.IsEmpty() ? char16_t{text[0]} : western.Units()[0], 1});
    return 1;
  }

  iconv_t m_table;
};

MetafileFonts::MetafileFonts(SDF::SDFDoc& doc) : m_doc(doc) {}
// CodePage is complete only here, and destroying the map of them needs that.
MetafileFonts::~MetafileFonts() = default;

MetafileFont& MetafileFonts::Find(const LogFont& log_font, bool has_glyph_indices) {
  // Each is sought among the installed ones, which takes time. Beyond this, further names don't count.
  constexpr std::size_t most_fonts = 1000;
  // After 1000 entries only variants of Arial can still be added, at most 16.
  const std::string name = m_fonts.size() < most_fonts ? GetFaceName(log_font) : "Arial";
  // Bold italic Arial has the key "Arial,bi". GetFaceName leaves no comma in a name, so name and
  // flags can't run together.
  const std::string key =
      name + (log_font.weight >= s_semibold ? ",b" : ",") + (log_font.is_italic ? "i" : "") +
      (log_font.char_set == s_symbol_char_set ? "s" : "") + (has_glyph_indices ? "g" : "");
  const auto known = m_fonts.find(key);
  if (known != m_fonts.end()) return known->second;
  // A map doesn't move its entries, so returned references stay valid while others are added.
  return m_fonts.emplace(key, Create(log_font, name, has_glyph_indices)).first->second;
}

MetafileFont MetafileFonts::Create(const LogFont& log_font, const std::string& face_name,
                                   bool has_glyph_indices) {
  MetafileFont font;
  const bool is_bold = log_font.weight >= s_semibold;
  const Fnt::SymbolFamily family = Fnt::FindSymbolFamily(face_name);
  // Character codes of Symbol fit the standard Type 1 font as they are. Glyph indices are numbers
  // in another file, so they take the way below.
  if (family == Fnt::SymbolFamily::e_symbol && !has_glyph_indices) {
    font.font = Font(Fnt::FindOrAddPrivateFont(m_doc, "MetafileSymbol", [&] {
      return Font::CreateStandardType1Font(m_doc, Font::e_symbol, true).GetSDFObj();
    }));
    font.units = MetafileFont::Units::e_bytes;
    // Those of the font that pictures were recorded with.
    font.ascent = 1.005;
    font.descent = 0.22;
    return font;
  }
  const bool is_formula_font = IsFormulaFont(face_name);
  const bool is_symbol_font =
      log_font.char_set == s_symbol_char_set || family != Fnt::SymbolFamily::e_none || is_formula_font;
  if (is_symbol_font || has_glyph_indices) {
    const FontSupport::SystemFontQuery query = {.name = face_name,
                                                .families = {face_name},
                                                .weight = is_bold ? 700 : 400,
                                                .italic = log_font.is_italic,
                                                .language = ""};
    ReadMeasures(query, font);
    if (const auto file = FindInstalled(query)) {
      // With the very file, units need no translation: they go on unchanged, as glyph indices or
      // as characters.
      font.font = Font::CreateCIDTrueTypeFont(m_doc, UString(file->path, UString::e_utf8), true, true,
                                              has_glyph_indices ? Font::e_Indices : Font::e_IdentityH,
                                              file->face_index);
      font.is_installed = true;
      return font;
    }
    if (has_glyph_indices && HasCommonGlyphOrder(face_name)) {
      font.units = MetafileFont::Units::e_common_glyphs;
    } else if (!has_glyph_indices && family == Fnt::SymbolFamily::e_wingdings) {
      font.units = MetafileFont::Units::e_wingdings;
    } else if (!has_glyph_indices && is_formula_font) {
      font.units = MetafileFont::Units::e_formula_signs;
    } else {
      // It has measures but no PDF font, so its text takes room and isn't drawn.
      return font;
    }
  }
  const std::string style = std::string(is_bold ? "Bold" : "") + (log_font.is_italic ? "Italic" : "");
  // The letters of formulas are usually in this one.
  const std::string name = is_formula_font ? "Times New Roman" : face_name;
  font.font = Font::CreateFromName(m_doc, (style.empty() ? name : name + ',' + style).c_str());
  ReadMeasures(Fnt::MakeSystemFontQuery(*font.font.GetImpl()), font);
  return font;
}

void MetafileFonts::NoteMissing(const LogFont& log_font, const MetafileFont& font,
                                std::span<const TextUnit> text) {
  const auto is_missing = [&](const TextUnit& unit) {
    // Without a font, spaces and control characters are no loss.
    return font.IsUsable() ? font.LacksSign(unit.unit) : unit.unit > u' ';
  };
  if (std::any_of(text.begin(), text.end(), is_missing)) m_missing_fonts.insert(GetFaceName(log_font));
  // The codes of other fonts are no characters.
  if (!font.IsUsable() || font.font.IsSimple() || font.is_installed) return;
  for (const TextUnit& unit : text) {
    const char16_t code = font.GetCode(unit.unit);
    // Half of a surrogate pair is no character that could be sought by itself.
    if (code <= 0x7F || (code >= 0xD800 && code <= 0xDFFF)) continue;
    const auto [entry, is_new] = m_characters.try_emplace(code, false);
    // The search goes beyond the chosen font, and is made once for each character.
    if (is_new) entry->second = FontSupport::SystemFonts::Find({})->GetBestFaceWith(code) != nullptr;
  }
}

std::vector<std::string> MetafileFonts::DescribeMissing() const {
  std::vector<std::string> messages;
  for (const std::string& name : m_missing_fonts)
    messages.push_back("Text was left out, since the font " + name + " isn't installed");
  // Counts different characters, not how often they occur.
  const auto count = std::count_if(m_characters.begin(), m_characters.end(),
                                   [](const auto& character) { return !character.second; });
  if (count > 0) messages.push_back(std::to_string(count) + " characters are in no installed font");
  return messages;
}

std::vector<TextUnit> MetafileFonts::Decode(const LogFont& log_font, std::span<const std::uint8_t> text) {
  const std::string name = GetFaceName(log_font);
  // These are the fonts that Create treats as symbol fonts: their bytes are codes already, which a
  // code page would change.
  if (log_font.char_set == s_symbol_char_set || IsFormulaFont(name) ||
      Fnt::FindSymbolFamily(name) != Fnt::SymbolFamily::e_none) {
    std::vector<TextUnit> units;
    for (const std::uint8_t byte : text) units.push_back({byte, 1});
    return units;
  }
  // Built in place, as it can't be copied, and opened once for a character set.
  const auto [page, is_new] = m_code_pages.try_emplace(log_font.char_set, GetCodePageName(log_font.char_set));
  return page->second.Decode(text);
}

}  // namespace flx::PDF::EMF
