/*
 * Writes opaque checkerboard pixels or a given colour straight into a row. The gray depends only
 * on the distance from an origin, so rows filled in separate calls join without a seam.
 */
#include "PDF/Render/PDFAGG/Pixels/CheckerboardPixFmt.h"

#include <cstring>

namespace flx::PDF {

std::uint8_t CheckerboardGray(std::int64_t dx, std::int64_t dy) {
  // The second modulo brings negative distances into 0 to 13: -1 gives 13, the second square, so
  // squares stay 7 pixels wide across the origin.
  const auto is_in_second_square = [](std::int64_t distance) { return (distance % 14 + 14) % 14 >= 7; };
  return is_in_second_square(dx) != is_in_second_square(dy) ? 253 : 204;
}

void CheckerboardPixFmt::copy_hline(int x, int y, int length, const std::array<std::uint8_t, 4>& rgba) const {
  std::uint8_t bgra[4] = {rgba[2], rgba[1], rgba[0], m_checkerboard ? std::uint8_t{255} : rgba[3]};
  std::uint8_t* pixel = m_surface.Pixel(x, y);
  for (std::int64_t i = 0; i < length; ++i, pixel += 4) {
    if (m_checkerboard)
      std::memset(bgra, CheckerboardGray(x + i - m_x_origin, std::int64_t{y} - m_y_origin), 3);
    std::memcpy(pixel, bgra, 4);
  }
}

}  // namespace flx::PDF
