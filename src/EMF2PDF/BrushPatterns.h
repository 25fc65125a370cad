#pragma once
#include <cstdint>

#include "Common/Geometry/Matrix2D.h"
#include "PDF/Content/State/PatternColor.h"

namespace flx::SDF {
class SDFDoc;
}
namespace flx::PDF {
class Image;
}

// Tiling patterns for brushes. The matrix maps pixels of a cell, with y growing upwards, to the form.
namespace flx::PDF::EMF {

// Lines in any colour, by the number that pictures name them with: 0 to 5.
PatternColor CreateHatch(SDF::SDFDoc& doc, std::uint32_t hatch, const Common::Matrix2D& matrix);
PatternColor CreateImagePattern(SDF::SDFDoc& doc, const Image& image, const Common::Matrix2D& matrix);

}  // namespace flx::PDF::EMF
