/*
 * Holds the colours, the pixel access and the simple shapes that tests of layout and input build
 * on.
 */
#pragma once
#include <cstdint>
#include <cstring>

#include <folivex/Xaml/Image.h>
#include <folivex/Xaml/OffscreenHost.h>
#include <folivex/Xaml/Panels.h>

namespace folivex::Xaml {

inline constexpr std::uint32_t s_red = 0xFFFF0000, s_green = 0xFF00FF00, s_blue = 0xFF0000FF, s_none = 0;

// Alpha, red, green and blue.
inline std::uint32_t GetPixel(const PixelBuffer& picture, int x, int y) {
  std::uint32_t pixel;
  // Copying avoids an unaligned read, and the wide type keeps y * stride from overflowing an int.
  // On a little-endian machine the bytes lie as blue, green, red, alpha.
  std::memcpy(&pixel, picture.row0 + std::ptrdiff_t{y} * picture.stride + 4 * x, sizeof pixel);
  return pixel;
}

inline Color ToColor(std::uint32_t pixel) {
  // The cast keeps the low 8 bits: 0xFFFF0000 >> 16 is 0xFFFF, of which 0xFF remains as red.
  const auto byte = [&](int shift) { return static_cast<std::uint8_t>(pixel >> shift); };
  return {byte(24), byte(16), byte(8), byte(0)};
}

inline Ref<Rectangle> MakeBox(std::uint32_t color, double left, double top, double width, double height) {
  const Ref<Rectangle> box = Rectangle::New();
  box->SetFill(SolidColorBrush::New(ToColor(color)));
  box->SetCanvasLeft(left);
  box->SetCanvasTop(top);
  // NAN leaves this side to the layout.
  box->SetWidth(width);
  box->SetHeight(height);
  return box;
}

// A canvas with a red half above a green one.
inline Ref<Canvas> MakeTwoHalves(double width, double height) {
  const Ref<Canvas> canvas = Canvas::New();
  canvas->SetWidth(width);
  canvas->SetHeight(height);
  canvas->Append(MakeBox(s_red, 0, 0, width, height / 2));
  canvas->Append(MakeBox(s_green, 0, height / 2, width, height / 2));
  return canvas;
}

}  // namespace folivex::Xaml
