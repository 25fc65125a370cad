#include "PDF/PDFA/Checks/TextCheck.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <vector>

#include "PDF/Content/Element.h"
#include "PDF/Font/Creation/EmbeddedFontWriter.h"
#include "PDF/PDFA/Checks/FontChecks.h"
#include "PDF/PDFA/PDFACheckContext.h"
#include "SDF/Ownership.h"
#include "SDF/Values.h"

namespace flx::PDF::PDFA {
namespace {

// A set of codes that is asked for each character of a document.
class SeenCodes {
public:
  // False when it was there already.
  bool Insert(const CharData& character) {
    const std::uint32_t code = character.char_code;
    if (character.bytes <= 2 && code <= 0xFFFF) {
      const std::size_t index = character.bytes == 2 ? 0x100 + code : code;
      if (index >= m_short_codes.size()) m_short_codes.resize(index < 0x100 ? 0x100 : 0x10100);
      if (m_short_codes[index]) return false;
      m_short_codes[index] = true;
    }
    return m_codes.insert({code, static_cast<int>(std::max(character.bytes, 1u))}).second;
  }

  const Fnt::CodeSet& GetCodes() const { return m_codes; }

private:
  // Those of one byte, then those of two.
  std::vector<bool> m_short_codes;
  Fnt::CodeSet m_codes;
};

ErrorCode GetMissingGlyphError(const Font& font) {
  if (font.GetType() == Font::e_TrueType) return e_truetype_glyph_missing;
  return font.IsSimple() ? e_type1_glyph_missing : e_type0_glyph_missing;
}

bool HasActualText(const Struct::SElement& parent) {
  return parent.IsStructElem() && parent.GetSDFObj()->FindObj("ActualText");
}

}  // namespace

struct TextCheck::FontRecord {
  Font font;
  // A font that shows only invisible text is never judged.
  bool is_judged = false;
  bool has_program = false;
  bool needs_embedding = false;
  SeenCodes judged_codes;
  // Those of invisible text too, which must keep its widths and its meaning. Only in a conversion.
  SeenCodes used_codes;
};

// The codes of a composite font may be glyph numbers of a program that isn't there. Nobody can tell what they
// show, and any letters that a stand-in has for them would be wrong.
bool TextCheck::KnowsCharacters(const FontRecord& record) {
  const Fnt::CodeSet& codes = record.used_codes.GetCodes();
  return record.font.IsSimple() || std::all_of(codes.begin(), codes.end(), [&](const Fnt::CharCode& code) {
           char16_t units[4];
           int count = 0;
           return record.font.MapToUnicode(code.value, units, std::size(units), count);
         });
}

TextCheck::TextCheck(const PDFACheckContext& context) : m_context(context) {}
TextCheck::~TextCheck() = default;

TextCheck::FontRecord& TextCheck::GetRecord(const Font& font) {
  if (mp_last_font && mp_last_font->font.Get() == font.Get()) return *mp_last_font;
  std::unique_ptr<FontRecord>& record = m_fonts[font.GetSerial()];
  if (!record) {
    record = std::make_unique<FontRecord>();
    record->font = font;
    CheckToUnicode(m_context, font);
  }
  mp_last_font = record.get();
  return *record;
}

void TextCheck::Check(const Element& text, bool is_in_actual_text) {
  const GState& state = *text.GetGState();
  FontRecord& record = GetRecord(state.GetFont());
  if (m_context.IsConverting()) {
    for (CharIterator it = text.GetCharIterator(); it.HasNext(); ++it) record.used_codes.Insert(*it);
  }
  if (state.GetTextRenderMode() == GState::e_invisible_text && record.font.GetType() != Font::e_Type3) return;
  if (!std::exchange(record.is_judged, true) && record.font.GetType() != Font::e_Type3) {
    record.has_program = HasProgram(record.font);
    record.needs_embedding = !CheckFont(m_context, record.font) && m_context.IsConverting();
  }
  CheckCharacters(record, text, is_in_actual_text);
}

void TextCheck::CheckCharacters(FontRecord& record, const Element& text, bool is_in_actual_text) const {
  const bool needs_unicode = !m_context.IsPart1() && GetLetter(m_context.GetLevel()) != 'B';
  for (CharIterator it = text.GetCharIterator(); it.HasNext(); ++it) {
    if (!record.judged_codes.Insert(*it)) continue;
    if (CheckGlyph(record, it->char_code) && needs_unicode)
      CheckUnicodeMapping(record.font, it->char_code, text, is_in_actual_text);
  }
}

// False for a code that shows no character at all.
bool TextCheck::CheckGlyph(FontRecord& record, std::uint32_t code) const {
  const Font& font = record.font;
  const SDF::Obj* const dict = font.GetSDFObj();
  if (font.GetType() == Font::e_Type3 && !font.GetType3GlyphStream(code)) {
    m_context.Report(GetMissingGlyphError(font), dict);
    return false;
  }
  if (!record.has_program || record.needs_embedding) return true;

  // The program can give the advance of each glyph that it has, of a blank one too.
  const double advance = font.GetBuiltInWidth(code);
  std::uint32_t glyph_index = 0;
  const bool has_index = font.GetGlyphIndex(font.IsSimple() ? code : font.MapToCID(code), glyph_index);
  if (advance == -1 && (!has_index || glyph_index != 0)) {
    m_context.Report(GetMissingGlyphError(font), dict);
  } else if (glyph_index == 0 && !m_context.IsPart1()) {
    m_context.Report(e_notdef_glyph, dict);
    return false;
  }
  const double thousandth = font.GetUnitsPerEm() / 1000.0;
  if (std::abs(font.GetWidth(code) * thousandth - advance) > thousandth)
    record.needs_embedding = m_context.Report(e_font_widths, dict);
  return true;
}

void TextCheck::CheckType3Width(const Font& font, std::uint32_t code, double declared_width) const {
  const double width = std::abs(font.GetWidth(code)), declared = std::abs(declared_width);
  if (declared < std::floor(width - width / 100) || declared > std::ceil(width + width / 100))
    m_context.Report(e_font_widths, font.GetSDFObj());
}

void TextCheck::CheckUnicodeMapping(const Font& font, std::uint32_t code, const Element& text,
                                    bool is_in_actual_text) const {
  const auto report = [&](ErrorCode id) { m_context.Report(id, font.GetSDFObj()); };
  char16_t units[4];
  int count = 0;
  if (!font.MapToUnicode(code, units, std::size(units), count)) return report(e_no_unicode_value);
  for (const char16_t unit : std::u16string_view(units, count)) {
    const bool is_private = unit >= 0xE000 && unit <= 0xF8FF;
    if (!is_private && unit != 0 && unit != 0xFEFF && unit != 0xFFFE) continue;
    if (is_in_actual_text || HasActualText(text.GetParentStructElement())) return;
    return report(is_private ? e_pua_without_actual_text : e_bad_unicode_value);
  }
}

void TextCheck::EmbedFonts() {
  // By object number, so that two runs make the same file.
  std::map<std::uint32_t, std::pair<SDF::Obj*, Fnt::CodeSet>> fonts;
  for (const auto& [serial, record] : m_fonts) {
    if (!record->needs_embedding || !(record->has_program || KnowsCharacters(*record))) continue;
    SDF::Obj* const dict = SDF::GetReference(record->font.GetSDFObj());
    if (SDF::Exists(dict)) fonts[dict->GetObjNum()] = {dict, record->used_codes.GetCodes()};
  }
  int count = 0;
  for (auto& [obj_num, font] : fonts) {
    auto& [dict, codes] = font;
    if (codes.empty()) codes.insert({'a', 1});
    Fnt::WriteEmbeddedFont(*dict, codes, std::to_string(count++));
  }
  m_fonts.clear();
  mp_last_font = nullptr;
}

}  // namespace flx::PDF::PDFA
