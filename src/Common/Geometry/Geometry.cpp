/*
 * Fits chains of cubic curves to strokes, and answers how far a point is from an ellipse or
 * whether it is inside a polygon. FitBezierCurves takes the outer tangents from the stroke's ends
 * and starts the recursive FitBezierSegment, which fits one curve to a run and splits the run
 * where that isn't close enough. DistancePointEllipse mirrors and swaps its input until
 * DistanceInQuadrant can handle it, then undoes this in the result. Nothing is kept between calls.
 */
#include "Common/Geometry/Geometry.h"

#include <cmath>
#include <utility>

#include "Common/Geometry/Matrix2D.h"
#include "Common/Geometry/PointMath.h"

namespace flx::Common {
namespace {

using Points = std::vector<Point>;

// Without a length there is no direction either, so zero stays zero.
Point Normalized(Point p) {
  const double length = Length(p);
  return length == 0 ? p : p * (1 / length);
}

// The point of a curve of any degree at u, by repeated interpolation.
template <std::size_t count>
Point PointAt(std::array<Point, count> control, double u) {
  // Each round leaves one point fewer: four become three, two, then one. The array is a copy, so
  // it can be overwritten. A u outside 0 to 1 extends the curve.
  for (std::size_t left = count - 1; left > 0; --left) {
    for (std::size_t i = 0; i < left; ++i) control[i] = control[i] * (1 - u) + control[i + 1] * u;
  }
  return control[0];
}

// The derivative is a curve of one degree less, whose control points are the differences times the
// old degree: a cubic gives three points, scaled by 3.
template <std::size_t count>
std::array<Point, count - 1> Derivative(const std::array<Point, count>& control) {
  std::array<Point, count - 1> derivative;
  for (std::size_t i = 0; i + 1 < count; ++i) derivative[i] = (control[i + 1] - control[i]) * (count - 1);
  return derivative;
}

// A stretch of the stroke, with the unit tangents that its curve has at the ends.
struct Run {
  // A reference, shared by all levels of the recursion; the stroke must outlive the run.
  const Points& m_points;
  // Both indices are inclusive.
  std::size_t m_first, m_last;
  // Both point into the run, the end tangent backwards from the last point, so positive lengths
  // put the control points between the ends.
  Point m_start_tangent, m_end_tangent;

  Point First() const { return m_points[m_first]; }
  Point Last() const { return m_points[m_last]; }
  BezierSegment Segment(double start_length, double end_length) const {
    return {First(), First() + m_start_tangent * start_length, Last() + m_end_tangent * end_length, Last()};
  }
};

struct Deviation {
  double m_squared_distance;
  std::size_t m_worst;
};

// For each point its share of the way along the run. Empty when the run has no length.
std::vector<double> ChordLengthParameters(const Run& run) {
  std::vector<double> parameters{0};
  // Distances of 3 and 1 between three points add up to 0, 3, 4 and become 0, 0.75, 1.
  for (std::size_t i = run.m_first + 1; i <= run.m_last; ++i) {
    parameters.push_back(parameters.back() + Length(run.m_points[i] - run.m_points[i - 1]));
  }
  const double length = parameters.back();
  if (length == 0 || !std::isfinite(length)) return {};
  for (double& parameter : parameters) parameter /= length;
  return parameters;
}

// Least squares for the distances of the control points from the ends.
BezierSegment GenerateSegment(const Run& run, const std::vector<double>& parameters) {
  // The sums form two linear equations, with c01 used twice because their matrix is symmetric. The
  // unknowns are the two lengths along the tangents.
  double c00 = 0, c01 = 0, c11 = 0, x0 = 0, x1 = 0;
  for (std::size_t i = 0; i < parameters.size(); ++i) {
    const double u = parameters[i], w = 1 - u;
    const double b0 = w * w * w, b1 = 3 * u * w * w, b2 = 3 * u * u * w, b3 = u * u * u;
    const Point a0 = run.m_start_tangent * b1;
    const Point a1 = run.m_end_tangent * b2;
    // What the tangents have to explain: the point minus the part that the fixed ends contribute.
    // Each control point starts out from its end, hence b0 + b1 and b2 + b3.
    const Point rest = run.m_points[run.m_first + i] - run.First() * (b0 + b1) - run.Last() * (b2 + b3);
    c00 += Dot(a0, a0);
    c01 += Dot(a0, a1);
    c11 += Dot(a1, a1);
    x0 += Dot(a0, rest);
    x1 += Dot(a1, rest);
  }
  // Cramer's rule. With a tiny determinant the lengths become 0, which leads to the thirds below
  // when the ends are apart.
  const double det = c00 * c11 - c01 * c01;
  const double start_length = det < 1e-5 ? 0 : (x0 * c11 - x1 * c01) / det;
  const double end_length = det < 1e-5 ? 0 : (c00 * x1 - c01 * x0) / det;
  const double distance = Length(run.Last() - run.First());
  // Control points on the ends or behind them would make a kink.
  if (start_length < 1e-6 * distance || end_length < 1e-6 * distance) {
    return run.Segment(distance / 3, distance / 3);
  }
  return run.Segment(start_length, end_length);
}

Deviation FindDeviation(const Run& run, const std::vector<double>& parameters, const BezierSegment& segment) {
  Deviation deviation{0, (run.m_first + run.m_last) / 2};
  for (std::size_t i = run.m_first + 1; i < run.m_last; ++i) {
    const Point offset = PointAt(segment, parameters[i - run.m_first]) - run.m_points[i];
    const double squared_distance = Dot(offset, offset);
    // With >= even a deviation of 0 selects an inner point. A split there has a neighbour on both
    // sides and makes both halves shorter.
    if (squared_distance >= deviation.m_squared_distance) deviation = {squared_distance, i};
  }
  return deviation;
}

// One Newton step towards the point of the curve that is closest to each point of the run.
void Reparameterize(const Run& run, const BezierSegment& segment, std::vector<double>& parameters) {
  const auto first_derivative = Derivative(segment);
  const auto second_derivative = Derivative(first_derivative);
  for (std::size_t i = 0; i < parameters.size(); ++i) {
    double& u = parameters[i];
    const Point offset = PointAt(segment, u) - run.m_points[run.m_first + i];
    const Point slope = PointAt(first_derivative, u);
    const double denominator = Dot(slope, slope) + Dot(offset, PointAt(second_derivative, u));
    // Newton's step for the zero of offset * slope, where the offset is perpendicular to the
    // curve. The denominator is the derivative of that product; at 0 the parameter stays as it is.
    if (denominator != 0) u -= Dot(offset, slope) / denominator;
  }
}

// Schneider's algorithm for digitised curves, from Graphics Gems.
void FitBezierSegment(const Run& run, double error, int depth, std::vector<BezierSegment>& segments) {
  std::vector<double> parameters = ChordLengthParameters(run);
  if (parameters.empty()) {
    segments.push_back({run.First(), run.First(), run.Last(), run.Last()});
    return;
  }
  if (parameters.size() == 2) {
    const double third = Length(run.Last() - run.First()) / 3;
    segments.push_back(run.Segment(third, third));
    return;
  }

  BezierSegment segment = GenerateSegment(run, parameters);
  Deviation deviation = FindDeviation(run, parameters, segment);
  if (deviation.m_squared_distance < error * error) {
    for (int attempt = 0; attempt < 4 && deviation.m_squared_distance >= error; ++attempt) {
      Reparameterize(run, segment, parameters);
      segment = GenerateSegment(run, parameters);
      deviation = FindDeviation(run, parameters, segment);
    }
  }
  // An error of 0 is never met, not even by an exact fit; the run is then split down to pairs of
  // points.
  if (deviation.m_squared_distance < error) {
    segments.push_back(segment);
    return;
  }

  // The worst point may be next to an end each time. Halving keeps jagged strokes of many points from taking
  // minutes and overflowing the stack.
  constexpr int max_uneven_splits = 64;
  const std::size_t split = depth < max_uneven_splits ? deviation.m_worst : (run.m_first + run.m_last) / 2;
  // Points backwards, as the end tangent of the left half must. The right half gets its opposite,
  // so the two curves meet without a corner.
  const Point tangent = Normalized((run.m_points[split - 1] - run.m_points[split + 1]) * 0.5);
  FitBezierSegment({run.m_points, run.m_first, split, run.m_start_tangent, tangent}, error, depth + 1,
                   segments);
  FitBezierSegment({run.m_points, split, run.m_last, tangent * -1, run.m_end_tangent}, error, depth + 1,
                   segments);
}

}  // namespace

// Fewer than two points add nothing. The left half is always fitted first, so the curves are
// appended in stroke order.
void FitBezierCurves(const std::vector<Point>& points, double error, std::vector<BezierSegment>& segments) {
  if (points.size() < 2) return;
  const std::size_t last = points.size() - 1;
  FitBezierSegment(
      {points, 0, last, Normalized(points[1] - points[0]), Normalized(points[last - 1] - points[last])},
      error, 0, segments);
}

namespace {

// For a point in the first quadrant and a >= b.
double DistanceInQuadrant(double u, double v, double a, double b, double epsilon, int max_iterations,
                          int& iterations, double& x, double& y) {
  iterations = 0;
  if (u == 0) {
    x = 0;
    y = b;
    return std::fabs(v - b);
  }
  if (v == 0) {
    // The left side is the centre of curvature at the tip of the long axis; from there outwards
    // the tip is closest. For a = 5, b = 3 it is 3.2, so u = 4 gives (5, 0) and distance 1.
    if (a - b * b / a <= u) {
      x = a;
      y = 0;
      return std::fabs(u - a);
    }
    x = a * a * u / (a * a - b * b);
    y = b * std::sqrt(std::fabs(1 - x / a * (x / a)));
    return std::hypot(x - u, y);
  }
  // The closest point is (a * xa, b * yb) for the t at which the excess is 0. At the starting t,
  // yb is 1, so the excess isn't negative and the steps approach the solution from one side.
  for (double t = b * (v - b); iterations < max_iterations; ++iterations) {
    const double p = 1 / (t + a * a);
    const double q = 1 / (t + b * b);
    const double xa = a * u * p;
    const double yb = b * v * q;
    const double excess = xa * xa + yb * yb - 1;
    const double step = excess / (2 * (xa * xa * p + yb * yb * q));
    if (excess < epsilon || step < epsilon) {
      x = a * xa;
      y = b * yb;
      return std::hypot(x - u, y - v);
    }
    t += step;
  }
  iterations = -1;
  x = y = 0;
  return 1000;
}

}  // namespace

double DistancePointEllipse(double u, double v, double a, double b, double epsilon, int max_iterations,
                            int& iterations, double& x, double& y) {
  // Nearly a circle: (3, 4) with radius 10 gives (6, 8) and distance 5. From the centre all points
  // are equally far, and (a, 0) is taken.
  if (std::fabs(a - b) < epsilon) {
    const double from_center = std::hypot(u, v);
    iterations = 0;
    x = from_center == 0 ? a : a * u / from_center;
    y = from_center == 0 ? 0 : a * v / from_center;
    return std::fabs(from_center - a);
  }
  // Coordinates within epsilon become exactly 0, which the axis cases of DistanceInQuadrant test
  // for.
  const double quadrant_u = std::fabs(u) > epsilon ? std::fabs(u) : 0;
  const double quadrant_v = std::fabs(v) > epsilon ? std::fabs(v) : 0;
  // DistanceInQuadrant needs the longer axis first. Swapping the axes means swapping the
  // coordinates too, and x with y in the output.
  const double distance =
      a < b ? DistanceInQuadrant(quadrant_v, quadrant_u, b, a, epsilon, max_iterations, iterations, y, x)
            : DistanceInQuadrant(quadrant_u, quadrant_v, a, b, epsilon, max_iterations, iterations, x, y);
  if (u < -epsilon) x = -x;
  if (v < -epsilon) y = -y;
  return distance;
}

void TransformQuad(std::array<Point, 4>& quad, const Matrix2D& matrix) {
  for (Point& corner : quad) matrix.Map(corner.x, corner.y);
}

bool PointInPolygon(const std::vector<Point>& polygon, double x, double y) {
  bool inside = false;
  for (std::size_t i = 0; i < polygon.size(); ++i) {
    const Point p = polygon[i];
    const Point q = polygon[i == 0 ? polygon.size() - 1 : i - 1];
    // Counts the edges crossed to the right of the point. An edge counts only if exactly one end
    // lies above y, which rules out horizontal edges and thus a division by zero.
    if ((p.y > y) != (q.y > y) && (q.x - p.x) * (y - p.y) / (q.y - p.y) + p.x > x) inside = !inside;
  }
  return inside;
}

}  // namespace flx::Common
