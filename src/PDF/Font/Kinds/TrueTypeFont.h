#pragma once
#include "PDF/Font/Kinds/SimpleFont.h"

struct FT_FaceRec_;

namespace flx::PDF::Fnt {

// A simple font whose glyphs are found through the character maps of a TrueType program.
class TrueTypeFont final : public SimpleFont {
public:
  explicit TrueTypeFont(SDF::Obj* font_dict);

  Font::Type GetType() const override { return Font::e_TrueType; }
  bool IsTrickyFont(const char* name) const override;
  bool GetGlyphIndex(std::uint32_t code, std::uint32_t& glyph_index) const override;

private:
  // How codes lead to glyphs. The character map that the program offers also names the codes that the
  // dictionary leaves without a name.
  struct CodeMap {
    SimpleEncoding encoding;
    GlyphTable glyphs{};
    int char_map = -1;
  };

  const CodeMap& LoadCodeMap() const;
  CodeMap BuildCodeMap() const;
  void FindGlyphs(const FontProgram& program, bool has_encoding, CodeMap& map) const;
  const SimpleEncoding& LoadEncoding() const override { return LoadCodeMap().encoding; }
  int GetCharMap(const FontProgram& /*program*/) const override { return LoadCodeMap().char_map; }

  Common::Lazy<CodeMap> m_code_map;
};

// The glyph of a code in the selected character map, or 0. Also tries the places where fonts keep it instead.
std::uint32_t LookupTrueTypeGlyph(FT_FaceRec_* face, std::uint32_t code);

}  // namespace flx::PDF::Fnt
