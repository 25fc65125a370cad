/*
 * Turns relative drawing steps into PDF paths. Each segment is stored with absolute points, taken
 * from the pen before it moves on, and waits in m_subpaths, m_types and m_points. A change of
 * colour, width or another setting first writes what waits, so that it is painted with the old
 * values. Closing or flushing leads to WritePath, which builds the element, sets its state and
 * empties the three lists.
 */
#include "Layout/ToPDF/FlowPathWriter.h"

#include <algorithm>

#include "Layout/ToPDF/FlowColor.h"
#include "PDF/Content/Build/BezierArc.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/Write/ElementWriterImpl.h"

namespace flx::PDF {

void FlowPathWriter::SetDashArray(std::span<const std::int32_t> dashes) {
  // Drawings end a path by setting the same pattern again.
  FlushPath();
  m_dashes.clear();
  // Readers refuse patterns that never come to an end.
  const bool is_valid =
      std::all_of(dashes.begin(), dashes.end(), [](std::int32_t length) { return length >= 0; }) &&
      std::any_of(dashes.begin(), dashes.end(), [](std::int32_t length) { return length > 0; });
  // An empty list, nothing but zeros or a negative length leaves m_dashes empty, which means a
  // solid line.
  if (!is_valid) return;
  for (const std::int32_t length : dashes) m_dashes.push_back(Layout::ToPoints(length));
}

// Only notes the move. The subpath starts with the next segment, so moves that nothing follows
// leave no trace in the path.
void FlowPathWriter::MoveBy(Layout::Point offset) {
  m_pen.MoveBy(offset);
  if (offset != Layout::Point()) m_has_moved = true;
}

// Must come before AddSegment, which extends the last subpath. Segments go on in that subpath as
// long as the pen wasn't moved between them.
void FlowPathWriter::StartSegment() {
  if (IsPathPending() && !m_has_moved) return;
  m_has_moved = false;
  const Common::Point start = m_pen.GetPoint();
  m_subpaths.push_back({m_pen.x, m_pen.y, 0, false});
  m_types.push_back(e_moveto);
  m_points.insert(m_points.end(), {start.x, start.y});
}

void FlowPathWriter::AddSegment(std::uint8_t type, std::initializer_list<Common::Point> points,
                                Layout::Point end) {
  m_types.push_back(type);
  for (const Common::Point& point : points) m_points.insert(m_points.end(), {point.x, point.y});
  m_pen.MoveBy(end);
  Subpath& subpath = m_subpaths.back();
  // The index just behind the segment, where WritePath can insert a closepath. It grows with each
  // segment.
  subpath.end = m_types.size();
  // Whole units are compared, so no tolerance is needed.
  subpath.ends_at_start = m_pen.x == subpath.start_x && m_pen.y == subpath.start_y;
}

void FlowPathWriter::LineBy(Layout::Point offset) {
  // A line without length neither adds a point nor starts a subpath.
  if (offset == Layout::Point()) return;
  StartSegment();
  AddSegment(e_lineto, {m_pen.GetPoint(offset)}, offset);
}

void FlowPathWriter::CubicBy(Layout::Point control1, Layout::Point control2, Layout::Point end) {
  StartSegment();
  AddSegment(e_cubicto, {m_pen.GetPoint(control1), m_pen.GetPoint(control2), m_pen.GetPoint(end)}, end);
}

void FlowPathWriter::QuadraticBy(Layout::Point control, Layout::Point end) {
  StartSegment();
  AddSegment(e_conicto, {m_pen.GetPoint(control), m_pen.GetPoint(end)}, end);
}

void FlowPathWriter::ArcBy(const Layout::Arc& arc) {
  const bool is_large = arc.curve_type != Layout::CWSmall && arc.curve_type != Layout::CCWSmall;
  const bool is_counterclockwise = arc.curve_type != Layout::CCWLarge && arc.curve_type != Layout::CCWSmall;
  const Common::Point radii = {Layout::ToPoints(arc.radii.x), Layout::ToPoints(arc.radii.y)};
  const BezierArc curves = MakeBezierArcBetween(m_pen.GetPoint(), m_pen.GetPoint(arc.end), radii,
                                                -arc.rotation, is_large, is_counterclockwise);
  // Without curves the arc becomes a straight line to its end.
  if (curves.empty()) return LineBy(arc.end);
  StartSegment();
  // The first point is the start, and each curve adds three. Two curves make 7 points: the loop
  // adds 1 to 3, and the last call takes 4, 5 and the exact end in place of 6. The empty offset
  // keeps the pen at the arc's start until then.
  for (std::size_t i = 1; i + 3 < curves.size(); i += 3)
    AddSegment(e_cubicto, {curves[i], curves[i + 1], curves[i + 2]}, {});
  // The last curve ends at the pen's own place, free of rounding.
  AddSegment(e_cubicto, {curves.end()[-3], curves.end()[-2], m_pen.GetPoint(arc.end)}, arc.end);
}

void FlowPathWriter::DropPath() {
  m_subpaths.clear();
  m_types.clear();
  m_points.clear();
  m_has_moved = false;
}

void FlowPathWriter::WritePath(bool is_closed) {
  if (!IsPathPending()) return;
  if (is_closed) {
    // The last subpath is closed wherever it ends, the earlier ones only if they came back to
    // their start.
    m_subpaths.back().ends_at_start = true;
    // From the end, so that the places stay right.
    for (auto subpath = m_subpaths.rbegin(); subpath != m_subpaths.rend(); ++subpath) {
      // With ends at 3 and 5, inserting at 5 first leaves 3 valid. A closepath has no points, so
      // m_points stays as it is.
      if (subpath->ends_at_start) m_types.insert(m_types.begin() + subpath->end, e_closepath);
    }
  }
  Element* const path = m_builder.CreatePath(m_points, m_types);
  GState& state = *path->GetGState();
  path->SetPathStroke(Layout::IsVisible(m_stroke_color));
  path->SetPathFill(Layout::IsVisible(m_fill_color));
  // By the even-odd rule an outline inside another leaves a hole, whichever way it runs.
  path->SetWindingFill(false);
  if (path->IsStroked()) {
    SetColor(state, GState::e_stroke, m_stroke_color);
    // Negative widths become 0, for which PDF draws the thinnest line that the device can show.
    state.SetLineWidth(std::max(Layout::ToPoints(m_line_width), 0.0));
    // The values that PDF starts with stand for what isn't set.
    state.SetMiterLimit(m_miter_limit == 0 ? 10 : Common::Clip(m_miter_limit, 1, 1e6));
    // Whatever is neither round nor bevel, unset values included, becomes a miter join. The cap
    // falls back to butt in the same way.
    state.SetLineJoin(m_line_join == Layout::eJoinRound   ? GState::e_round_join
                      : m_line_join == Layout::eJoinBevel ? GState::e_bevel_join
                                                          : GState::e_miter_join);
    state.SetLineCap(m_line_cap == Layout::eCapRound    ? GState::e_round_cap
                     : m_line_cap == Layout::eCapSquare ? GState::e_square_cap
                                                        : GState::e_butt_cap);
    // Also set when empty, for a solid line.
    state.SetDashPattern(m_dashes, 0);
  }
  if (path->IsFilled()) SetColor(state, GState::e_fill, m_fill_color);
  DropPath();
  m_writer.WriteElement(path);
}

}  // namespace flx::PDF
