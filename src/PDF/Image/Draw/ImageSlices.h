#pragma once
#include <cstdint>
#include <vector>

#include "PDF/Base/Rect.h"

namespace flx::xps {

// Appends bands of rows, counted from the first, with no more than that many pixels each. Neighbours share
// three rows, so that no seam shows. Throws when the limit leaves no room for a fourth.
void GetImageSliceDimensions(double width, double height, std::vector<PDF::Rect>& slices,
                             std::uint64_t max_pixels);

// The pixels that a picture of this size, in points, needs at a resolution. From 1 to 32768 on each side.
void GetImageDimensions(double width, double height, double dpi, std::uint32_t& pixel_width,
                        std::uint32_t& pixel_height);

}  // namespace flx::xps
