#pragma once
#include <cstddef>
#include <span>
#include <vector>

#include "Common/Geometry/Geometry.h"
#include "Common/Geometry/Matrix2D.h"

namespace flx::PDF {
class Rasterizer;

// The numbers are those of the graphics state, which has no triangles and no cut miters.
enum class LineCap { e_butt, e_round, e_square, e_triangle = 1 << 16 };
enum class LineJoin {
  e_miter,
  e_round,
  e_bevel,
  e_cut_miter = 1 << 16,  // one beyond the limit ends there, where PDF would bevel it
};

struct Pen {
  double width = 1;
  bool is_device_width = false;  // the pen is round in device space, and as wide in pixels
  LineCap cap = LineCap::e_butt;
  LineJoin join = LineJoin::e_miter;
  double miter_limit = 10;
};

// Outlines polylines with a pen. The outlines overlap themselves: fill them by the non-zero rule.
class Stroker {
public:
  // The more corners and ends there are to come, the fewer points a round one may take.
  void Reset(const Pen& pen, const Common::Matrix2D& to_device, std::size_t corner_count, Rasterizer& target);
  // Collects the closed contours instead.
  void Reset(const Pen& pen, const Common::Matrix2D& to_device, std::size_t corner_count,
             std::vector<std::vector<Common::Point>>& target);
  // The ends of an open line may have caps of their own, which differ from those of its dashes. The points
  // are those that Add gets.
  void SetFigure(Common::Point start, LineCap start_cap, Common::Point end, LineCap end_cap);
  void ForgetFigure() { m_has_figure = false; }
  void Add(std::span<const Common::Point> points, bool closed);

private:
  // In the space where the pen is round.
  struct Segment {
    Segment Reversed() const { return {to, from, {-direction.x, -direction.y}, length}; }

    Common::Point from, to, direction;
    double length;
  };

  void Prepare(const Pen& pen, const Common::Matrix2D& to_device, std::size_t corner_count);
  void CollectSegments(std::span<const Common::Point> points, bool closed);
  void AddOpenOutline();
  void AddClosedOutline();
  void AddDisc(Common::Point center);
  void AddJoin(const Segment& in, const Segment& out, bool closed);
  void AddCutMiter(const Segment& in, const Segment& out);
  void AddCap(const Segment& last, LineCap cap);
  void AddArc(Common::Point center, Common::Point from, Common::Point to);
  Common::Point SideOffset(Common::Point direction) const {
    return {direction.y * m_radius, -direction.x * m_radius};
  }
  void AddVertex(Common::Point point);

  Pen m_pen;
  Common::Matrix2D m_to_device;
  Rasterizer* mp_target = nullptr;
  std::vector<std::vector<Common::Point>>* mp_contours = nullptr;
  bool m_has_figure = false;
  Common::Point m_figure_start, m_figure_end;
  LineCap m_figure_start_cap = LineCap::e_butt, m_figure_end_cap = LineCap::e_butt;
  // Of the line that is being added.
  LineCap m_start_cap = LineCap::e_butt, m_end_cap = LineCap::e_butt;
  double m_radius = 0;
  double m_min_length = 0;   // a shorter segment has no direction to speak of
  double m_flat_cosine = 1;  // a corner that turns less looks the same with any join
  Common::Point m_arc_step;  // the cosine and sine of its angle
  bool m_begins_contour = true;
  std::vector<Segment> m_segments;
};

}  // namespace flx::PDF
