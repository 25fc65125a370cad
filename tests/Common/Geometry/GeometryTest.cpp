/*
 * Checks the geometry helpers: fitting Bezier curves to strokes, the distance from a point to an
 * ellipse, the point-in-polygon test and the mapping of a quad. Curve tests go through a fitting
 * helper and a check that the segments form one chain, then measure what matters for the stroke at
 * hand. Ellipse cases are built so that the closest point is known beforehand.
 */
#include "Common/Geometry/Geometry.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <limits>

#include "Common/Geometry/Matrix2D.h"

namespace flx::Common {
namespace {

void ExpectPoint(const Point& actual, const Point& expected) {
  EXPECT_NEAR(actual.x, expected.x, 1e-9);
  EXPECT_NEAR(actual.y, expected.y, 1e-9);
}

// The error is a squared distance, so the default of 4 allows the curve to be 2 units away.
std::vector<BezierSegment> Fit(const std::vector<Point>& points, double error = 4) {
  std::vector<BezierSegment> segments;
  FitBezierCurves(points, error, segments);
  return segments;
}

// Connected, finite, and from the first to the last point.
void ExpectChain(const std::vector<BezierSegment>& segments, const std::vector<Point>& points) {
  // Ends this helper at once, as front and back of an empty vector must not be used; the calling
  // test goes on.
  ASSERT_FALSE(segments.empty());
  ExpectPoint(segments.front()[0], points.front());
  ExpectPoint(segments.back()[3], points.back());
  for (std::size_t i = 1; i < segments.size(); ++i) ExpectPoint(segments[i][0], segments[i - 1][3]);
  for (const BezierSegment& segment : segments) {
    for (const Point& point : segment) EXPECT_TRUE(std::isfinite(point.x) && std::isfinite(point.y));
  }
}

TEST(FitBezierCurves, DrawsLinesStraight) {
  const std::vector<BezierSegment> two_points = Fit({{0, 0}, {3, 0}});
  ASSERT_EQ(two_points.size(), 1U);
  // With only two points the inner control points lie at the thirds of the line, here at 1 and 2.
  for (int i = 0; i < 4; ++i) ExpectPoint(two_points[0][i], {static_cast<double>(i), 0});

  const std::vector<BezierSegment> line = Fit({{0, 0}, {1, 1}, {2, 2}, {3, 3}, {4, 4}});
  ASSERT_EQ(line.size(), 1U);
  for (const Point& point : line[0]) EXPECT_NEAR(point.x, point.y, 1e-9);
}

TEST(FitBezierCurves, StaysNearTheStroke) {
  for (double error : {0.25, 4.0}) {
    std::vector<Point> points;
    for (int i = 0; i <= 200; ++i) points.push_back({i * 2.0, 80 * std::sin(i / 15.0)});
    const std::vector<BezierSegment> segments = Fit(points, error);
    ExpectChain(segments, points);
    // Keeps the fit from meeting the error by giving nearly each of the 201 points its own curve.
    EXPECT_LT(segments.size(), 40U);
    for (const Point& point : points) {
      double nearest = std::numeric_limits<double>::max();
      for (const BezierSegment& s : segments) {
        // Samples each curve at 501 places and keeps the smallest squared distance to the point.
        for (int step = 0; step <= 500; ++step) {
          const double u = step / 500.0, w = 1 - u;
          // The cubic Bernstein weights of the four control points. They add up to 1, so starting
          // x and y at the negated point gives the offset from it.
          const double b[] = {w * w * w, 3 * u * w * w, 3 * u * u * w, u * u * u};
          double x = -point.x, y = -point.y;
          for (int i = 0; i < 4; ++i) {
            x += b[i] * s[i].x;
            y += b[i] * s[i].y;
          }
          nearest = std::min(nearest, x * x + y * y);
        }
      }
      // The tenth on top allows for the gaps between samples.
      EXPECT_LT(nearest, error * 1.1);
    }
  }
}

TEST(FitBezierCurves, SplitsCornersSmoothly) {
  const std::vector<Point> points = {{0, 0}, {50, 0}, {100, 0}, {100, 50}, {100, 100}};
  const std::vector<BezierSegment> segments = Fit(points);
  ExpectChain(segments, points);
  ASSERT_GE(segments.size(), 2U);
  for (std::size_t i = 1; i < segments.size(); ++i) {
    const Point joint = segments[i][0], before = segments[i - 1][2], after = segments[i][1];
    // The cross product of the directions into and out of the joint is 0 when they lie on one
    // line, so the curve has no kink there.
    EXPECT_NEAR((joint.x - before.x) * (after.y - joint.y), (joint.y - before.y) * (after.x - joint.x), 1e-6);
  }
}

TEST(FitBezierCurvesHostile, CopesWithAnyStroke) {
  // Even points stay at the origin while odd ones jump out to x = i, so the stroke turns back at
  // each point and can hardly be fitted without many splits.
  std::vector<Point> jagged(40000);
  for (std::size_t i = 1; i < jagged.size(); i += 2) jagged[i].x = static_cast<double>(i);
  const auto start = std::chrono::steady_clock::now();
  ExpectChain(Fit(jagged), jagged);
  // Well under a second; splitting at the worst point alone takes more than a minute.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));

  const std::vector<Point> still(5, {7, 8});
  // All points coincide, so the stroke has length 0; dividing by that would give values that
  // aren't finite.
  ExpectChain(Fit(still), still);
  // A single point makes no curve.
  EXPECT_TRUE(Fit({{1, 1}}).empty());
}

TEST(DistancePointEllipse, FindsTheClosestPoint) {
  // For the point (1, 0) inside the 2 by 1 ellipse the closest point isn't the near end (2, 0) at
  // distance 1. Its x is 4 * 1 / (4 - 1) = 4/3, its y is sqrt(1 - (2/3)^2), and the distance is
  // about 0.816.
  const double third = std::sqrt(1 - 4.0 / 9);
  const struct {
    const char* name;
    Point point;
    double a, b, distance;
    Point closest;
  } cases[] = {
      {"right", {3, 0}, 2, 1, 1, {2, 0}},
      {"left", {-3, 0}, 2, 1, 1, {-2, 0}},
      {"above", {0, 5}, 2, 1, 4, {0, 1}},
      {"below, upright", {0, -5}, 1, 2, 3, {0, -2}},
      {"circle", {3, 4}, 2, 2, 3, {1.2, 1.6}},
      {"centre of a circle", {0, 0}, 2, 2, 2, {2, 0}},
      {"on the long axis", {1, 0}, 2, 1, std::hypot(1.0 / 3, third), {4.0 / 3, third}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    // A value the function doesn't give here, so the 0 expected below must have been written by
    // it. These cases are solved without iterating.
    int iterations = -2;
    Point closest;
    EXPECT_NEAR(
        DistancePointEllipse(c.point.x, c.point.y, c.a, c.b, 1e-8, 32, iterations, closest.x, closest.y),
        c.distance, 1e-9);
    EXPECT_EQ(iterations, 0);
    ExpectPoint(closest, c.closest);
  }
}

TEST(DistancePointEllipse, IteratesBesideTheAxes) {
  // The normal at 45 degrees of the parameter, followed outwards and mirrored into each quadrant.
  const Point on_ellipse{4 * std::sqrt(0.5), 2 * std::sqrt(0.5)};
  // The direction (x / a^2, y / b^2) is at right angles to the ellipse. Three times this vector
  // outwards, the closest point is still the starting one, and the distance is three times its
  // length.
  const Point normal{on_ellipse.x / 16, on_ellipse.y / 4};
  for (double sign_x : {1, -1}) {
    for (double sign_y : {1, -1}) {
      int iterations = 0;
      double x = 0, y = 0;
      const double u = sign_x * (on_ellipse.x + 3 * normal.x), v = sign_y * (on_ellipse.y + 3 * normal.y);
      const double distance = DistancePointEllipse(u, v, 4, 2, 1e-8, 32, iterations, x, y);
      EXPECT_NEAR(distance, 3 * std::hypot(normal.x, normal.y), 1e-6);
      EXPECT_NEAR(x, sign_x * on_ellipse.x, 1e-6);
      EXPECT_NEAR(y, sign_y * on_ellipse.y, 1e-6);
      EXPECT_GT(iterations, 0);
      // One iteration is too few here; failure shows as the distance 1000 and the count -1.
      EXPECT_EQ(DistancePointEllipse(u, v, 4, 2, 1e-8, 1, iterations, x, y), 1000);
      EXPECT_EQ(iterations, -1);
    }
  }
}

TEST(PointInPolygon, FollowsTheEvenOddRule) {
  const std::vector<Point> square = {{0, 0}, {10, 0}, {10, 10}, {0, 10}};
  const std::vector<Point> star = {{0, 0}, {10, 0}, {2, 6}, {5, -4}, {8, 6}};
  EXPECT_TRUE(PointInPolygon(square, 5, 5));
  EXPECT_FALSE(PointInPolygon(square, 15, 5));
  EXPECT_TRUE(PointInPolygon(square, 0, 5)) << "left edge";
  // The left edge counts as inside and the right one doesn't, so squares side by side don't both
  // claim a point on their common edge.
  EXPECT_FALSE(PointInPolygon(square, 10, 5)) << "right edge";
  // To the right of (5, 2) the outline is crossed at x = 6.8 and about 7.33; two crossings are
  // even, so the point is outside.
  EXPECT_FALSE(PointInPolygon(star, 5, 2)) << "wound around twice";
  EXPECT_FALSE(PointInPolygon({}, 0, 0));
}

TEST(TransformQuad, MapsTheCorners) {
  std::array<Point, 4> quad = {{{0, 0}, {1, 0}, {1, 1}, {0, 1}}};
  // Scales by 2 and 3, then moves by 10 and 20: (1, 1) becomes (12, 23).
  TransformQuad(quad, {2, 0, 0, 3, 10, 20});
  EXPECT_EQ(quad[0].x, 10);
  EXPECT_EQ(quad[2].x, 12);
  EXPECT_EQ(quad[2].y, 23);
}

}  // namespace
}  // namespace flx::Common
