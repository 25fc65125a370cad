/*
 * Splits an image into slices of about one unit of bytes, then lets them grow to suit the scale at
 * which it is drawn.
 */
#include "PDF/Image/Draw/SliceRows.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "Common/Geometry/Geometry.h"
#include "Common/Geometry/Matrix2D.h"

namespace flx::PDF::parallel_pipeline {

std::uint64_t GetRowsPerSlice(std::uint64_t total_size, std::uint64_t height, unsigned level,
                              std::uint64_t unit, const Common::Matrix2D& matrix, double factor) {
  constexpr std::uint64_t largest_slice = 100 << 20;
  unit = std::max<std::uint64_t>(unit, 1);
  std::uint64_t slice_count = total_size / unit;
  if (total_size % unit != 0) {
    // A remainder adds a slice only from two whole units on: 1.5 units stay in one slice, 2.5 make
    // three.
    if (slice_count < 2) return height;
    ++slice_count;
  }
  if (slice_count == 0 || height == 0) return height;
  const std::uint64_t step = std::uint64_t{1} << level;
  // 100 rows in 3 slices are 33 each, which level 3 rounds up to 40, a multiple of 8.
  std::uint64_t rows = (std::max<std::uint64_t>(height / slice_count, 1) + step - 1) / step * step;
  if (rows >= height) return height;

  std::array<Common::Point, 4> quad = {{{0, 0}, {1, 0}, {1, 1}, {0, 1}}};
  Common::TransformQuad(quad, matrix.Inverse());
  const auto [top, bottom] =
      std::minmax_element(quad.begin(), quad.end(), [](const auto& a, const auto& b) { return a.y < b.y; });
  const double rows_per_pixel = (bottom->y - top->y) * static_cast<double>(height);
  const double needed_rows = std::min(factor, std::max(2.0, std::fabs(matrix.m_b))) * rows_per_pixel;
  // Doubling keeps the rows a multiple of the step. It stops once four times the present slice
  // would exceed 100 MiB.
  while (needed_rows > static_cast<double>(rows) && rows < height &&
         total_size / height * rows * 4 <= largest_slice)
    rows *= 2;
  return std::min(height, rows);
}

}  // namespace flx::PDF::parallel_pipeline
