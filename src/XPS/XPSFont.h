#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "FontSupport/FreeTypeLibrary.h"

namespace flx::xps {
class Package;

// Measures the glyphs of a font in a package, in hundredths of the em.
class XPSFont {
public:
  // The name may end in "#" and the number of a face. Without a font that can be read, there are no glyphs
  // and all lengths are -1.
  XPSFont(Package& package, const std::string& font_uri);
  ~XPSFont();

  // The whole file; empty when there is none.
  const std::vector<std::uint8_t>& GetData() const { return *mp_data; }

  // 0 for a character that the font lacks.
  std::uint32_t FindGlyph(char32_t character) const;
  // These throw for a glyph that the font lacks.
  double GetGIDHorzAdvance(std::uint32_t glyph) const;
  double GetGIDVertAdvance(std::uint32_t glyph) const;
  double GetGIDDescender(std::uint32_t glyph) const;

private:
  std::shared_ptr<const std::vector<std::uint8_t>> mp_data;
  FT::FaceHandle mp_face;
};

}  // namespace flx::xps
