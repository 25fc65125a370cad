#include "PDF/Render/PDFAGG/Hinting/PathHinter.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "Common/Geometry/PointMath.h"
#include "PDF/Render/PDFAGG/Coverage/CellBand.h"

namespace flx::PDF {
namespace {
using Common::Point;

constexpr std::int64_t s_pixel = 512;
constexpr double s_max_fixed = 1047483640;
constexpr std::int64_t s_unbounded = std::numeric_limits<std::int64_t>::max() / 2;
// Text that was turned into outlines, and intricate art, would only be bent.
constexpr double s_max_complexity = 5.3;
// A filled rectangle keeps its size unless one side is longer.
constexpr std::int64_t s_min_resized_side = 15 * s_pixel;
// Snapping the lines of smaller polygons would collapse their thin parts.
constexpr std::int64_t s_min_snapped_polygon = 7680 * s_pixel;
// Filled rectangles that are no further apart are meant to touch.
constexpr std::int64_t s_max_gap = s_pixel / 16;

// Halves go the same way on both sides of 0, or a picture would depend on where its buffer begins.
std::int64_t RoundToPixel(std::int64_t value) { return (value + s_pixel / 2) & -s_pixel; }

// Moves a side as little as it takes to lie within the fewest pixels.
template <typename Interval>
Interval AlignToPixels(Interval side) {
  const std::int64_t room = std::max(side.size(), s_pixel);
  const std::int64_t start = RoundToPixel((side.low + side.high - room) >> 1);
  const std::int64_t low = std::clamp(side.low, start, start + room - side.size());
  return {low, low + side.size()};
}

// The axis on which a line that is upright or level, or very nearly, has one position.
std::optional<int> FindCrossAxis(Point step) {
  const double dx = std::fabs(step.x), dy = std::fabs(step.y);
  if (dx == 0 && dy == 0) return std::nullopt;
  if (dx <= 0.5 && dy >= 28.64 * dx) return 0;
  if (dy <= 0.5 && dy <= 0.035 * dx) return 1;
  return std::nullopt;
}

}  // namespace

void PathHinter::Reset() {
  for (SnapTable& edges : m_edges) edges.Clear();
  m_last_filled.reset();
  m_offsets.assign(1, {0, 0});
  m_clips.clear();
  PushUnboundedClip();
}

void PathHinter::PushUnboundedClip() {
  const Interval all{-s_unbounded, s_unbounded};
  m_clips.push_back({all, all});
}

void PathHinter::PopClip() {
  if (m_clips.size() > 1) m_clips.pop_back();
}

void PathHinter::PushOffset(int x, int y) {
  m_offsets.push_back({m_offsets.back()[0] + x * s_pixel, m_offsets.back()[1] + y * s_pixel});
}

void PathHinter::PopOffset() {
  if (m_offsets.size() > 1) m_offsets.pop_back();
}

bool PathHinter::HintFill(PathView path, const Common::Matrix2D& to_device, FillRule rule) {
  m_path.AssignFill(path, to_device);
  return Hint(rule, false);
}

bool PathHinter::HintClip(PathView path, const Common::Matrix2D& to_device, FillRule rule) {
  m_path.AssignFill(path, to_device);
  return Hint(rule, true);
}

void PathHinter::HintRect(std::array<Point, 4>& corners) {
  static constexpr std::uint8_t types[] = {e_moveto, e_lineto, e_lineto, e_lineto, e_closepath};
  const auto [a, b, c, d] = corners;
  const double points[] = {a.x, a.y, b.x, b.y, c.x, c.y, d.x, d.y};
  if (!HintClip({types, points}, {}, FillRule::e_non_zero)) return;
  for (std::size_t i = 0; i < corners.size(); ++i) corners[i] = m_path.GetPoint(i);
}

bool PathHinter::HintStroke(PathView path, const Common::Matrix2D& to_device, double& width) {
  m_path.AssignStroke(path, to_device);
  const bool starts_well = !path.types.empty() && (path.types[0] == e_moveto || path.types[0] == e_rect);
  if (!starts_well || m_path.GetComplexity() >= s_max_complexity) return false;

  // A line of odd width fills whole pixels when it runs through their centres.
  const double whole_width = std::max(std::floor(width + 0.75), 1.0);
  const bool is_odd = std::fmod(whole_width, 2) == 1;
  m_unsnapped_stroke = m_path;
  bool snapped = false;
  for (const DevicePath::Subpath& subpath : m_path.subpaths()) {
    m_path.ForEachSegment(subpath, [&](PathSegmentType type, std::size_t from, std::size_t to) {
      const Point a = m_unsnapped_stroke.GetPoint(from), b = m_unsnapped_stroke.GetPoint(to);
      const std::optional<int> axis = FindCrossAxis(b - a);
      if (!axis || type == e_cubicto || type == e_conicto) return;
      const double middle = *axis == 0 ? (a.x + b.x) / 2 : (a.y + b.y) / 2;
      const double position = is_odd ? std::floor(middle) + 0.5 : std::floor(middle + 0.5);
      m_path.Coordinate(from, *axis) = m_path.Coordinate(to, *axis) = position;
      snapped = true;
    });
  }
  if (snapped) width = whole_width;
  return snapped;
}

std::optional<Rect> PathHinter::GetRectangle() const {
  if (m_path.subpaths().size() != 1 || !m_path.IsQuadrilateral(m_path.subpaths()[0])) return std::nullopt;
  const Point a = m_path.GetPoint(0), b = m_path.GetPoint(1), c = m_path.GetPoint(2), d = m_path.GetPoint(3);
  const auto is_near = [](Point p, double x, double y) {
    return std::max(std::fabs(p.x - x), std::fabs(p.y - y)) <= 0.01;
  };
  const auto are_other_corners = [&](Point p, Point q) {
    return is_near(p, a.x, c.y) && is_near(q, c.x, a.y);
  };
  if (!are_other_corners(b, d) && !are_other_corners(d, b)) return std::nullopt;
  return Rect(std::min(a.x, c.x), std::min(a.y, c.y), std::max(a.x, c.x), std::max(a.y, c.y));
}

bool PathHinter::MeetsClip(const Rect& device_box) const {
  const auto meets = [this](int axis, double low, double high) {
    const Interval clip = m_clips.back()[axis];
    const Fixed offset = m_offsets.back()[axis];
    return clip.size() > 0 && low * s_pixel <= static_cast<double>(clip.high - offset) &&
           high * s_pixel >= static_cast<double>(clip.low - offset);
  };
  return meets(0, device_box.x1, device_box.x2) && meets(1, device_box.y1, device_box.y2);
}

// Several rules move the same edges. What becomes of some x when these are drawn one after the other:
//
//   a rectangle, 10.3 to 40.45       10 to 40      SnapSide: whole pixels
//   the next one, 40.42 to 60.62     40 to 61      CloseGap: alone it would begin at 41
//   a small one, 40.45 to 42.45      40 to 42.45   ShareEdge: 40.45 went there before
//   a triangle's corner at 40.45     40            FollowEdges: so do the points of all other shapes
//   an "L" with a stem at 40.05      as it was     KeepThinParts: with 40.45 alone at 40, the stem would
//   to 40.45                                       turn inside out
//   a clip's upright side at 20.6    21            SnapLines: the nearest pixel
bool PathHinter::Hint(FillRule rule, bool clipping) {
  if (m_path.point_count() == 0 || !ToFixed()) return false;
  if (m_path.GetComplexity() >= s_max_complexity) {
    if (clipping) NarrowClip(BoundsOf(m_exact));
    return false;
  }

  // Subpaths that cut holes into each other can't be resized one by one: a thin frame would vanish.
  const auto& subpaths = m_path.subpaths();
  const int turn = subpaths.size() == 1 ? 1 : rule == FillRule::e_non_zero ? m_path.GetCommonTurn() : 0;
  const auto [width, height] = BoundsOf(m_exact);
  const bool snaps_lines =
      turn != 0 && (clipping || std::min(width.size(), height.size()) > s_min_snapped_polygon);
  for (const DevicePath::Subpath& subpath : subpaths) {
    if (IsResized(subpath, turn)) {
      SnapRectangle(subpath.first_point, clipping, turn);
    } else if (snaps_lines) {
      SnapLines(subpath);
    }
  }
  bool moved = false;
  for (const DevicePath::Subpath& subpath : subpaths) {
    if (!IsResized(subpath, turn)) moved |= FollowEdges(subpath, clipping);
  }
  if (moved && !clipping) {
    for (int axis : {0, 1}) KeepThinParts(axis, turn);
  }

  if (clipping) {
    const FixedBox bounds = BoundsOf(m_snapped);
    NarrowClip(bounds);
    if (bounds[0].size() == 0 || bounds[1].size() == 0) return false;
  }
  FromFixed();
  return true;
}

bool PathHinter::ToFixed() {
  m_exact.resize(m_path.point_count());
  for (std::size_t i = 0; i < m_exact.size(); ++i) {
    for (int axis : {0, 1}) {
      const double value = m_path.Coordinate(i, axis) * s_pixel;
      if (!(std::fabs(value) < s_max_fixed)) return false;
      m_exact[i][axis] = static_cast<Fixed>(std::floor(value + 0.5)) + m_offsets.back()[axis];
    }
  }
  m_snapped = m_exact;
  return true;
}

void PathHinter::FromFixed() {
  for (std::size_t i = 0; i < m_snapped.size(); ++i) {
    for (int axis : {0, 1}) {
      m_path.Coordinate(i, axis) = static_cast<double>(m_snapped[i][axis] - m_offsets.back()[axis]) / s_pixel;
    }
  }
}

PathHinter::FixedBox PathHinter::BoundsOf(std::span<const FixedPoint> points) {
  FixedBox box{{{s_unbounded, -s_unbounded}, {s_unbounded, -s_unbounded}}};
  for (const FixedPoint& point : points) {
    for (int axis : {0, 1})
      box[axis] = {std::min(box[axis].low, point[axis]), std::max(box[axis].high, point[axis])};
  }
  return box;
}

void PathHinter::NarrowClip(const FixedBox& bounds) {
  for (int axis : {0, 1}) {
    Interval& clip = m_clips.back()[axis];
    clip = {std::max(clip.low, RoundToPixel(bounds[axis].low)),
            std::min(clip.high, RoundToPixel(bounds[axis].high))};
  }
}

bool PathHinter::IsResized(const DevicePath::Subpath& subpath, int turn) const {
  return turn != 0 && IsRectangle(subpath);
}

bool PathHinter::IsRectangle(const DevicePath::Subpath& subpath) const {
  if (!m_path.IsQuadrilateral(subpath)) return false;
  const FixedPoint* p = &m_exact[subpath.first_point];
  const FixedPoint level{p[2][0], p[0][1]}, upright{p[0][0], p[2][1]};
  return (p[1] == level && p[3] == upright) || (p[1] == upright && p[3] == level);
}

void PathHinter::SnapRectangle(std::size_t first, bool clipping, int turn) {
  const FixedBox exact = BoundsOf({&m_exact[first], 4});
  const Fixed longer_side = std::max(exact[0].size(), exact[1].size());
  const bool resize = longer_side > (clipping ? 0 : s_min_resized_side);
  SnappedBox box{exact, {SnapSide(0, exact[0], resize, clipping), SnapSide(1, exact[1], resize, clipping)}};
  if (!clipping) {
    if (m_last_filled) CloseGap(*m_last_filled, box);
    m_last_filled = box;
  }
  // It turns like the other subpaths, also when it had no area before.
  const auto [x, y] = box.snapped;
  const FixedPoint corners[] = {{x.low, y.low}, {x.high, y.low}, {x.high, y.high}, {x.low, y.high}};
  const FixedPoint* p = &m_exact[first];
  const int start = p[0][1] == exact[1].low ? p[0][0] != exact[0].low : 2 + (p[0][0] == exact[0].low);
  const double area = Cross(m_path.GetPoint(first + 1) - m_path.GetPoint(first),
                            m_path.GetPoint(first + 2) - m_path.GetPoint(first));
  const int step = area == 0 ? turn : area > 0 ? 1 : -1;
  for (int i = 0; i < 4; ++i) m_snapped[first + i] = corners[(start + 4 + i * step) % 4];
}

PathHinter::Interval PathHinter::SnapSide(int axis, Interval exact, bool resize, bool clipping) {
  const Interval clip = m_clips.back()[axis];
  Interval side = exact;
  if (resize) {
    // From a quarter of a pixel on, the side grows.
    const Fixed size = std::max((exact.size() + s_pixel * 3 / 4 - 1) / s_pixel, Fixed{1}) * s_pixel;
    side.low = RoundToPixel(((exact.low + exact.high) >> 1) - size / 2);
    side.high = side.low + size;
    if (clipping && side.low == clip.low - s_pixel) side.low = clip.low;
    if (clipping && side.high == clip.high - s_pixel) side.high = clip.high;
  }
  const Interval shared{side.low == clip.low ? side.low : ShareEdge(axis, exact.low, side.low),
                        side.high == clip.high ? side.high : ShareEdge(axis, exact.high, side.high)};
  return shared.size() >= std::min(side.size(), s_pixel) ? shared : AlignToPixels(side);
}

// Gradients are often made of strips that overlap a little.
void PathHinter::CloseGap(const SnappedBox& last, SnappedBox& next) {
  const auto gap = [](Interval a, Interval b) { return std::max(a.low - b.high, b.low - a.high); };
  if (std::max(gap(last.exact[0], next.exact[0]), gap(last.exact[1], next.exact[1])) > s_max_gap) return;
  for (int axis : {0, 1}) {
    Interval& side = next.snapped[axis];
    const Interval neighbour = last.snapped[axis];
    if (gap(neighbour, side) <= gap(last.exact[axis], next.exact[axis])) continue;
    side = {std::min(side.low, neighbour.high), std::max(side.high, neighbour.low)};
  }
}

void PathHinter::SnapLines(const DevicePath::Subpath& subpath) {
  m_path.ForEachSegment(subpath, [this](PathSegmentType type, std::size_t from, std::size_t to) {
    if (type == e_cubicto || type == e_conicto || m_exact[from] == m_exact[to]) return;
    for (int axis : {0, 1}) {
      const Fixed exact = m_exact[from][axis];
      if (exact != m_exact[to][axis]) continue;
      const Fixed snapped = RoundToPixel(exact);
      if (snapped != exact && !m_edges[axis].Find(exact)) m_edges[axis].Record(exact, snapped);
      m_snapped[from][axis] = m_snapped[to][axis] = snapped;
    }
  });
}

// Points go where their coordinates went before, except those of a clip that lie on the outer clip's edge.
bool PathHinter::FollowEdges(const DevicePath::Subpath& subpath, bool clipping) {
  bool moved = false;
  for (int axis : {0, 1}) {
    const Interval clip = m_clips.back()[axis];
    for (std::size_t i = subpath.first_point; i < subpath.first_point + subpath.point_count; ++i) {
      Fixed& value = m_snapped[i][axis];
      if (clipping && (value == clip.low || value == clip.high)) continue;
      const std::optional<Fixed> known = m_edges[axis].Find(m_exact[i][axis]);
      moved |= known.has_value();
      value = known.value_or(value);
    }
  }
  return moved;
}

// The lines of a table may be one path, or frames with holes. They would vanish when both of their edges went
// to the same place.
void PathHinter::KeepThinParts(int axis, int turn) {
  m_sides.clear();
  for (const DevicePath::Subpath& subpath : m_path.subpaths()) {
    if (IsResized(subpath, turn)) continue;
    m_path.ForEachSegment(subpath, [&](PathSegmentType type, std::size_t from, std::size_t to) {
      if (type != e_cubicto && type != e_conicto && m_exact[from][axis] == m_exact[to][axis])
        m_sides.push_back({m_exact[from][axis], m_snapped[from][axis]});
    });
  }
  const auto precedes = [](const Side& a, const Side& b) { return a.exact < b.exact; };
  std::sort(m_sides.begin(), m_sides.end(), precedes);

  bool changed = false;
  for (auto first = m_sides.begin(), end = first; first != m_sides.end(); first = end) {
    // Sides that are less than a pixel apart move together when one would come closer to the next.
    bool comes_closer = false;
    for (++end; end != m_sides.end() && end->exact - end[-1].exact < s_pixel; ++end)
      comes_closer |= end->snapped - end[-1].snapped < end->exact - end[-1].exact;
    if (!comes_closer) continue;
    const Fixed shift = AlignToPixels(Interval{first->exact, end[-1].exact}).low - first->exact;
    for (; first != end; ++first) first->snapped = first->exact + shift;
    changed = true;
  }
  if (!changed) return;
  for (const DevicePath::Subpath& subpath : m_path.subpaths()) {
    if (IsResized(subpath, turn)) continue;
    for (std::size_t i = subpath.first_point; i < subpath.first_point + subpath.point_count; ++i) {
      const Side wanted{m_exact[i][axis], 0};
      const auto side = std::lower_bound(m_sides.begin(), m_sides.end(), wanted, precedes);
      if (side != m_sides.end() && side->exact == wanted.exact) m_snapped[i][axis] = side->snapped;
    }
  }
}

PathHinter::Fixed PathHinter::ShareEdge(int axis, Fixed exact, Fixed snapped) {
  if (const std::optional<Fixed> known = m_edges[axis].Find(exact)) return *known;
  if (snapped != exact) m_edges[axis].Record(exact, snapped);
  return snapped;
}

}  // namespace flx::PDF
