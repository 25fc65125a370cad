/*
 * Divides an image's area into bands of full width, appended from top to bottom, of which the last
 * takes the remaining rows.
 */
#include "PDF/Image/ImageSlices.h"

#include <cmath>

#include "Common/Exception.h"

namespace flx::xps {

void GetImageSliceDimensions(double width, double height, std::vector<PDF::Rect>& slices,
                             std::uint64_t max_pixels) {
  constexpr double PIXEL_OVERLAP = 3;
  const double slice_height = std::floor(static_cast<double>(max_pixels) / width);
  // Each step moves on by three rows less than a band, so with three or fewer the loop below would
  // never end.
  FLX_CHECK(slice_height>PIXEL_OVERLAP, "Error: Max Image Pixels setting is too small.");
  double top = 0;
  // Width 1000, height 250 and a limit of 100000 pixels give bands of 100 rows: 0 to 100, 97 to
  // 197, and the rest from 194 to 250.
  for (; std::floor(height - top) > slice_height; top += slice_height - PIXEL_OVERLAP)
    slices.emplace_back(0, top, width, top + slice_height);
  slices.emplace_back(0, top, width, height);
}

}  // namespace flx::xps
