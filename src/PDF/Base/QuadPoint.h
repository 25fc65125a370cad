#pragma once
#include <array>

#include "Common/Geometry/Geometry.h"
#include "PDF/Base/Rect.h"

namespace flx::PDF {

// Four corners in order around a quadrilateral. For text, the edge from corner 0 to corner 1 runs along its
// foot, in the direction of reading.
using QuadPoint = std::array<Common::Point, 4>;

// The corners (x1, y1), (x2, y1), (x2, y2), (x1, y2), each mapped.
inline QuadPoint ToQuad(const Rect& rect, const Common::Matrix2D& matrix = {}) {
  QuadPoint quad = {{{rect.x1, rect.y1}, {rect.x2, rect.y1}, {rect.x2, rect.y2}, {rect.x1, rect.y2}}};
  for (Common::Point& corner : quad) matrix.Map(corner.x, corner.y);
  return quad;
}

// Normalised.
Rect GetQuadBBox(const QuadPoint& quad);
Common::Point GetQuadCenter(const QuadPoint& quad);

// Maps the corners so that, where the matrix only mirrors, they still run anticlockwise from the lower left.
// The rectangle becomes the box around them.
void TransformRectToQuad(Rect& rect, const Common::Matrix2D& matrix, QuadPoint& quad);

}  // namespace flx::PDF
