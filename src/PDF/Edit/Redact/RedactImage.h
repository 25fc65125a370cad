#pragma once
#include <span>

#include "PDF/Base/QuadPoint.h"

namespace flx::SDF {
class SDFDoc;
}

namespace flx::PDF {
class ImageBase;

// A new image like the given one, but white and opaque wherever the areas touch it, or for a stencil
// unpainted. It has new masks too. The areas are in the space in which the image is the unit square.
SDF::Obj& RedactImage(const ImageBase& image, std::span<const QuadPoint> areas, SDF::SDFDoc& doc);

}  // namespace flx::PDF
