#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>

#include "Common/Lazy.h"
#include "PDF/Font/Font.h"
#include "PDF/Font/Substitutes/SymbolFamily.h"

namespace flx::FontSupport {
struct SharedFace;
class SystemFonts;
}  // namespace flx::FontSupport

namespace flx::PDF::Fnt {

// What draws and measures a font whose program is missing or can't be read: a file that the app named, the
// font's own standard font, an installed font or, as the last resort, the standard font of its style. Threads
// may use it at once.
class FontSubst {
public:
  enum Kind { e_font_file, e_system_font, e_own_standard_font, e_standard_font_of_style };

  // The font outlives its substitute.
  explicit FontSubst(const FontImpl& font);
  ~FontSubst();

  Kind GetKind() const { return m_kind; }
  std::uint16_t GetUnitsPerEm() const;
  // Of a Unicode character, in thousandths of the font size.
  int GetGlyphWidth(char32_t character) const;
  // A simple font passes its code twice. A CID font passes a Unicode character or a glyph index, and then the
  // CID, into whose width a glyph that is too wide is squeezed.
  bool GetGlyphPath(std::uint32_t code, std::uint32_t width_code, bool is_glyph_index, GlyphOutline& outline,
                    bool conics_to_cubics) const;
  // Both for letters that must be shaped together.
  int GetSyllableWidth(std::u32string_view text) const;
  bool GetSyllablePath(std::u32string_view text, GlyphOutline& outline) const;
  // Writes the substitute's metrics into the font's descriptor, which is made if need be, and returns that.
  SDF::Obj* InitFontDescriptor() const;

private:
  const FontSupport::SystemFonts& GetSystemFonts() const;
  // Null when no installed font has it.
  FontSupport::SharedFace* FindSystemFaceWith(char32_t character) const;
  bool GetOwnStandardGlyphPath(std::uint32_t code, GlyphOutline& outline, bool conics_to_cubics) const;
  // None where the code or character means what it says.
  std::optional<std::uint8_t> FindSymbolCode(std::uint32_t code) const;
  bool GetSymbolGlyphPath(std::uint8_t symbol_code, double width, GlyphOutline& outline,
                          bool conics_to_cubics) const;
  void InitSystemFontDescriptor(SDF::Obj& descriptor) const;
  void InitStandardFontDescriptor(SDF::Obj& descriptor) const;
  bool GetSystemGlyphPath(std::uint32_t character, bool is_glyph_index, double width, GlyphOutline& outline,
                          bool conics_to_cubics) const;

  const FontImpl& m_font;
  Kind m_kind = e_font_file;
  // Null for a standard font.
  FontSupport::SharedFace* mp_face = nullptr;
  std::unique_ptr<FontSupport::SharedFace> mp_own_face;
  // Also where the characters come from that the substitute lacks.
  Common::Lazy<std::shared_ptr<const FontSupport::SystemFonts>> m_system_fonts;
  Font::StandardType1Font m_standard_font = Font::e_null;
  // Set when such a font is stood in for by one of letters.
  SymbolFamily m_symbol_family = SymbolFamily::e_none;
};

}  // namespace flx::PDF::Fnt
