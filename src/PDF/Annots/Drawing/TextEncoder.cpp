/*
 * Turns text into the codes of a font, and measures text by decoding those same codes, so that
 * widths agree with what is drawn. The factories pair a font with the encoding that suits it: a
 * standard font, kept in the document for reuse, with WinAnsi, or a font created for the caption's
 * text with UTF-16.
 */
#include "PDF/Annots/Drawing/TextEncoder.h"

#include <algorithm>

#include "Common/Geometry/Matrix2D.h"
#include "Common/Text/UString.h"
#include "Common/Text/Uni.h"
#include "FontSupport/TextShaper.h"
#include "PDF/Annots/AnnotsUtil.h"
#include "PDF/Font/Creation/FontObjects.h"
#include "PDF/Font/Creation/PairCodes.h"
#include "PDF/Font/Substitutes/StandardFonts.h"

namespace flx::PDF::Annots {

TextEncoder::TextEncoder(const Font& font, bool unicode)
    : m_font(font), m_unicode(unicode), m_descendant(font.IsSimple() ? Font() : font.GetDescendant()) {}

TextEncoder TextEncoder::ForStandardFont(SDF::SDFDoc& doc, Font::StandardType1Font type) {
  const std::string key = std::string("Standard ") + Fnt::GetBase14Font(type)->name;
  const auto create = [&] {
    return Font::CreateStandardType1Font(doc, type, GetPDFAPart(doc) > 0).GetSDFObj();
  };
  return {Font(Fnt::FindOrAddPrivateFont(doc, key, create)), false};
}

TextEncoder TextEncoder::ForCaption(SDF::SDFDoc& doc, Font::StandardType1Font type, const UString& text) {
  const auto has_code = [](char16_t unit) { return Uni::ToWinAnsiByte(unit) >= 0; };
  if (std::all_of(text.Units().begin(), text.Units().end(), has_code)) return ForStandardFont(doc, type);
  return {Font::CreateFromName(doc, Fnt::GetBase14Font(type)->name, &text), true};
}

std::string TextEncoder::Encode(std::u16string_view line) const {
  std::string codes;
  while (!line.empty()) {
    // Without Unicode a surrogate pair is still taken whole, so that it becomes one "?" and not
    // two.
    const std::size_t length = m_unicode                               ? GetFirstCharacterLength(line)
                               : Uni::GetFirstCharacter(line) > 0xFFFF ? 2
                                                                       : 1;
    // Raises control characters to a blank, so a tab, 0x09, becomes 0x20. A longer sequence is
    // encoded as it stands.
    const char16_t unit = std::max(line[0], u' ');
    if (m_unicode) {
      const std::vector<std::uint8_t> shown =
          Fnt::EncodeUtf16(m_font, length > 1 ? line.substr(0, length) : std::u16string_view(&unit, 1));
      codes.append(shown.begin(), shown.end());
    } else {
      const int code = Uni::ToWinAnsiByte(unit);
      codes += code < 0 ? '?' : static_cast<char>(code);
    }
    line.remove_prefix(length);
  }
  return codes;
}

double TextEncoder::GetWidth(std::u16string_view line) const {
  const std::string codes = Encode(line);
  const auto* next = reinterpret_cast<const std::uint8_t*>(codes.data());
  double width = 0;
  for (const std::uint8_t* const end = next + codes.size(); next < end;) {
    if (m_descendant) {
      const int left = static_cast<int>(std::min<std::ptrdiff_t>(end - next, 4));
      std::uint32_t code = 0, cid = 0;
      // The clamp guarantees that the loop moves on by at least one byte and doesn't run past the
      // end, whatever length the font reports.
      next += std::clamp(m_font.MapToCID(next, left, code, cid), 1, left);
      width += m_descendant.GetWidth(cid);
    } else {
      width += m_font.GetWidth(*next++);
    }
  }
  // Widths are in thousandths of the font size, so 500 becomes 0.5. A Type 3 font has its own
  // scale: 50 with a matrix entry of 0.01 is also 0.5.
  return m_font.GetType() == Font::e_Type3 ? width * m_font.GetType3FontMatrix().m_a : width / 1000;
}

std::size_t GetFirstCharacterLength(std::u16string_view text) { return GetSyllableLength(text); }

}  // namespace flx::PDF::Annots
