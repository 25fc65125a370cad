#pragma once
#include <cstddef>
#include <span>
#include <vector>

#include "Common/Geometry/Geometry.h"
#include "Common/Geometry/Matrix2D.h"
#include "PDF/Base/PathData.h"
#include "PDF/Base/Rect.h"

namespace flx::PDF {

// What decides how finely curves are cut.
struct CurveView {
  Common::Matrix2D to_device;
  Rect box;               // in device space; outside it, huge curves become their chords
  double pen_radius = 0;  // in device pixels: a wide pen shows the corners between the pieces
};

// A path with straight lines in place of its curves, in the path's own space.
class Polylines {
public:
  // A path with a coordinate that isn't finite leaves nothing.
  void Assign(PathView path, const CurveView& view);

  // Calls visit(points, closed) for each subpath that is more than a move.
  template <class Visitor>
  void ForEach(Visitor&& visit) const {
    for (const Subpath& subpath : m_subpaths) {
      visit(std::span(m_points).subspan(subpath.first, subpath.count), subpath.closed);
    }
  }
  std::size_t point_count() const { return m_points.size(); }

private:
  struct Subpath {
    std::size_t first, count;
    bool closed;
  };

  void AddSegment(PathSegmentType type, const double* numbers, const CurveView& view);
  void MoveTo(Common::Point point);
  void EndSubpath(bool closed);
  void AddCurve(const Common::BezierSegment& curve, const CurveView& view, int& splits_left);
  void AddCurveInSteps(const Common::BezierSegment& curve, int steps);

  std::vector<Common::Point> m_points;
  std::vector<Subpath> m_subpaths;
  std::size_t m_first = 0;  // of the subpath that is being added
};

}  // namespace flx::PDF
