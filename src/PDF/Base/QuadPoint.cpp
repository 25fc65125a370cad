/*
 * Reduces the four corners of a quadrilateral to a box or a centre, and maps a rectangle to such
 * corners.
 */
#include "PDF/Base/QuadPoint.h"

#include <algorithm>

namespace flx::PDF {

Rect GetQuadBBox(const QuadPoint& quad) {
  const auto& [a, b, c, d] = quad;
  return {std::min(std::min(a.x, b.x), std::min(c.x, d.x)), std::min(std::min(a.y, b.y), std::min(c.y, d.y)),
          std::max(std::max(a.x, b.x), std::max(c.x, d.x)), std::max(std::max(a.y, b.y), std::max(c.y, d.y))};
}

Common::Point GetQuadCenter(const QuadPoint& quad) {
  const auto& [a, b, c, d] = quad;
  return {(a.x + b.x + c.x + d.x) / 4, (a.y + b.y + c.y + d.y) / 4};
}

void TransformRectToQuad(Rect& rect, const Common::Matrix2D& matrix, QuadPoint& quad) {
  // With m_a = -1, corners 0 and 10 swap first, so corner 0 maps from x = 10 to -10, the left end.
  if (matrix.m_a < 0) std::swap(rect.x1, rect.x2);
  if (matrix.m_d < 0) std::swap(rect.y1, rect.y2);
  quad = ToQuad(rect, matrix);
  rect = GetQuadBBox(quad);
}

}  // namespace flx::PDF
