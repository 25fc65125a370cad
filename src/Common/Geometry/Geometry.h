#pragma once
#include <array>
#include <vector>

// Fitting curves to strokes, and finding out what a click hits.
namespace flx::Common {

struct Point {
  double x = 0, y = 0;
};

// Start, two control points, end.
using BezierSegment = std::array<Point, 4>;

// Appends a smooth chain of curves through a freehand stroke of at least two points. `error` bounds the
// squared distance between a point and the chain.
void FitBezierCurves(const std::vector<Point>& points, double error, std::vector<BezierSegment>& segments);

// The distance of (u, v) from the ellipse (x/a)^2 + (y/b)^2 = 1, whose closest point is (x, y).
// When it can't be found, `iterations` is -1 and the distance 1000.
double DistancePointEllipse(double u, double v, double a, double b, double epsilon, int max_iterations,
                            int& iterations, double& x, double& y);

class Matrix2D;

// Maps all corners.
void TransformQuad(std::array<Point, 4>& quad, const Matrix2D& matrix);

// By the even-odd rule. The last point connects to the first.
bool PointInPolygon(const std::vector<Point>& polygon, double x, double y);

}  // namespace flx::Common
