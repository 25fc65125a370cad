#pragma once
#include <span>

#include "PDF/Edit/Optimize/ImagePlan.h"

namespace flx::PDF::optimizer {

// Downsamples, encodes anew and slices as the policy says. A new image takes the number of the old one. An
// image that can't be decoded whole, or is too large for the memory, stays.
void OptimizeImages(std::span<const ImageUse> images, const ImagePolicy& policy);

}  // namespace flx::PDF::optimizer
