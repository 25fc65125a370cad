/*
 * Gives fonts with one-byte codes their glyph names, widths and text. A subclass supplies
 * LoadEncoding, built from the base encoding and the differences; standard widths and the text of
 * codes then follow from its names. Widths and name text are computed on first use and kept, so
 * the standard font must be recognized before either is asked for. In strict mode
 * CheckEncodingAndWidths forces the encoding and widths early, so that flaws surface during
 * construction.
 */
#include "PDF/Font/Kinds/SimpleFont.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "PDF/Font/Encoding/CMap.h"
#include "PDF/Font/FontProgram.h"
#include "PDF/Font/Substitutes/StandardFonts.h"
#include "PDF/Font/Substitutes/StdGlyphWidthTable.h"
#include "SDF/Values.h"

namespace flx::PDF::Fnt {
using SDF::Obj;

namespace {

// The length is spelled out because the first character is NUL, which would otherwise end the
// string at once.
constexpr std::string_view s_white_space_codes("\0\t\n\f\r ", 6);

// The value is clamped to 32 bits but returned in 64, so callers can negate it or add an array
// size without overflow.
std::int64_t ReadCode(const Obj* obj, double fallback) {
  return Common::SaturatedInteger<std::int32_t>(SDF::AsNumber(obj).value_or(fallback));
}

}  // namespace

// Existing names stay, so of several calls in a row the earlier one has priority.
void SimpleEncoding::FillFrom(EncodingKind kind) {
  const GlyphNameTable& table = GetEncodingTable(kind);
  for (std::size_t code = 0; code < m_names.size(); ++code)
    if (!m_names[code]) m_names[code] = table[code];
}

bool SimpleEncoding::HasOwnNameLongerThan(std::size_t length) const {
  return std::any_of(m_own_names.begin(), m_own_names.end(),
                     [&](const std::string& name) { return name.size() > length; });
}

// The type is recorded even if there is a descriptor, since widths and encoding depend on it.
// Ascent, descent and box come from the standard record only when no descriptor is there to give
// them.
void SimpleFont::RecognizeStandardFont() {
  m_base14_type = Base14FromName(GetName());
  if (mp_font_descriptor || m_base14_type == Font::e_null) return;
  const Base14FontRecord& record = *GetBase14Font(m_base14_type);
  m_ascent = record.ascent;
  m_descent = record.descent;
  m_bbox = Rect(record.llx, record.lly, record.urx, record.ury);
}

// LoadEncoding is pure virtual here, so this may be called from the constructor of a class that
// implements it, but not from SimpleFont's own.
void SimpleFont::CheckEncodingAndWidths() const {
  if (!IsStrict()) return;
  LoadEncoding();
  GetWidths();
}

// --- The encoding

EncodingKind SimpleFont::LoadBaseEncoding() const {
  const Obj* name = mp_font_dict->FindObj(SDF::e_Encoding);
  if (name && name->IsDict()) name = name->FindObj(SDF::e_BaseEncoding);
  return name && name->IsName() ? FindEncodingKind(name->GetName()) : e_no_encoding;
}

// Once a font program loads, this yields no encoding and leaves the choice to /Encoding.
EncodingKind SimpleFont::GetSymbolFontEncoding() const {
  const bool is_symbol_font = m_base14_type == Font::e_symbol || m_base14_type == Font::e_zapf_dingbats;
  return is_symbol_font && !LoadFontFace() ? GetBase14Font(m_base14_type)->encoding : e_no_encoding;
}

bool SimpleFont::AddEncodingDifferences(SimpleEncoding& encoding) const {
  const Obj* const differences =
      SDF::FindArray(SDF::FindDict(mp_font_dict, SDF::e_Encoding), SDF::e_Differences);
  if (!differences) return false;
  // An array may name a code any number of times; only the last name is copied.
  GlyphNameTable names{};
  std::int64_t next_code = 0;
  for (std::size_t i = 0; i < differences->Size(); ++i) {
    const Obj* const element = differences->GetAt(i);
    if (element->IsNumber()) {
      // The bounds check below tests only the upper end, so the sign is dropped here to keep the
      // index from being negative.
      next_code = std::abs(ReadCode(element, 0));
    } else if (element->IsName()) {
      // Names after a number take consecutive codes: [65 /A /B 200 /C] names 65, 66 and 200. Those
      // that run past 255 are counted but dropped.
      if (next_code < 256) names[next_code] = element->GetName();
      ++next_code;
    } else if (IsStrict()) {
      FLX_CHECK(false, "Font has invalid encoding differences.");
    }
  }
  for (int code = 0; code < 256; ++code)
    if (names[code]) encoding.SetName(code, names[code]);
  // Comes after the own names, so it reaches just the codes that neither the base nor the
  // differences name.
  encoding.FillFrom(e_standard_encoding);
  return true;
}

void SimpleFont::FindGlyphsByName(const FontProgram& program, const GlyphNameTable& names, Namesake winner,
                                  GlyphTable& glyphs) {
  if (!FT_HAS_GLYPH_NAMES(&program.GetInfo())) return;
  // FreeType would walk over all glyphs for each name, so walk once and look the glyphs up among the names.
  std::vector<std::pair<std::string_view, int>> wanted;
  for (int code = 0; code < 256; ++code)
    if (names[code] && glyphs[code] == 0) wanted.emplace_back(names[code], code);
  if (wanted.empty()) return;
  // Sorting puts codes that share a name side by side. The search key has code 0, the lowest, so
  // lower_bound lands on the first of them and the loop serves them all.
  std::sort(wanted.begin(), wanted.end());

  const FontProgram::Face face = program.Borrow();
  char name[2048];
  // Starts at 1 because 0 in the table means "no glyph".
  for (std::uint32_t glyph = 1; program.HasGlyph(glyph); ++glyph) {
    if (FT_Get_Glyph_Name(face.Get(), glyph, name, sizeof name)) continue;
    const std::pair<std::string_view, int> key(name, 0);
    for (auto match = std::lower_bound(wanted.begin(), wanted.end(), key);
         match != wanted.end() && match->first == key.first; ++match) {
      // Codes that had a glyph on entry aren't in the wanted list, so even Namesake::last
      // overwrites only what this walk has found.
      if (winner == Namesake::last || glyphs[match->second] == 0) glyphs[match->second] = glyph;
    }
  }
}

// --- Widths

double SimpleFont::GetMaxWidth() const {
  return std::max(0.0, *std::max_element(GetWidths().begin(), GetWidths().end()));
}

SimpleFont::WidthTable SimpleFont::InitWidths() const {
  WidthTable widths;
  widths.fill(m_missing_width);
  const std::int64_t first_char = ReadCode(mp_font_dict->FindObj(SDF::e_FirstChar), 0);
  const std::int64_t last_char = ReadCode(mp_font_dict->FindObj(SDF::e_LastChar), 255);
  if (IsStrict()) {
    FLX_CHECK(first_char>=0 && first_char<256 && last_char>=0 && last_char<256, "Font has invalid advance widths.");
  }

  if (const Obj* const array = SDF::FindArray(mp_font_dict, SDF::e_Widths)) {
    // The shortest limit wins. With /FirstChar 32, /LastChar 126 and 50 entries, the last code is
    // 32 + 50 - 1 = 81, and 82 to 126 keep the missing width. A negative /FirstChar skips the
    // entries before code 0.
    const std::int64_t last =
        std::min<std::int64_t>({last_char, first_char + std::int64_t(array->Size()) - 1, 255});
    for (std::int64_t code = std::max<std::int64_t>(first_char, 0); code <= last; ++code)
      widths[code] = ReadNumberAt(*array, code - first_char).value_or(m_missing_width);
    return widths;
  }
  if (IsStrict()) FLX_CHECK(m_base14_type != Font::e_null, "Non-standard font is missing 'Widths' array");
  // Without /Widths, a standard font's table comes before any measuring. A Type 3 font is left
  // with the missing width throughout.
  if (m_base14_type != Font::e_null)
    TakeStandardWidths(widths);
  else if (GetType() != Font::e_Type3)
    MeasureGlyphs(widths);
  return widths;
}

void SimpleFont::TakeStandardWidths(WidthTable& widths) const {
  const StdGlyphWidthTable& table = *GetBase14Font(m_base14_type)->widths;
  // White space gets the width of "space" even if the encoding has no name for it. The loop below
  // runs later, so a name found in the table overrides this.
  for (const char code : s_white_space_codes) widths[code] = table.FindWidth("space").value_or(0);
  const GlyphNameTable& names = GetEncoding();
  for (int code = 0; code < 256; ++code) {
    if (const auto width = names[code] ? table.FindWidth(names[code]) : std::nullopt) widths[code] = *width;
  }
}

void SimpleFont::MeasureGlyphs(WidthTable& widths) const {
  const FontProgram* const program = LoadFontFace();
  for (int code = 0; code < 256; ++code) {
    // A negative built-in width leaves the missing width in place, as does a code without a
    // character when there is no program to measure.
    if (program) {
      if (const double width = GetBuiltInWidth(code); width >= 0)
        widths[code] = program->ToThousandths(width);
    } else if (const char32_t character = GetNameText().GetCharacter(code)) {
      widths[code] = GetSubstGlyphWidth(character);
    }
  }
}

// --- Text

GlyphNameText SimpleFont::BuildUnicodeMap(const SimpleEncoding& encoding) const {
  // One own name of four or more characters sets are_decimal for the whole font: "g65" alone
  // doesn't, "g100" does. Names from the base encoding don't count.
  return {encoding.GetNames(),
          m_base14_type == Font::e_zapf_dingbats,
          {.are_read = !mp_font_dict->FindObj(SDF::e_ToUnicode),
           .stand_for_code = GetType() == Font::e_TrueType,
           .are_decimal = encoding.HasOwnNameLongerThan(3)}};
}

const GlyphNameText& SimpleFont::GetNameText() const {
  return m_name_text.Get([this] { return BuildUnicodeMap(LoadEncoding()); });
}

bool SimpleFont::MapToUnicode(std::uint32_t code, char16_t* text, int capacity, int& count,
                              bool use_to_unicode) const {
  if (capacity < 1) return false;
  if (code > 255) return MapToStandIn(u'\uFFFD', text, count);
  const CMap* const to_unicode = use_to_unicode ? LoadToUnicode() : nullptr;
  if (to_unicode && MapThrough(*to_unicode, code, text, capacity, count)) return true;

  count = GetNameText().GetText(code, text, capacity);
  if (count > 0) return true;
  if (!to_unicode) return MapToStandIn(s_private_use_area + code, text, count);
  // Such a CMap often leaves out the codes that stand for themselves.
  text[0] = static_cast<char16_t>(code);
  count = 1;
  return true;
}

bool SimpleFont::MapFromUnicode(char16_t character, std::uint32_t& code) const {
  const std::optional<std::uint8_t> found = GetNameText().FindCode(character);
  // The caller's code is left untouched when the font has no code for the character.
  if (found) code = *found;
  return found.has_value();
}

}  // namespace flx::PDF::Fnt
