#include "PDF/Content/PathWalker.h"

#include <algorithm>

namespace flx::PDF {

bool GetPathBBox(PathView path, Rect& box) {
  double x1 = 1e300, y1 = 1e300, x2 = -1e300, y2 = -1e300;
  const auto add = [&](double x, double y) {
    x1 = std::min(x1, x);
    y1 = std::min(y1, y);
    x2 = std::max(x2, x);
    y2 = std::max(y2, y);
  };
  const bool is_whole = WalkPath(path, [&](PathSegmentType type, const double* p) {
    if (type == e_rect) {
      add(p[0], p[1]);
      add(p[0] + p[2], p[1] + p[3]);
      return;
    }
    for (std::size_t i = 0; i < GetCoordinateCount(type); i += 2) add(p[i], p[i + 1]);
  });
  if (!is_whole || x1 > x2 || y1 > y2) return false;
  box = Rect(x1, y1, x2, y2);
  return true;
}

bool IsAxisAlignedPath(PathView path) {
  bool is_aligned = true;
  double x = 0, y = 0, start_x = 0, start_y = 0;
  const auto line_to = [&](double to_x, double to_y) {
    if (to_x != x && to_y != y) is_aligned = false;
    x = to_x;
    y = to_y;
  };
  const bool is_whole = WalkPath(path, [&](PathSegmentType type, const double* p) {
    switch (type) {
      case e_moveto:
      case e_rect:
        x = start_x = p[0];
        y = start_y = p[1];
        break;
      case e_lineto:
        line_to(p[0], p[1]);
        break;
      case e_closepath:
        line_to(start_x, start_y);
        break;
      case e_cubicto:
      case e_conicto:
        is_aligned = false;
        break;
    }
  });
  return is_whole && is_aligned;
}

Rect TransformRectBBox(const Common::Matrix2D& matrix, const Rect& rect) {
  Rect box = rect.Transform(matrix);
  box.Normalize();
  return box;
}

}  // namespace flx::PDF
