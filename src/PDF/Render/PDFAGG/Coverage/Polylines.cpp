/*
 * Flattens a path into runs of points that share one array, with a list of where each subpath
 * begins and ends. Assign walks the path and AddSegment turns each segment into points; curves go
 * through AddCurve, which measures them in device space but stores points in the path's space.
 * Between segments, the last point in the array is the current point, and m_first marks the start
 * of the open subpath.
 */
#include "PDF/Render/PDFAGG/Coverage/Polylines.h"

#include <algorithm>
#include <cmath>

#include "Common/Geometry/PointMath.h"
#include "Common/Numbers.h"
#include "PDF/Content/PathWalker.h"

namespace flx::PDF {
namespace {
using Common::BezierSegment;
using Common::Point;

constexpr double s_tolerance = 0.05;        // pixels between a curve and its pieces
constexpr double s_max_curve_size = 65536;  // pixels beyond the view's size; larger curves are halved first
constexpr int s_max_splits = 256;           // of one curve
constexpr int s_max_steps = 1024;
// A few bytes of content make hundreds of points, so beyond this many, curves get next to none.
constexpr std::size_t s_max_fine_points = 1 << 20;

// De Casteljau's construction at the middle. Both halves hold the same middle point, so no gap
// opens between them.
std::pair<BezierSegment, BezierSegment> Halve(const BezierSegment& c) {
  const Point a = Lerp(c[0], c[1], 0.5), b = Lerp(c[1], c[2], 0.5), d = Lerp(c[2], c[3], 0.5);
  const Point ab = Lerp(a, b, 0.5), bd = Lerp(b, d, 0.5), middle = Lerp(ab, bd, 0.5);
  return {{c[0], a, ab, middle}, {middle, bd, d, c[3]}};
}

// A Bézier curve stays within the hull of its control points, so this box holds the curve and its
// chord.
Rect HullOf(const BezierSegment& c) {
  const auto [x1, x2] = std::minmax({c[0].x, c[1].x, c[2].x, c[3].x});
  const auto [y1, y2] = std::minmax({c[0].y, c[1].y, c[2].y, c[3].y});
  return {x1, y1, x2, y2};
}

double LongerSide(const Rect& box) { return std::max(box.x2 - box.x1, box.y2 - box.y1); }

// For a curve in device space.
double CountSteps(const BezierSegment& c, double pen_radius) {
  // The second derivative is at most 6 * bend, so n pieces stray from the curve by at most 0.75 *
  // bend / n². Solved for n, a bend of 60 pixels takes sqrt(15 * 60) = 30 steps.
  const Point first = c[1] - c[0], second = c[2] - c[1], third = c[3] - c[2];
  const double bend =
      std::sqrt(std::max(Dot(second - first, second - first), Dot(third - second, third - second)));
  const double steps = std::sqrt(0.75 / s_tolerance * bend);
  if (pen_radius <= 1 || bend == 0) return steps;
  // The first piece gives the cap its direction: keep the cap's corners within a quarter pixel.
  const double turn = 6 * bend / (Length(first) + Length(second) + Length(third));
  return std::max(steps, 2 * pen_radius * std::min(turn, 2.0));
}

}  // namespace

void Polylines::Assign(PathView path, const CurveView& view) {
  m_points.clear();
  m_subpaths.clear();
  m_first = 0;
  if (!std::all_of(path.points.begin(), path.points.end(), [](double value) { return std::isfinite(value); }))
    return;
  WalkPath(path, [&](PathSegmentType type, const double* numbers) { AddSegment(type, numbers, view); });
  // Stores a subpath that the path left open. A lone start point may remain at the end of the
  // array; it belongs to no subpath, but point_count includes it.
  EndSubpath(false);
}

void Polylines::AddSegment(PathSegmentType type, const double* numbers, const CurveView& view) {
  const auto point = [numbers](int index) { return Point{numbers[2 * index], numbers[2 * index + 1]}; };
  // A path that doesn't begin with a move starts at the first point it names, so the code below
  // can rely on a current point.
  if (m_points.empty() && type != e_closepath) m_points.push_back(point(0));
  int splits_left = s_max_splits;
  switch (type) {
    case e_moveto:
      return MoveTo(point(0));
    case e_lineto:
      return m_points.push_back(point(0));
    case e_cubicto:
      return AddCurve({m_points.back(), point(0), point(1), point(2)}, view, splits_left);
    case e_conicto:
      // The same curve as a cubic: its inner control points lie two thirds of the way from each
      // end to the quadratic's one.
      return AddCurve({m_points.back(), Lerp(m_points.back(), point(0), 2.0 / 3),
                       Lerp(point(1), point(0), 2.0 / 3), point(1)},
                      view, splits_left);
    case e_rect: {
      // The second pair of numbers is the width and height, not a corner.
      const Point corner = point(0), opposite = corner + point(1);
      MoveTo(corner);
      m_points.insert(m_points.end(), {{opposite.x, corner.y}, opposite, {corner.x, opposite.y}});
      return EndSubpath(true);
    }
    case e_closepath:
      return EndSubpath(true);
  }
}

void Polylines::MoveTo(Point point) {
  // Now the last point is a lone start, which can be overwritten. Of several moves in a row, only
  // the last remains.
  EndSubpath(false);
  m_points.back() = point;
}

// Leaves a new subpath of one point, where the old one began.
void Polylines::EndSubpath(bool closed) {
  const std::size_t count = m_points.size() - m_first;
  // A single point counts only if it was closed.
  if (count == 0 || (count == 1 && !closed)) return;
  m_subpaths.push_back({m_first, count, closed});
  const Point start = m_points[m_first];
  m_first = m_points.size();
  m_points.push_back(start);
}

// Adds all points but the first, which is already in the array. The counter is shared by both
// halves at all depths, so it limits the splits of the whole curve and the depth of the recursion.
void Polylines::AddCurve(const BezierSegment& curve, const CurveView& view, int& splits_left) {
  BezierSegment device = curve;
  for (Point& point : device) point = view.to_device * point;
  const Rect hull = HullOf(device);
  const bool is_huge = LongerSide(hull) > s_max_curve_size + LongerSide(view.box);
  // Pieces of a halved curve get this test even when they are no longer huge, so only those near
  // the view are cut finely.
  if ((is_huge || splits_left < s_max_splits) && !hull.Meets(view.box)) return m_points.push_back(curve[3]);

  const bool has_room = m_points.size() < s_max_fine_points;
  if (is_huge && has_room && splits_left > 0) {
    const auto [first, second] = Halve(curve);
    --splits_left;
    AddCurve(first, view, splits_left);
    return AddCurve(second, view, splits_left);
  }
  // Gives 1 to 1024 pieces, or 2 at most once the array is full: a result of 6.7 makes 7.
  const double steps = Common::Clip(CountSteps(device, view.pen_radius), 0, has_room ? s_max_steps - 1 : 1);
  AddCurveInSteps(curve, static_cast<int>(steps) + 1);
}

void Polylines::AddCurveInSteps(const BezierSegment& c, int steps) {
  // The curve as a polynomial in t. The matrix is affine, so steps counted in device space suit
  // the path's space as well.
  const Point linear = (c[1] - c[0]) * 3, square = (c[2] - c[1]) * 3 - linear;
  const Point cube = c[3] - c[0] - linear - square;
  const double step = 1.0 / steps;
  for (int i = 1; i < steps; ++i) {
    const double t = i * step;
    m_points.push_back(c[0] + (linear + (square + cube * t) * t) * t);
  }
  // The exact end rather than a computed one, so that the next segment joins without a gap.
  m_points.push_back(c[3]);
}

}  // namespace flx::PDF
