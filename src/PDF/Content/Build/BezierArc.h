#pragma once
#include <vector>

#include "Common/Geometry/Geometry.h"

namespace flx::PDF {

// An elliptical arc as up to four cubic curves: the first point, and three more for each curve.
using BezierArc = std::vector<Common::Point>;

// Angles are in radians. More than a full turn is a full turn; empty when the sweep is next to nothing.
BezierArc MakeBezierArc(Common::Point center, Common::Point radii, double start, double sweep);

// The arc of SVG 1.1, F.6. Radii that are too small grow. Empty when the arc is as good as straight.
BezierArc MakeBezierArcBetween(Common::Point from, Common::Point to, Common::Point radii, double rotation,
                               bool large_arc, bool counterclockwise);

}  // namespace flx::PDF
