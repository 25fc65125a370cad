/*
 * Gives pixel tests a small bitmap filled with one repeated pixel, whose length sets the bytes per
 * pixel.
 */
#pragma once
#include <cstdint>
#include <vector>

#include "PDF/Render/PDFAGG/Pixels/Surface.h"

namespace flx::PDF {

// A surface that owns its pixels, without padding.
struct TestSurface {
  using Bytes = std::vector<std::uint8_t>;

  TestSurface(int width, int height, const Bytes& pixel)
      : width(width), height(height), pix_bytes(static_cast<int>(pixel.size())) {
    for (int i = 0; i < width * height; ++i) bytes.insert(bytes.end(), pixel.begin(), pixel.end());
  }
  // The view points into bytes, so it ends with this object or when the vector reallocates, and a
  // copy needs its own.
  Surface View() { return {bytes.data(), std::ptrdiff_t{width} * pix_bytes, width, height, pix_bytes}; }
  Bytes At(int x, int y = 0) {
    const std::uint8_t* const pixel = View().Pixel(x, y);
    return {pixel, pixel + pix_bytes};
  }

  int width, height, pix_bytes;
  Bytes bytes;
};

}  // namespace flx::PDF
