#pragma once
#include <cstddef>
#include <cstdint>

#include "PDF/Render/PDFAGG/Pixels/IntBox.h"

namespace flx::PDF {

// A view of pixels that somebody else owns: premultiplied, alpha last. A pixel has 2 (gray), 4 (BGR), 5
// (CMYK) or 6 bytes (see ScreenInks.h), and 1 in a mask.
struct Surface {
  std::uint8_t* row0 = nullptr;
  std::ptrdiff_t stride = 0;  // negative when the rows lie in memory from the last to the first
  int width = 0, height = 0, pix_bytes = 0;

  std::uint8_t* Row(int y) const { return row0 + y * stride; }
  std::uint8_t* Pixel(int x, int y) const { return Row(y) + std::ptrdiff_t{x} * pix_bytes; }
  IntBox Box() const { return {0, 0, width, height}; }
};

}  // namespace flx::PDF
