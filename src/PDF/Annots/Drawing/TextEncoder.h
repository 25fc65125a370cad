#pragma once
#include <string>
#include <string_view>

#include "PDF/Font/Font.h"

namespace flx::PDF::Annots {

// A font, and how text becomes its codes: UTF-16 units, or else WinAnsi with "?" for what that lacks. Control
// characters become blanks.
class TextEncoder {
public:
  TextEncoder(const Font& font, bool unicode);
  // A standard font, which only PDF/A files embed. All appearances of a document share it.
  static TextEncoder ForStandardFont(SDF::SDFDoc& doc, Font::StandardType1Font type);
  // The same if that can show the text, else an installed font like it.
  static TextEncoder ForCaption(SDF::SDFDoc& doc, Font::StandardType1Font type, const UString& text);

  const Font& GetFont() const { return m_font; }
  // For ElementBuilder::CreateTextRun.
  std::string Encode(std::u16string_view line) const;
  // At size 1.
  double GetWidth(std::u16string_view line) const;

private:
  Font m_font;
  bool m_unicode;
  // Empty for a simple font.
  Font m_descendant;
};

// Of what is shown together, in UTF-16 units: 2 for a surrogate pair, and more for letters that must be
// shaped together. The text isn't empty.
std::size_t GetFirstCharacterLength(std::u16string_view text);

}  // namespace flx::PDF::Annots
