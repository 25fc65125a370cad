/*
 * Computes points, curves and bounds of a bicubic patch from its 4 by 4 control points, and tests
 * whether the patch folds over itself. PointAt gives access to the grid in stream order.
 * SetCoonsInterior derives the inner points from the boundary, so for a Coons patch it has to run
 * before anything reads the surface. GetCurve reduces the grid to a single curve, and the fold
 * test samples such curves with EvalBezier.
 */
#include "PDF/Shading/ShadingPatch.h"

#include <algorithm>
#include <cmath>

#include "Common/Geometry/PointMath.h"

namespace flx::PDF::Shd {

using Common::BezierSegment;
using Common::Point;

namespace {

// Not where they are nearly parallel, or meet near an end. The limits are for a patch 100 units in size.
bool segmentsCross(Point a0, Point a1, Point b0, Point b1) {
  constexpr double parallel_limit = 0.001, end_margin = 0.01;
  // The crossing lies at t = Cross(b1 - b0, a0 - b0) / den along a, and likewise along b.
  // Multiplying by den instead gives t * den * den, which is_inside can compare without a division
  // and whatever the sign of den.
  const double den = Cross(a1 - a0, b1 - b0);
  const auto is_inside = [&](double t) {
    return t > end_margin * den * den && t < (1 - end_margin) * den * den;
  };
  return std::fabs(den) > parallel_limit && is_inside(Cross(b1 - b0, a0 - b0) * den) &&
         is_inside(Cross(a1 - a0, a0 - b0) * den);
}

// Whether any two of eight curves along the axis do.
bool CurvesCross(const ShadingPatch& patch, ShadingPatch::Axis axis) {
  constexpr std::array fractions = {0.0, 0.15, 0.3, 0.45, 0.6, 0.75, 0.9, 1.0};
  constexpr int count = fractions.size();
  const Rect box = patch.GetBBox({});
  // For a box without width or height the scale is infinite and the cross products become NaN.
  // That fails the comparisons, so a flat patch shows no crossing.
  const Common::Matrix2D scale(100 / (box.x2 - box.x1), 0, 0, 100 / (box.y2 - box.y1), 0, 0);
  Point lines[count][count];
  for (int i = 0; i < count; ++i) {
    const BezierSegment curve = patch.GetCurve(axis, fractions[i]);
    for (int j = 0; j < count; ++j) lines[i][j] = scale * EvalBezier(curve, fractions[j]);
  }
  const auto lines_cross = [](const Point* a, const Point* b) {
    for (int i = 1; i < count; ++i) {
      for (int j = 1; j < count; ++j)
        if (segmentsCross(a[i - 1], a[i], b[j - 1], b[j])) return true;
    }
    return false;
  };
  for (int a = 0; a < count; ++a) {
    for (int b = 0; b < a; ++b)
      if (lines_cross(lines[a], lines[b])) return true;
  }
  return false;
}

}  // namespace

// The ends come out exactly, so that patches which share a corner meet there.
Point EvalBezier(const BezierSegment& curve, double t) {
  const double s = 1 - t;
  return curve[0] * (s * s * s) + curve[1] * (3 * t * s * s) + curve[2] * (3 * t * t * s) +
         curve[3] * (t * t * t);
}

// The corners are 0, 3, 6 and 9, in the order of `colors`. Index 4 is points[1][3], and the inner
// points start at 12 with points[1][1].
Point& ShadingPatch::PointAt(int index) {
  constexpr int u_indices[point_count] = {0, 0, 0, 0, 1, 2, 3, 3, 3, 3, 2, 1, 1, 1, 2, 2};
  constexpr int v_indices[point_count] = {0, 1, 2, 3, 3, 3, 3, 2, 1, 0, 0, 0, 1, 2, 2, 1};
  return points[u_indices[index]][v_indices[index]];
}

// ISO 32000-1, 8.7.4.5.8: one formula, mirrored for each corner.
void ShadingPatch::SetCoonsInterior() {
  for (const int u_flip : {0, 3}) {
    for (const int v_flip : {0, 3}) {
      // XOR with 3 turns 0, 1, 2, 3 into 3, 2, 1, 0. The formula reads boundary points and writes
      // inner ones, so the order of the corners doesn't matter.
      const auto p = [&](int i, int j) -> Point& { return points[i ^ u_flip][j ^ v_flip]; };
      const Point sum = p(0, 0) * -4 + (p(0, 1) + p(1, 0)) * 6 - (p(0, 3) + p(3, 0)) * 2 +
                        (p(3, 1) + p(1, 3)) * 3 - p(3, 3);
      p(1, 1) = sum * (1.0 / 9);
    }
  }
}

BezierSegment ShadingPatch::GetCurve(Axis axis, double other) const {
  BezierSegment curve;
  for (int i = 0; i < 4; ++i) {
    // Control point i of the result is the i-th curve across the axis, evaluated at `other`.
    const BezierSegment across =
        axis == e_u ? points[i] : BezierSegment{points[0][i], points[1][i], points[2][i], points[3][i]};
    curve[i] = EvalBezier(across, other);
  }
  return curve;
}

Rect ShadingPatch::GetBBox(const Common::Matrix2D& to_device) const {
  Rect box(HUGE_VAL, HUGE_VAL, -HUGE_VAL, -HUGE_VAL);
  for (const BezierSegment& curve : points) {
    for (const Point point : curve) {
      const auto [x, y] = to_device * point;
      // std::min and std::max would pass over a NaN and leave a box that looks valid.
      if (!std::isfinite(x + y)) return {};
      box = {std::min(box.x1, x), std::min(box.y1, y), std::max(box.x2, x), std::max(box.y2, y)};
    }
  }
  return box;
}

// The two directions of the surface are, at each point, sums of the steps between control points.
bool ShadingPatch::TurnsOneWay() const {
  // Both start at 0, so a product of zero, as from a collapsed edge, speaks for neither side. The
  // test fails once both signs turn up among the 144 products.
  double least = 0, most = 0;
  for (int a = 0; a < 12; ++a) {
    const Point along_u = points[a / 4 + 1][a % 4] - points[a / 4][a % 4];
    for (int b = 0; b < 12; ++b) {
      const double turn = Cross(along_u, points[b % 4][b / 4 + 1] - points[b % 4][b / 4]);
      least = std::min(least, turn);
      most = std::max(most, turn);
    }
  }
  return least == 0 || most == 0;
}

bool ShadingPatch::hasFold() const { return CurvesCross(*this, e_u) || CurvesCross(*this, e_v); }

}  // namespace flx::PDF::Shd
