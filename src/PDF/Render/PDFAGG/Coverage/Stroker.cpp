/*
 * Turns polylines into stroke outlines, and sends their vertices in device space to a rasterizer
 * or a list of contours. Reset comes first: it picks the target and derives radius, tolerances and
 * arc step from the pen. SetFigure may follow, then Add for each line. Add collects segments in
 * m_segments, and the joins and caps walk along these one side at a time. Their vertices leave
 * through AddVertex, which starts a contour when m_begins_contour is set.
 */
#include "PDF/Render/PDFAGG/Coverage/Stroker.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "Common/Geometry/PointMath.h"
#include "Common/Numbers.h"
#include "PDF/Render/PDFAGG/Coverage/Rasterizer.h"

namespace flx::PDF {
namespace {
using Common::Point;

constexpr double s_arc_tolerance = 0.05;  // pixels between an arc and its pieces
constexpr double s_min_length = 1e-6;     // pixels
constexpr double s_max_arc_steps = 512;   // in half a circle
constexpr double s_max_arc_points = 1 << 22;

}  // namespace

void Stroker::Reset(const Pen& pen, const Common::Matrix2D& to_device, std::size_t corner_count,
                    Rasterizer& target) {
  mp_target = &target;
  mp_contours = nullptr;
  Prepare(pen, to_device, corner_count);
}

void Stroker::Reset(const Pen& pen, const Common::Matrix2D& to_device, std::size_t corner_count,
                    std::vector<std::vector<Point>>& target) {
  mp_target = nullptr;
  mp_contours = &target;
  Prepare(pen, to_device, corner_count);
}

// Must follow Reset, which forgets the figure. Add compares the points exactly.
void Stroker::SetFigure(Point start, LineCap start_cap, Point end, LineCap end_cap) {
  m_has_figure = true;
  m_figure_start = start;
  m_figure_start_cap = start_cap;
  m_figure_end = end;
  m_figure_end_cap = end_cap;
}

void Stroker::Prepare(const Pen& pen, const Common::Matrix2D& to_device, std::size_t corner_count) {
  m_pen = pen;
  m_to_device = to_device;
  m_has_figure = false;
  m_radius = std::fabs(pen.width) / 2;
  const double scale = pen.is_device_width ? 1 : LargestStretch(to_device);
  m_min_length = s_min_length / scale;

  // A piece that spans the angle a lies r (1 - cos(a / 2)), or about r a^2 / 8, inside its arc.
  const double min_angle =
      std::numbers::pi / std::min(s_max_arc_steps, s_max_arc_points / (corner_count + 1));
  // A radius of 10 pixels gives sqrt(8 * 0.05 / 10) = 0.2 radians, or 16 pieces to half a circle.
  // A radius of 0 gives infinity, which the cap of 1 radian takes in. Beyond 8191 corners,
  // s_max_arc_points rather than s_max_arc_steps sets the least angle.
  const double angle =
      std::min(Common::Clip(std::sqrt(8 * s_arc_tolerance / (m_radius * scale)), min_angle, HUGE_VAL), 1.0);
  m_flat_cosine = 1 - angle * angle / 2;
  if (pen.cap == LineCap::e_round || pen.join == LineJoin::e_round || mp_contours)
    m_arc_step = {std::cos(angle), std::sin(angle)};
}

void Stroker::Add(std::span<const Point> points, bool closed) {
  CollectSegments(points, closed);
  m_begins_contour = true;
  m_start_cap = m_has_figure && points.front() == m_figure_start ? m_figure_start_cap : m_pen.cap;
  m_end_cap = m_has_figure && points.back() == m_figure_end ? m_figure_end_cap : m_pen.cap;
  // No segment was long enough to have a direction. Only a round cap leaves a mark then, a dot.
  if (m_segments.empty()) {
    if (m_pen.cap == LineCap::e_round) AddDisc(m_pen.is_device_width ? m_to_device * points[0] : points[0]);
  } else if (closed) {
    AddClosedOutline();
  } else {
    AddOpenOutline();
  }
}

void Stroker::CollectSegments(std::span<const Point> points, bool closed) {
  m_segments.clear();
  const auto to_pen_space = [this](Point point) {
    return m_pen.is_device_width ? m_to_device * point : point;
  };
  Point from = to_pen_space(points[0]);
  const auto line_to = [&](Point point) {
    const Point to = to_pen_space(point);
    const double length = Length(to - from);
    // from stays put when a point is skipped, so tiny steps add up until they make a segment.
    if (length <= m_min_length) return;
    m_segments.push_back({from, to, (to - from) * (1 / length), length});
    from = to;
  };
  for (const Point& point : points.subspan(1)) line_to(point);
  if (closed) line_to(points[0]);
}

// One contour: along one side, around the end, back along the other side on reversed segments, and
// around the start. A single segment with butt caps gives four vertices.
void Stroker::AddOpenOutline() {
  const std::size_t count = m_segments.size();
  for (std::size_t i = 1; i < count; ++i) AddJoin(m_segments[i - 1], m_segments[i], false);
  AddCap(m_segments.back(), m_end_cap);
  for (std::size_t i = count - 1; i > 0; --i)
    AddJoin(m_segments[i].Reversed(), m_segments[i - 1].Reversed(), false);
  AddCap(m_segments.front().Reversed(), m_start_cap);
}

void Stroker::AddClosedOutline() {
  const std::size_t count = m_segments.size();
  // Gives the last corner its second segment, as if the line went around again.
  m_segments.push_back(m_segments.front());
  for (std::size_t i = 0; i < count; ++i) AddJoin(m_segments[i], m_segments[i + 1], true);
  // The other side is a contour of its own. It runs the opposite way, so by the non-zero rule the
  // two cancel out in the middle of the ring.
  m_begins_contour = true;
  for (std::size_t i = count; i > 0; --i)
    AddJoin(m_segments[i].Reversed(), m_segments[i - 1].Reversed(), true);
}

void Stroker::AddDisc(Point center) {
  const Point offset{m_radius, 0};
  AddArc(center, offset, -offset);
  AddArc(center, -offset, offset);
}

// One side of a corner.
void Stroker::AddJoin(const Segment& in, const Segment& out, bool closed) {
  const Point corner = in.to, before = SideOffset(in.direction), after = SideOffset(out.direction);
  // A positive sine puts this side on the outside of the turn: from (1, 0) to (0, 1) it is 1, and
  // the offsets are (0, -r) and (r, 0).
  const double sine = Cross(in.direction, out.direction), cosine = Dot(in.direction, out.direction);
  const bool is_inner = sine < 0;
  bool edges_meet;
  if (is_inner) {
    // Where the edges would meet beyond a segment's end, cutting the corner leaves a hole. All corners of a
    // closed path can cut into the same spot, so each may take only half a segment.
    const double room = std::min(in.length, out.length);
    // In a right-angled corner the inner edges meet r back along both segments. A radius of 5 so
    // takes segments of at least 5 in an open line, and 10 in a closed one.
    edges_meet =
        -sine * m_radius <= room * std::min(1.0, closed ? (1 + cosine) / 2 : 1 + cosine) && cosine > -1;
  } else {
    const bool has_miter = m_pen.join == LineJoin::e_miter || m_pen.join == LineJoin::e_cut_miter;
    const double limit = has_miter ? m_pen.miter_limit : 0;
    // The square of the miter's length over the pen's width is 2 / (1 + cosine). A limit of 10
    // allows cosines down to -0.98, a turn of about 168 degrees.
    edges_meet = cosine > m_flat_cosine || limit * limit * (1 + cosine) >= 2;
  }
  if (edges_meet) return AddVertex(corner + (before + after) * (1 / (1 + cosine)));
  if (!is_inner && m_pen.join == LineJoin::e_round) return AddArc(corner, before, after);
  if (!is_inner && m_pen.join == LineJoin::e_cut_miter) return AddCutMiter(in, out);
  AddVertex(corner + before);
  if (is_inner) AddVertex(corner);
  AddVertex(corner + after);
}

// Both edges go on until they are as far from the corner, along the line that halves it, as the limit allows.
void Stroker::AddCutMiter(const Segment& in, const Segment& out) {
  const double cosine = Dot(in.direction, out.direction);
  const double half_cosine = std::sqrt(std::max(1 + cosine, 0.0) / 2),
               half_sine = std::sqrt((1 - cosine) / 2);
  // Along the halving line an edge starts r * half_cosine from the corner, and gains half_sine per
  // unit of its length. Flat corners don't get here, so half_sine isn't 0.
  const double length = m_radius * (m_pen.miter_limit - half_cosine) / half_sine;
  AddVertex(in.to + SideOffset(in.direction) + in.direction * length);
  AddVertex(in.to + SideOffset(out.direction) - out.direction * length);
}

void Stroker::AddCap(const Segment& last, LineCap cap) {
  const Point offset = SideOffset(last.direction);
  if (cap == LineCap::e_round) return AddArc(last.to, offset, -offset);
  const Point tip = last.to + last.direction * m_radius;
  const Point end = cap == LineCap::e_square ? tip : last.to;
  AddVertex(end + offset);
  if (cap == LineCap::e_triangle) AddVertex(tip);
  AddVertex(end - offset);
}

// Turns from one offset to the other, by half a circle at most.
void Stroker::AddArc(Point center, Point from, Point to) {
  const Point goal = to * (1 / m_radius);
  Point offset = from;
  // Half a circle starts with a cross product of 0, hence the test of step. Once offset passes the
  // goal the loop ends, and the exact end is added. A quarter circle in steps of 0.2 takes 8
  // points before that.
  for (int step = 0; step < s_max_arc_steps && (step == 0 || Cross(offset, goal) > 0); ++step) {
    AddVertex(center + offset);
    offset = {offset.x * m_arc_step.x - offset.y * m_arc_step.y,
              offset.x * m_arc_step.y + offset.y * m_arc_step.x};
  }
  AddVertex(center + to);
}

void Stroker::AddVertex(Point point) {
  // For a pen of device width, CollectSegments and Add have mapped the points already.
  if (!m_pen.is_device_width) point = m_to_device * point;
  if (mp_contours) {
    if (m_begins_contour) mp_contours->emplace_back();
    mp_contours->back().push_back(point);
  } else if (m_begins_contour) {
    mp_target->MoveTo(point.x, point.y);
  } else {
    mp_target->LineTo(point.x, point.y);
  }
  m_begins_contour = false;
}

}  // namespace flx::PDF
