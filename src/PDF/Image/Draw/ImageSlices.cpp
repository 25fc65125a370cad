/*
 * Cuts a tall picture into overlapping bands, and fits a size in points into a raster of pixels.
 */
#include "PDF/Image/Draw/ImageSlices.h"

#include <algorithm>
#include <cmath>

#include "Common/Exception.h"
#include "Common/Numbers.h"

namespace flx::xps {

void GetImageSliceDimensions(double width, double height, std::vector<PDF::Rect>& slices,
                             std::uint64_t max_pixels) {
  constexpr double PIXEL_OVERLAP = 3;
  const double slice_height = std::floor(static_cast<double>(max_pixels) / width);
  FLX_CHECK(slice_height>PIXEL_OVERLAP, "Error: Max Image Pixels setting is too small.");
  double top = 0;
  // With 1000 columns and a limit of 10000 pixels, bands have 10 rows and start 7 apart: 20 rows
  // give 0 to 10, 7 to 17 and 14 to 20.
  for (; std::floor(height - top) > slice_height; top += slice_height - PIXEL_OVERLAP)
    slices.emplace_back(0, top, width, top + slice_height);
  slices.emplace_back(0, top, width, height);
}

void GetImageDimensions(double width, double height, double dpi, std::uint32_t& pixel_width,
                        std::uint32_t& pixel_height) {
  constexpr double longest_side = 32768;
  width = std::ceil(width * dpi / 72);
  height = std::ceil(height * dpi / 72);
  // One factor for both sides keeps the proportions: 65536 by 100 becomes 32768 by 50. It never
  // enlarges.
  const double scale = std::min(longest_side / std::max(width, height), 1.0);
  pixel_width = std::max(Common::SaturatedInteger<std::uint32_t>(width * scale), 1U);
  pixel_height = std::max(Common::SaturatedInteger<std::uint32_t>(height * scale), 1U);
}

}  // namespace flx::xps
