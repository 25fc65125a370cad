#pragma once
#include "PDF/Font/Kinds/SimpleFont.h"

namespace flx::PDF::Fnt {

// A simple font whose glyphs are found by name, in a Type 1 or CFF program.
class Type1Font : public SimpleFont {
public:
  explicit Type1Font(SDF::Obj* font_dict);

  Font::Type GetType() const override { return Font::e_Type1; }
  bool IsCFF() const override;
  bool GetGlyphIndex(std::uint32_t char_code, std::uint32_t& glyph_index) const override;

private:
  const SimpleEncoding& LoadEncoding() const override;
  int GetCharMap(const FontProgram& program) const override;
  SimpleEncoding ReadEncoding() const;
  GlyphTable BuildGlyphTable(const FontProgram& program) const;

  Common::Lazy<SimpleEncoding> m_encoding;
  Common::Lazy<GlyphTable> m_glyphs;
};

// An instance of a multiple master font. Its embedded program is an ordinary one.
class MMType1Font final : public Type1Font {
public:
  using Type1Font::Type1Font;
  Font::Type GetType() const override { return Font::e_MMType1; }
};

}  // namespace flx::PDF::Fnt
