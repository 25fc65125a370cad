#pragma once
#include <array>

#include "Common/Geometry/Geometry.h"
#include "PDF/Base/ColorPt.h"
#include "PDF/Base/Rect.h"

namespace flx::PDF::Shd {

Common::Point EvalBezier(const Common::BezierSegment& curve, double t);

// A bicubic surface over u and v from 0 to 1, with a colour at each corner. A Coons patch is the one whose
// inner points follow from its boundary.
struct ShadingPatch {
  enum Axis { e_u, e_v };
  static constexpr int boundary_point_count = 12, point_count = 16;

  // By its place in the stream: once around the boundary, starting along v, and then the inner ones.
  Common::Point& PointAt(int index);
  void SetCoonsInterior();

  // The curve along an axis, where the other parameter has this value.
  Common::BezierSegment GetCurve(Axis axis, double other) const;
  Common::Point Eval(double u, double v) const { return EvalBezier(GetCurve(e_u, v), u); }
  // Of the control points, and so of the surface. Empty when it isn't finite.
  Rect GetBBox(const Common::Matrix2D& to_device) const;
  // A quick test that nearly all patches pass, and none that lies on itself.
  bool TurnsOneWay() const;
  // Whether samples show that it does.
  bool hasFold() const;

  // By the index of u, then of v.
  std::array<Common::BezierSegment, 4> points;
  // At (u, v) = (0, 0), (0, 1), (1, 1) and (1, 0).
  std::array<ColorPt, 4> colors;
  std::array<double, 4> t{};
};

}  // namespace flx::PDF::Shd
