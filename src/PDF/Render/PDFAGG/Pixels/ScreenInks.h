#pragma once
#include <algorithm>
#include <cstdint>

#include "PDF/Color/ColorSpace.h"
#include "PDF/Render/PDFAGG/Pixels/PixelMath.h"

// No mix of inks looks like the blue of a screen, so a page that blends in CMYK would dull the colours that
// come as red, green and blue. Where the picture is for a screen, its pixels have a byte more. Such colours
// become cyan, magenta and yellow alone, which is an exact way there and back, and the byte tells how much of
// the ink stands for them. Whatever blends has a part of both.
//
// An example: opaque blue, (0, 0, 255), becomes 0 0 255 255 85 255. That is all cyan and magenta, no yellow
// and no black; then the byte; then alpha. The byte is 255 less a third of the ink, 510, because all of it
// stands for the screen's colour. The same inks have 255 there when they come from CMYK, as none of them
// does. Half of each gives 170, so half of the ink is shown as the blue of a screen, and half as that of a
// press.
namespace flx::PDF {

// CMYK as 255 less the ink, that byte in the same way, and alpha.
inline constexpr int s_screen_ink_bytes = 6;

// The colour is premultiplied.
inline void PutScreenColor(int red, int green, int blue, std::uint8_t alpha, std::uint8_t* pixel) {
  pixel[0] = static_cast<std::uint8_t>(red);
  pixel[1] = static_cast<std::uint8_t>(green);
  pixel[2] = static_cast<std::uint8_t>(blue);
  pixel[3] = pixel[5] = alpha;
  pixel[4] = static_cast<std::uint8_t>((red + green + blue) / 3);
}

// Of a colour that isn't premultiplied: how much of it stands for colours of a screen, out of 255.
inline int GetScreenShare(const std::uint8_t* color) {
  const int inks = 4 * 255 - color[0] - color[1] - color[2] - color[3];
  return inks == 0 ? 0 : std::min(3 * 255 * (255 - color[4]) / inks, 255);
}

// Whether the colours of the space are amounts of process inks, or are defined by these.
inline bool IsInInks(const ColorSpace& space) {
  if (!space) return false;
  switch (space.GetType()) {
    case ColorSpace::e_device_cmyk:
      return true;
    case ColorSpace::e_icc:
      return space.GetComponentNum() == 4;
    case ColorSpace::e_separation:
    case ColorSpace::e_device_n:
      return IsInInks(space.GetAlternateColorSpace());
    case ColorSpace::e_indexed:
      return IsInInks(space.GetBaseColorSpace());
    default:
      return false;
  }
}

}  // namespace flx::PDF
