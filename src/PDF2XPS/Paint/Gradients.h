#pragma once
#include <memory>

namespace flx::Common {
class Matrix2D;
}
namespace flx::PDF {
class Shading;
}
namespace flx::xps {
class GradientBrush;
}

namespace flx::pdf2xps {

// The brush that paints the shading, with the matrix from its space to that of the element. Null when there
// is no such brush: then the shading has to become a picture. The /BBox is up to the caller. A pattern shows
// its /Background beyond its ends; the operator doesn't.
std::shared_ptr<xps::GradientBrush> MakeGradientBrush(const PDF::Shading& shading,
                                                      const Common::Matrix2D& to_element, double opacity,
                                                      bool is_pattern);

}  // namespace flx::pdf2xps
