/*
 * Looks up mask and shape values for surface pixels by shifting their coordinates into the bitmap,
 * with a fixed value outside a soft mask and the nearest edge value outside a shape window.
 */
#include "PDF/Render/PDFAGG/Pixels/PaintState.h"

#include <algorithm>

namespace flx::PDF {

std::uint8_t SoftMaskBitmap::Value(int x, int y) const {
  const std::int64_t row = std::int64_t{y} + y_offset, column = std::int64_t{x} + x_offset;
  const bool is_inside = row >= 0 && row < height && column >= 0 && column < width;
  return is_inside ? data[row * stride + column] : outside;
}

// `room` must hold n values. If column is -3, n is 10 and width is 5, room[3] to room[7] come from
// the bitmap and the other five are `outside`.
const std::uint8_t* SoftMaskBitmap::Values(int x, int y, int n, std::uint8_t* room) const {
  const std::int64_t row = std::int64_t{y} + y_offset, column = std::int64_t{x} + x_offset;
  const std::int64_t first = std::max<std::int64_t>(column, 0),
                     end = std::min<std::int64_t>(column + n, width);
  if (row < 0 || row >= height || first >= end) {
    std::fill_n(room, n, outside);
    return room;
  }
  const std::uint8_t* const values = data + row * stride;
  if (end - first == n) return values + first;
  std::fill_n(room, n, outside);
  std::copy(values + first, values + end, room + (first - column));
  return room;
}

// Needs a width and height of at least 1, or the clamp has no valid range.
std::uint8_t ShapeWindow::Value(int x, int y) const {
  const auto row = static_cast<std::size_t>(std::clamp(y + y_offset, 0, height - 1));
  return data[row * width + std::clamp(x + x_offset, 0, width - 1)];
}

}  // namespace flx::PDF
