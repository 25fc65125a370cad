/*
 * Answers questions about a path's shape in one pass over its segments: its bounding box, whether
 * its edges follow the axes, and whether a corner exceeds the miter limit. No state outlasts a
 * call. Where coordinates run out, the first two answer false, while the corner search goes by the
 * segments before that point.
 */
#include "PDF/Content/PathWalker.h"

#include <algorithm>

#include "Common/Geometry/PointMath.h"

namespace flx::PDF {
namespace {

using Common::Point;

// Compares the unit directions of successive edges. A zero vector in m_first or m_last means that
// the subpath has no direction yet.
class SharpCornerFinder {
public:
  // The miter is 1 / sin(a / 2) line widths long for an angle a between the edges, and the dot
  // product of their directions is 2 * sin(a / 2)^2 - 1. A limit of 10 thus gives 2 / 100 - 1 =
  // -0.98, which only angles below about 11.5 degrees undercut.
  explicit SharpCornerFinder(double miter_limit) : m_flattest(2 / (miter_limit * miter_limit) - 1) {}

  void Add(PathSegmentType type, const double* numbers) {
    if (type == e_moveto) {
      m_start = m_current = {numbers[0], numbers[1]};
      m_first = m_last = {};
    } else if (type == e_closepath) {
      LineTo(m_start);
      // The closing edge meets the first one at the start point, so that corner is tested too.
      TurnTo(m_first);
      m_first = m_last = {};
    } else if (type == e_rect) {
      // One without height goes there and back.
      m_start = m_current = {numbers[0], numbers[1]};
      m_first = m_last = {};
      // True when exactly one side is zero: the outline then turns back by 180 degrees.
      if ((numbers[2] == 0) != (numbers[3] == 0)) m_is_found = true;
    } else {
      for (std::size_t i = 0; i < GetCoordinateCount(type); i += 2) LineTo({numbers[i], numbers[i + 1]});
    }
  }
  bool IsFound() const { return m_is_found; }

private:
  // Curves leave and arrive along the lines to their control points, and turn smoothly between.
  void LineTo(Point to) {
    const Point way = to - m_current;
    const double length = Length(way);
    // An edge without length has no direction. Skipping it keeps the previous direction, so the
    // corner around it is still noticed; the negated test also catches NaN.
    if (!(length > 0)) return;
    TurnTo(way * (1 / length));
    if (m_first == Point()) m_first = m_last;
    m_current = to;
  }
  void TurnTo(Point direction) {
    if (!(m_last == Point()) && Dot(m_last, direction) < m_flattest) m_is_found = true;
    m_last = direction;
  }

  double m_flattest;
  Point m_start, m_current, m_first, m_last;
  bool m_is_found = false;
};

}  // namespace

bool GetPathBBox(PathView path, Rect& box) {
  // Reversed bounds: if no point is added, x1 stays above x2, which the check at the end
  // recognises.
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
      // Width and height may be negative: x 5 with width -3 adds 5 and 2, and min and max put them
      // in order.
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
    // An edge is slanted when both coordinates change. The comparison is exact, so the slightest
    // deviation counts.
    if (to_x != x && to_y != y) is_aligned = false;
    x = to_x;
    y = to_y;
  };
  const bool is_whole = WalkPath(path, [&](PathSegmentType type, const double* p) {
    switch (type) {
      case e_moveto:
      // The edges of a rectangle follow the axes anyway, so only the current point moves, to the
      // corner where it starts.
      case e_rect:
        x = start_x = p[0];
        y = start_y = p[1];
        break;
      case e_lineto:
        line_to(p[0], p[1]);
        break;
      case e_closepath:
        // Closing can add a slanted edge: (0,0), (5,0), (5,5) is aligned while open but not once
        // closed.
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

bool HasSharpCorner(PathView path, double miter_limit) {
  SharpCornerFinder finder(miter_limit);
  WalkPath(path, [&](PathSegmentType type, const double* numbers) { finder.Add(type, numbers); });
  return finder.IsFound();
}

Rect TransformRectBBox(const Common::Matrix2D& matrix, const Rect& rect) {
  Rect box = rect.Transform(matrix);
  box.Normalize();
  return box;
}

}  // namespace flx::PDF
