#pragma once
#include <cstdint>
#include <vector>

#include "PDF/Base/Rect.h"

namespace flx::xps {

// Appends bands of rows, counted from the first, with no more than that many pixels each. Neighbours share
// three rows, so that no seam shows. Throws when the limit leaves no room for a fourth.
void GetImageSliceDimensions(double width, double height, std::vector<PDF::Rect>& slices,
                             std::uint64_t max_pixels);

}  // namespace flx::xps
