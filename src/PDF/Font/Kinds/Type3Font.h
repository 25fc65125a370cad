/*
 * Describes a font that needs no font program, because the document itself holds a content stream
 * for each glyph. Its encoding is ready after construction, and the rest is looked up on demand.
 */
#pragma once
#include "PDF/Font/Kinds/SimpleFont.h"

namespace flx::PDF::Fnt {

// A simple font whose glyphs are content streams.
class Type3Font final : public SimpleFont {
public:
  explicit Type3Font(SDF::Obj* font_dict);

  Font::Type GetType() const override { return Font::e_Type3; }
  void ReadFontDescriptor() override;
  const char* GetName() const override;
  // The descriptor is not consulted; both names are the /Name of the font dictionary.
  const char* GetDescriptorFontName() const override { return GetName(); }
  bool MapToUnicode(std::uint32_t code, char16_t* text, int capacity, int& count,
                    bool use_to_unicode) const override;
  SDF::Obj* GetType3GlyphStream(std::uint32_t char_code) const override;
  Common::Matrix2D GetType3FontMatrix() const override;
  bool IsEmbedded() const override { return true; }

  // There is no font program, so these refuse.
  std::uint16_t GetUnitsPerEm() const override;
  bool GetGlyphPath(std::uint32_t code, GlyphOutline& outline, bool conics_to_cubics,
                    bool code_is_glyph_index, std::uint32_t* out_glyph_index) const override;
  SDF::Obj* GetEmbeddedFont() const override;
  std::uint32_t GetEmbeddedFontBufSize() const override;

private:
  using GlyphStreams = std::array<SDF::Obj*, 256>;

  const SimpleEncoding& LoadEncoding() const override { return m_encoding; }
  GlyphStreams FindGlyphStreams() const;

  // Borrowed from the font dictionary, which must outlive this object.
  const SDF::Obj* const mp_char_procs;
  // Complete once the constructor has run, so LoadEncoding can return it directly.
  SimpleEncoding m_encoding;
  // Indexed by character code, with null for codes that have no name.
  Common::Lazy<GlyphStreams> m_glyph_streams;
  Common::Lazy<Common::Matrix2D> m_matrix;
};

}  // namespace flx::PDF::Fnt
