#pragma once
#include <memory>
#include <optional>

#include "Common/Geometry/Matrix2D.h"
#include "PDF/Base/PathData.h"
#include "PDF/Base/Rect.h"

namespace flx::xps {
class PathGeometry;
}

namespace flx::pdf2xps {

// A path as it becomes markup: mapped through the matrix. Throws when it has too few coordinates, or numbers
// that can't be written. With `shows_dots`, lines without length keep a direction, so that their caps show.
std::shared_ptr<const xps::PathGeometry> MakeGeometry(PDF::PathView path, const Common::Matrix2D& matrix,
                                                      bool is_non_zero, bool shows_dots = false);
std::shared_ptr<const xps::PathGeometry> MakeGeometry(const PDF::Rect& rect);

// The mapped path, if it is one rectangle whose sides are parallel to the axes.
std::optional<PDF::Rect> AsRectangle(PDF::PathView path, const Common::Matrix2D& matrix);

}  // namespace flx::pdf2xps
