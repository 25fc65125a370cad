/*
 * Turns XPS path geometry into PDF outlines, and strokes into areas where a PDF pen can't draw
 * them. Shape::Assign walks the geometry and passes each step to a ShapeWriter, which maps the
 * points and keeps fill and stroke as one outline until they first differ. NeedsOutlineStroke
 * tells whether the pen is beyond PDF. MakeStrokeOutline then flattens the lines, cuts them into
 * the dashes of GetDashes and collects the contours around them.
 */
#include "XPS2PDF/PathConversion.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "Common/Geometry/PointMath.h"
#include "PDF/Content/Build/BezierArc.h"
#include "PDF/Content/PathWalker.h"
#include "PDF/Render/PDFAGG/Coverage/Dasher.h"
#include "PDF/Render/PDFAGG/Coverage/Polylines.h"
#include "PDF/Render/PDFAGG/Coverage/Stroker.h"
#include "XPS/Elements/Path.h"
#include "XPS/Elements/PathGeometry.h"

namespace flx::XPSImport {
namespace {

using Common::Point;
using xps::GeometryWalker;

constexpr double s_max_dashes = 100000;
// Longer tips than this aren't looked for beyond the page.
constexpr double s_max_miter = 64;
// In points. Viewers draw strokes a pixel wide at least, but would show the outline of a thin one only
// faintly.
constexpr double s_thin_line = 0.5;

Point ToPoint(const xps::Point& point) { return {point.x, point.y}; }

// Whether content holds the number as it is.
bool IsPlain(double number) {
  // 12.345 passes, 0.12345 doesn't, nor does anything from 1000 up. NaN fails the first
  // comparison.
  const double thousandths = number * 1000;
  return std::fabs(thousandths) < 1e6 && std::fabs(thousandths - std::round(thousandths)) < 1e-6;
}

// Writes each segment into the outline of the fill, and into that of the stroke as soon as there is one of
// its own.
class ShapeWriter {
public:
  // Keeps references only, so the shape and the matrix have to outlive the writer.
  ShapeWriter(Shape& shape, const Common::Matrix2D& matrix) : m_shape(shape), m_matrix(matrix) {}

  void Begin(const GeometryWalker& walker) {
    m_start = m_current = ToPoint(walker.GetPoint(0));
    m_fills = walker.IsFilled();
    m_is_whole = true;
    Add(PDF::e_moveto, true, m_start);
  }
  void Line(Point to, bool is_stroked) {
    Add(PDF::e_lineto, is_stroked, to);
    m_current = to;
  }
  void Curve(Point first, Point second, Point to, bool is_stroked) {
    // m_current stays in the geometry's own space, while the outlines get mapped points. Arcs and
    // quadratic curves go on from m_current, and would be mapped twice if it were mapped here.
    const Point a = m_matrix * first, b = m_matrix * second, c = m_matrix * to;
    AddNumbers(PDF::e_cubicto, is_stroked, {a.x, a.y, b.x, b.y, c.x, c.y}, c);
    m_current = to;
  }
  void Arc(const GeometryWalker& walker) {
    const GeometryWalker::Arc& arc = walker.GetArc();
    const Point to = ToPoint(walker.GetPoint(0));
    const PDF::BezierArc curves =
        PDF::MakeBezierArcBetween(m_current, to, {arc.radius_x, arc.radius_y},
                                  arc.angle * std::numbers::pi / 180, arc.is_large, arc.is_clockwise);
    // No curves came back for this arc, so a straight line keeps the figure connected.
    if (curves.empty()) return Line(to, walker.IsStroked());
    // The first point is the current one, then each curve has three. With 7 points, i is 1 and 4.
    for (std::size_t i = 1; i + 2 < curves.size(); i += 3)
      Curve(curves[i], curves[i + 1], curves[i + 2], walker.IsStroked());
  }
  // A stroke with gaps consists of several subpaths, and closing would only lead back to the last
  // move. It gets a line to the figure's real start instead.
  void Close() {
    if (m_fills) m_shape.fill.Close();
    if (m_shape.stroke_differs && m_is_whole) {
      m_shape.stroke.Close();
    } else if (m_shape.stroke_differs) {
      const Point start = m_matrix * m_start;
      m_shape.stroke.Add(PDF::e_lineto, {start.x, start.y});
    }
    m_current = m_start;
  }
  Point GetCurrent() const { return m_current; }

private:
  void Add(PDF::PathSegmentType type, bool is_stroked, Point point) {
    point = m_matrix * point;
    AddNumbers(type, is_stroked, {point.x, point.y}, point);
  }
  void AddNumbers(PDF::PathSegmentType type, bool is_stroked, std::initializer_list<double> numbers,
                  Point end) {
    // The first segment that is only filled or only stroked parts the two outlines. What came
    // before was common to both, so the stroke starts as a copy of the fill. This has to happen
    // before the segment is added to the fill.
    if (!m_shape.stroke_differs && !(m_fills && is_stroked)) {
      m_shape.stroke = m_shape.fill;
      m_shape.stroke_differs = true;
    }
    if (m_fills) m_shape.fill.Add(type, numbers);
    if (!m_shape.stroke_differs) return;
    if (is_stroked) {
      m_shape.stroke.Add(type, numbers);
    } else {
      // The move passes over the segment, so that the next stroked one begins at its end.
      m_shape.stroke.Add(PDF::e_moveto, {end.x, end.y});
      m_is_whole = false;
    }
  }

  Shape& m_shape;
  const Common::Matrix2D& m_matrix;
  Point m_start, m_current;
  bool m_fills = true;
  bool m_is_whole = true;
};

// The value of the XPS cap is the index, so the table has to keep the order of that enum.
PDF::LineCap ToPenCap(xps::LineCap cap) {
  constexpr PDF::LineCap caps[] = {PDF::LineCap::e_butt, PDF::LineCap::e_round, PDF::LineCap::e_square,
                                   PDF::LineCap::e_triangle};
  return caps[cap];
}

PDF::LineJoin ToPenJoin(xps::LineJoin join) {
  constexpr PDF::LineJoin joins[] = {PDF::LineJoin::e_cut_miter, PDF::LineJoin::e_bevel,
                                     PDF::LineJoin::e_round};
  return joins[join];
}

}  // namespace

void Outline::Close() {
  constexpr std::uint8_t corners[] = {PDF::e_moveto, PDF::e_lineto, PDF::e_lineto, PDF::e_lineto};
  // The move must be the fourth type from the end, so a figure with more corners doesn't match.
  const bool has_four_corners = types.size() >= 4 && std::equal(types.end() - 4, types.end(), corners);
  if (!has_four_corners) return types.push_back(PDF::e_closepath);
  const double* const p = &*(points.end() - 8);
  const double x = p[0], y = p[1], right = p[2], bottom = p[5];
  // Corners (10, 20), (50, 20), (50, 40), (10, 40) become the rectangle 10, 20, 40, 20. The first
  // side has to be horizontal. Corners that would be rounded are left as lines, because a rounded
  // width could move the far edge.
  const bool is_rectangle = p[3] == y && p[4] == right && p[6] == x && p[7] == bottom && IsPlain(x) &&
                            IsPlain(y) && IsPlain(right) && IsPlain(bottom);
  if (!is_rectangle) return types.push_back(PDF::e_closepath);
  types.erase(types.end() - 4, types.end());
  points.erase(points.end() - 8, points.end());
  Add(PDF::e_rect, {x, y, right - x, bottom - y});
}

void Shape::Assign(const xps::PathGeometry& geometry) {
  fill.Clear();
  stroke.Clear();
  stroke_differs = false;
  is_non_zero = geometry.IsNonZero();
  ShapeWriter writer(*this, geometry.GetTransform());
  for (GeometryWalker walker(geometry); walker.Next();) {
    switch (walker.GetStep()) {
      case GeometryWalker::e_figure:
        writer.Begin(walker);
        break;
      case GeometryWalker::e_line:
        writer.Line(ToPoint(walker.GetPoint(0)), walker.IsStroked());
        break;
      case GeometryWalker::e_curve:
        writer.Curve(ToPoint(walker.GetPoint(0)), ToPoint(walker.GetPoint(1)), ToPoint(walker.GetPoint(2)),
                     walker.IsStroked());
        break;
      case GeometryWalker::e_quadratic: {
        const Point control = ToPoint(walker.GetPoint(0)), end = ToPoint(walker.GetPoint(1));
        // A quadratic curve is the cubic one whose controls lie two thirds of the way from each
        // end to its control. From 0 over 3 to 6 they are 2 and 4.
        writer.Curve(Lerp(writer.GetCurrent(), control, 2.0 / 3), Lerp(end, control, 2.0 / 3), end,
                     walker.IsStroked());
        break;
      }
      case GeometryWalker::e_arc:
        writer.Arc(walker);
        break;
      case GeometryWalker::e_close:
        writer.Close();
        break;
    }
  }
}

bool Shape::GetBox(PDF::Rect& box) const {
  PDF::Rect other;
  // The fill is empty when no figure is filled; the box is then that of the stroke alone.
  if (!PDF::GetPathBBox(fill.View(), box)) return PDF::GetPathBBox(stroke.View(), box);
  if (stroke_differs && PDF::GetPathBBox(stroke.View(), other)) box.Unite(other);
  return true;
}

// A PDF line has one cap style for both ends and all dashes, and no triangles. Past the miter
// limit PDF bevels a corner, where the pen here cuts the tip off, so sharp corners count too
// unless the line is thin.
bool NeedsOutlineStroke(const Shape& shape, const xps::Path& path, double scale) {
  const xps::LineCap start = path.GetStrokeStartLineCap();
  return start == xps::e_triangle_cap || start != path.GetStrokeEndLineCap() ||
         (!path.GetStrokeDashArray().empty() && path.GetStrokeDashCap() != start) ||
         (path.GetStrokeLineJoin() == xps::e_miter_join && path.GetStrokeThickness() * scale > s_thin_line &&
          PDF::HasSharpCorner(shape.GetStroke().View(), std::max(path.GetStrokeMiterLimit(), 1.0)));
}

std::vector<double> GetDashes(const xps::Path& path, double scale, double& phase) {
  constexpr double shortest_dash = 1e-6, shortest_period = 0.001;
  const double thickness = path.GetStrokeThickness();
  std::vector<double> dashes = path.GetStrokeDashArray();
  // Each length is a dash in one round and a gap in the next. Viewers differ when it is left to them.
  const std::size_t odd_count = dashes.size() % 2 * dashes.size();
  // The count is fixed before the loop, since the vector grows in it. It is 0 for an even length;
  // 1, 2, 3 becomes 1, 2, 3, 1, 2, 3.
  for (std::size_t i = 0; i < odd_count; ++i) dashes.push_back(dashes[i]);
  double period = 0;
  for (double& dash : dashes) {
    // Lengths are given in multiples of the thickness, and negative ones count as 0.
    dash = std::max(dash, 0.0) * thickness;
    period += dash;
  }
  phase = 0;
  // Written as a negation so that NaN ends here too. Dashes too fine for the page give a solid
  // line.
  if (!(period * scale > shortest_period) || !std::isfinite(period)) return {};
  for (double& dash : dashes) dash = std::max(dash, shortest_dash);
  // fmod keeps the sign: an offset of -1 with thickness 2 and period 6 gives -2, which becomes 4.
  // A phase in PDF may not be negative.
  phase = std::fmod(path.GetStrokeDashOffset() * thickness, period);
  if (phase < 0) phase += period;
  if (!std::isfinite(phase)) phase = 0;
  return dashes;
}

bool MakeStrokeOutline(const Shape& shape, const xps::Path& path, const Common::Matrix2D& to_page,
                       const PDF::Rect& visible, double& dash_room, Outline& outline) {
  outline.Clear();
  const double scale = Common::LargestStretch(to_page);
  const double thickness = path.GetStrokeThickness();
  // Strokes of lines just outside the visible box can reach into it, so the box grows by the
  // longest tip, and by 1.5 thicknesses at least.
  const double reach = thickness * std::clamp(path.GetStrokeMiterLimit(), 1.5, s_max_miter);
  PDF::Rect box = visible;
  box.Inflate(reach);
  // In the path's space, but as fine as the page needs it.
  const Common::Matrix2D enlarge(scale, 0, 0, scale, 0, 0);
  const PDF::CurveView view{enlarge, box.Transform(enlarge), thickness / 2 * scale};
  PDF::Polylines lines;
  lines.Assign(shape.GetStroke().View(), view);

  double phase = 0;
  const std::vector<double> dashes = GetDashes(path, scale, phase);
  const PDF::LineCap dash_cap = ToPenCap(path.GetStrokeDashCap());
  PDF::Dasher dasher;
  double dash_count = 0;
  if (!dashes.empty()) {
    dasher.Reset(dashes, phase, 1, thickness / 100, view);
    dash_count = dasher.CountDashes(lines);
    // Also false for NaN. The room is left untouched then, and the outline empty.
    if (!(dash_count <= std::min(s_max_dashes, dash_room))) return false;
    dash_room -= dash_count;
  }

  PDF::Stroker stroker;
  std::vector<std::vector<Point>> contours;
  // With dashes this is the cap of their ends. The caps of the figure's own ends are set for each
  // figure below.
  const PDF::Pen pen{.width = thickness,
                     .cap = dashes.empty() ? PDF::LineCap::e_butt : dash_cap,
                     .join = ToPenJoin(path.GetStrokeLineJoin()),
                     .miter_limit = std::clamp(path.GetStrokeMiterLimit(), 1.0, s_max_miter)};
  stroker.Reset(pen, enlarge, lines.point_count() + 2 * static_cast<std::size_t>(dash_count), contours);
  lines.ForEach([&](std::span<const Point> points, bool closed) {
    // A point has no direction that its caps could follow.
    const std::vector<Point> dot{points[0], {points[0].x, points[0].y + 1e-4 / scale}};
    // All points are the same, so a tiny line downwards takes their place. It is open even if the
    // figure was closed, as only open ends have caps.
    if (std::all_of(points.begin(), points.end(), [&](Point point) { return point == points[0]; })) {
      points = dot;
      closed = false;
    }
    if (closed) {
      // A closed figure has no ends, and those of the figure before must not get caps in this one.
      stroker.ForgetFigure();
    } else {
      stroker.SetFigure(points.front(), ToPenCap(path.GetStrokeStartLineCap()), points.back(),
                        ToPenCap(path.GetStrokeEndLineCap()));
    }
    if (dashes.empty()) {
      stroker.Add(points, closed);
    } else {
      dasher.Add(points, closed, stroker);
    }
  });

  // The contours are in the enlarged space, and the division brings them back to the path's. The
  // first point is told by its address, because an equal one may come again later.
  for (const std::vector<Point>& contour : contours) {
    for (const Point& point : contour)
      outline.Add(&point == contour.data() ? PDF::e_moveto : PDF::e_lineto,
                  {point.x / scale, point.y / scale});
    outline.Add(PDF::e_closepath, {});
  }
  return true;
}

}  // namespace flx::XPSImport
