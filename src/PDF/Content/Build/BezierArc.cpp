/*
 * Approximates elliptical arcs by cubic curves of about a quarter turn at most. MakeArc cuts the
 * sweep into pieces, and AddCurve makes each on the unit circle and maps it through a matrix. An
 * arc given by its centre goes there directly; one given by its end points first needs its centre
 * and angles worked out.
 */
#include "PDF/Content/Build/BezierArc.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "Common/Geometry/Matrix2D.h"

namespace flx::PDF {

namespace {

using Common::Matrix2D;
using Common::Point;

constexpr double s_full_turn = 2 * std::numbers::pi;
constexpr double s_quarter_turn = std::numbers::pi / 2;
// So small a rest joins the curve before it.
constexpr double s_min_last_sweep = 0.01;

Matrix2D MakeRotation(double angle) {
  return {std::cos(angle), std::sin(angle), -std::sin(angle), std::cos(angle), 0, 0};
}

Point Map(const Matrix2D& matrix, Point point) {
  matrix.Map(point.x, point.y);
  return point;
}

// The curve is made around the x axis of the unit circle, and then turned into its place.
void AddCurve(BezierArc& arc, const Matrix2D& circle_to_ellipse, double start, double sweep) {
  const double c = std::cos(sweep / 2), s = std::sin(sweep / 2);
  // These control points make the curve pass through (1, 0) in its middle. For a quarter turn c
  // and s are 0.707 and control is (1.098, 0.317). The sweep must not be 0, as s is a divisor.
  const Point control{(4 - c) / 3, (1 - c) * (3 - c) / (3 * s)};
  const Matrix2D placement = circle_to_ellipse * MakeRotation(start + sweep / 2);
  // Later curves start where the one before ended, so just the first adds its start.
  if (arc.empty()) arc.push_back(Map(placement, {c, -s}));
  for (const Point point : {Point{control.x, -control.y}, control, Point{c, s}})
    arc.push_back(Map(placement, point));
}

BezierArc MakeArc(const Matrix2D& circle_to_ellipse, double start, double sweep) {
  BezierArc arc;
  // Written as a negation so that NaN ends here too.
  if (!(std::fabs(sweep) >= 1e-10)) return arc;
  double left = std::clamp(sweep, -s_full_turn, s_full_turn);
  const double step = std::copysign(s_quarter_turn, left);
  // A full turn takes three steps and leaves a quarter for the last curve. The tolerance keeps
  // rounding from adding a fifth, and a rest that is left over exceeds 0.01.
  for (start = std::fmod(start, s_full_turn); std::fabs(left) > s_quarter_turn + s_min_last_sweep;
       start += step, left -= step) {
    AddCurve(arc, circle_to_ellipse, start, step);
  }
  AddCurve(arc, circle_to_ellipse, start, left);
  return arc;
}

}  // namespace

BezierArc MakeBezierArc(Point center, Point radii, double start, double sweep) {
  return MakeArc({radii.x, 0, 0, radii.y, center.x, center.y}, start, sweep);
}

BezierArc MakeBezierArcBetween(Point from, Point to, Point radii, double rotation, bool large_arc,
                               bool counterclockwise) {
  double rx = std::fabs(radii.x), ry = std::fabs(radii.y);
  if (rx == 0 || ry == 0) return {};

  // Where the ellipse is the unit circle and the chord's middle the origin, the chord runs from p to -p.
  Point p = Map(MakeRotation(-rotation), {(from.x - to.x) / 2, (from.y - to.y) / 2});
  // Radii can be too small to span the chord: for a chord of 10 and radii of 3 this is 5 / 3, and
  // they grow to 5.
  const double growth = std::max(1.0, std::hypot(p.x / rx, p.y / ry));
  rx *= growth;
  ry *= growth;
  p = {p.x / rx, p.y / ry};
  const double squared = p.x * p.x + p.y * p.y;
  const double side = large_arc == counterclockwise ? -1 : 1;
  // Rounding can push squared just above 1, hence the max. If the end points coincide, squared is
  // 0, the centre becomes NaN and MakeArc returns an empty arc.
  const double distance = side * std::sqrt(std::max(0.0, (1 - squared) / squared));
  // At right angles to the chord, one unit from both ends. For p = (0.6, 0) the distance is 1.333
  // and the centre (0, -0.8) or (0, 0.8), depending on side.
  const Point center{distance * p.y, -distance * p.x};

  const double start = std::atan2(p.y - center.y, p.x - center.x);
  double sweep = std::atan2(-p.y - center.y, -p.x - center.x) - start;
  // The difference of two angles may go the wrong way round. Counterclockwise, -90 degrees turns
  // into 270.
  if (counterclockwise && sweep < 0) sweep += s_full_turn;
  if (!counterclockwise && sweep > 0) sweep -= s_full_turn;

  const Matrix2D to_middle(1, 0, 0, 1, (from.x + to.x) / 2, (from.y + to.y) / 2);
  const Matrix2D to_ellipse(rx, 0, 0, ry, rx * center.x, ry * center.y);
  // The rightmost matrix applies first: scale and shift the circle, then rotate it, then move it
  // to the middle of the chord.
  BezierArc arc = MakeArc(to_middle * MakeRotation(rotation) * to_ellipse, start, sweep);
  if (arc.empty()) return arc;
  // Exactly, so that outlines close.
  arc.front() = from;
  arc.back() = to;
  return arc;
}

}  // namespace flx::PDF
