/*
 * Helpers that convert one colour or a row of pixels and return the result as a vector, ready to
 * compare with expected values. Single colours are doubles passed through ColorPt; rows are bytes,
 * and their output is sized from the space's component count.
 */
#pragma once
#include <cstdint>
#include <vector>

#include "PDF/Base/ColorPt.h"
#include "PDF/Color/ColorSpace.h"

namespace flx::PDF {

using Numbers = std::vector<double>;
using Bytes = std::vector<std::uint8_t>;

inline ColorPt MakeColor(const Numbers& components) {
  ColorPt color;
  // The count is set before the loop, so that there is a place for each component, even beyond
  // four.
  color.SetColorantNum(static_cast<int>(components.size()));
  for (std::size_t i = 0; i < components.size(); ++i) color[static_cast<int>(i)] = components[i];
  return color;
}
inline Numbers GetComponents(const ColorPt& color, std::size_t count) {
  return {color.Data(), color.Data() + count};
}

inline double ToGray(const ColorSpace& space, const Numbers& color) {
  ColorPt gray;
  space.Convert2Gray(MakeColor(color), gray);
  return gray[0];
}
inline Numbers ToRGB(const ColorSpace& space, const Numbers& color) {
  ColorPt rgb;
  space.Convert2RGB(MakeColor(color), rgb);
  return GetComponents(rgb, 3);
}
inline Numbers ToCMYK(const ColorSpace& space, const Numbers& color) {
  ColorPt cmyk;
  space.Convert2CMYK(MakeColor(color), cmyk);
  return GetComponents(cmyk, 4);
}

inline std::size_t CountPixels(const ColorSpace& space, const Bytes& pixels) {
  // The division drops an unfinished pixel: 4 bytes of RGB make 1 pixel. A space with 0
  // components, such as a pattern, must not be passed, as it would be the divisor.
  return pixels.size() / static_cast<std::size_t>(space.GetComponentNum());
}
inline Bytes RowToRGB(const ColorSpace& space, const Bytes& pixels) {
  Bytes rgb(3 * CountPixels(space, pixels));
  space.Convert2RGB(pixels, rgb.data());
  return rgb;
}
inline Bytes RowToCMYK(const ColorSpace& space, const Bytes& pixels) {
  Bytes cmyk(4 * CountPixels(space, pixels));
  space.Convert2CMYK(pixels, cmyk.data());
  return cmyk;
}

}  // namespace flx::PDF
