#pragma once
#include <cstddef>

#include "PDF/Base/PathData.h"
#include "PDF/Base/Rect.h"

namespace flx::PDF {

// How many numbers a segment takes.
constexpr std::size_t GetCoordinateCount(PathSegmentType type) {
  constexpr std::uint8_t counts[] = {0, 2, 2, 6, 4, 4, 0};
  return counts[type];
}

// Calls visit(PathSegmentType, const double* coordinates) for each segment, and skips unknown types. Stops,
// and answers false, at a segment for which too few coordinates are left.
template <class Visitor>
bool WalkPath(PathView path, Visitor&& visit) {
  const double* next = path.points.data();
  std::size_t left = path.points.size();
  for (const std::uint8_t code : path.types) {
    if (code < e_moveto || code > e_closepath) continue;
    const auto type = static_cast<PathSegmentType>(code);
    const std::size_t count = GetCoordinateCount(type);
    if (count > left) return false;
    visit(type, next);
    next += count;
    left -= count;
  }
  return true;
}

// The box around all points, control points included. False, with the box unchanged, when the path has no
// point or too few coordinates.
bool GetPathBBox(PathView path, Rect& box);

// Whether all edges are straight and parallel to an axis. Subpaths that aren't closed have no closing edge.
bool IsAxisAlignedPath(PathView path);

// Whether the miter of a corner would be longer than the limit, so that the corner gets a bevel.
bool HasSharpCorner(PathView path, double miter_limit);

// The normalised box around the four mapped corners.
Rect TransformRectBBox(const Common::Matrix2D& matrix, const Rect& rect);

}  // namespace flx::PDF
