#pragma once
#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <string_view>

#include "PDF/Font/Font.h"

namespace flx::PDF::Fnt {

// A Type 0 font for text that comes piece by piece: its codes are the glyph indices of its program, two bytes
// each, and it lists only the glyphs that were added. The next save cuts the program down to them.
class GrowingFont {
public:
  // Copies the program into the document. The index is for collections. Throws for a font that can't be read.
  GrowingFont(SDF::SDFDoc& doc, std::span<const std::uint8_t> program, std::uint32_t face_index);

  // The width is in thousandths of the font size. Of several texts for a glyph the simplest counts.
  void AddGlyph(std::uint16_t glyph, double width, std::u16string_view text);
  // Brings the document's font up to date, after which its old handles are empty.
  void Update();
  // False once the document was saved, or lost the font in another way. Make a new font then.
  bool CanGrow() const;
  Font GetFont() const { return Font(mp_font_dict); }

private:
  struct Glyph {
    double width;
    std::u16string text;
  };

  SDF::SDFDoc& m_doc;
  std::string m_key;
  SDF::Obj* mp_font_dict;
  std::map<std::uint16_t, Glyph> m_glyphs;
  bool m_is_up_to_date = false;
};

}  // namespace flx::PDF::Fnt
