/*
 * Replaces several quads by one that encloses them and follows their direction. A frame takes the
 * mean direction of their edges as its axes; the quads are expressed in it, bounded there by a
 * rectangle and brought back to the page. One function merges whatever it is given, the other
 * first checks that two quads run alike and lie in one row.
 */
#include "PDF/Text/Quads.h"

#include <algorithm>
#include <cmath>

#include "Common/Geometry/PointMath.h"

namespace flx::PDF {

using Common::Matrix2D;
using Common::Point;

namespace {

constexpr double s_cos_2_degrees = 0.9993908270190958;

// Zero stays zero.
Point Normalized(Point vector) {
  const double length = Length(vector);
  return length > 0 ? Point{vector.x / length, vector.y / length} : Point{};
}

Point GetEdgeDirection(const QuadPoint& quad, int edge) {
  return Normalized(quad[(edge + 1) % 4] - quad[edge]);
}

// Axes along and across the text of some quads.
class Frame {
public:
  Frame(const QuadPoint& base, std::span<const QuadPoint> others) {
    Point u, v;
    const auto add_edges = [&](const QuadPoint& quad) {
      // Opposite edges run in opposite directions, so subtracting adds them up. As edges have
      // length 1 here, long and short quads count the same.
      u = u + GetEdgeDirection(quad, 0) - GetEdgeDirection(quad, 2);
      v = v + GetEdgeDirection(quad, 1) - GetEdgeDirection(quad, 3);
    };
    add_edges(base);
    std::for_each(others.begin(), others.end(), add_edges);
    u = Normalized(u);
    v = Normalized(v);
    // Quads without length or height leave an axis at zero, which is then set at right angles to
    // the other. Axes that are nearly parallel are put right too, as the matrix would have no
    // inverse.
    if (u == Point{}) u = v == Point{} ? Point{1, 0} : Point{-v.y, v.x};
    if (std::fabs(Cross(u, v)) < 1e-6) v = {-u.y, u.x};
    m_to_page = Matrix2D(u.x, u.y, v.x, v.y, 0, 0);
    m_from_page = m_to_page.Inverse();
  }

  QuadPoint Express(QuadPoint quad) const {
    Common::TransformQuad(quad, m_from_page);
    return quad;
  }

  QuadPoint BoundQuad(const QuadPoint& base, std::span<const QuadPoint> others) const {
    Rect bounds = GetQuadBBox(Express(base));
    for (const QuadPoint& quad : others) bounds.Unite(GetQuadBBox(Express(quad)));
    return ToQuad(bounds, m_to_page);
  }

private:
  Matrix2D m_to_page, m_from_page;
};

bool HaveSameDirection(const QuadPoint& a, const QuadPoint& b) {
  for (int edge = 0; edge < 4; ++edge) {
    const double cosine = Dot(GetEdgeDirection(a, edge), GetEdgeDirection(b, edge));
    // The sign is ignored, so a quad turned upside down counts as alike. An edge without length
    // gives 0 and fails.
    if (!(std::fabs(cosine) >= s_cos_2_degrees)) return false;
  }
  return true;
}

// Both are given in their common frame.
bool QuadsAligned(const QuadPoint& a, const QuadPoint& b, double tolerance) {
  const auto get_extent = [](const QuadPoint& quad) {
    Rect extent(quad[0].x, quad[1].y, quad[1].x, quad[2].y);
    extent.Normalize();
    return extent;
  };
  const Rect one = get_extent(a), other = get_extent(b);
  // With a tolerance of 4, the gap along the text may be up to 4, and the lower and the upper
  // edges may differ by 1 each. Overlap gives a negative gap and passes.
  return std::max(other.x1 - one.x2, one.x1 - other.x2) <= tolerance &&
         std::fabs(one.y1 - other.y1) <= tolerance / 4 && std::fabs(one.y2 - other.y2) <= tolerance / 4;
}

}  // namespace

void MergeQuads(QuadPoint& base, std::span<const QuadPoint> others) {
  // Without others the base keeps its exact corners and isn't replaced by its bounds.
  if (!others.empty()) base = Frame(base, others).BoundQuad(base, others);
}

bool MergeAlignedQuad(QuadPoint& base, const QuadPoint& other, double tolerance) {
  if (!HaveSameDirection(base, other)) return false;
  const Frame frame(base, {&other, 1});
  if (!QuadsAligned(frame.Express(base), frame.Express(other), tolerance)) return false;
  base = frame.BoundQuad(base, {&other, 1});
  return true;
}

}  // namespace flx::PDF
