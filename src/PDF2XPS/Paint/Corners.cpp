/*
 * Copies a path with its sharp corners cut off, so that two blunter ones and a short line take
 * their place. CornerBlunter gathers the segments of one subpath, then moves the points at its
 * joints and writes it out. It has to wait for the end because the last segment of a closed
 * subpath meets the first. Take comes last, as it ends a subpath that is still open.
 */
#include "PDF2XPS/Paint/Corners.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "Common/Geometry/PointMath.h"
#include "PDF/Content/PathWalker.h"

namespace flx::pdf2xps {
namespace {

using Common::Point;

// Keeps its own start, so that Blunt can part it from the segment before; End fills the gap with a
// line.
struct Segment {
  Point GetEnd() const { return points[count - 1]; }
  // Curves begin and end along the lines to their control points. Nothing when they have no length.
  Point GetFirstLine() const {
    Point line;
    for (int i = 0; i < count && line == Point(); ++i) line = points[i] - from;
    return line;
  }
  Point GetLastLine() const {
    Point line;
    for (int i = count - 2; i >= 0 && line == Point(); --i) line = GetEnd() - points[i];
    return line == Point() ? GetEnd() - from : line;
  }

  PDF::PathSegmentType type;
  int count;
  Point from, points[3];
};

class CornerBlunter {
public:
  // A miter is 1 / sin(a / 2) pen widths long at an angle a, and the cosine of the turn is
  // -cos(a). A limit of 2 gives -0.5: angles under 60 degrees are too sharp.
  CornerBlunter(double miter_limit, double width)
      : m_flattest(2 / (miter_limit * miter_limit) - 1), m_radius(width / 2) {}

  void Add(PDF::PathSegmentType type, const double* numbers) {
    if (type == PDF::e_closepath) return End(true);
    const Point point{numbers[0], numbers[1]};
    if (type == PDF::e_rect) {
      const Point opposite = point + Point{numbers[2], numbers[3]};
      Begin(point);
      for (const Point& corner : {Point{opposite.x, point.y}, opposite, Point{point.x, opposite.y}})
        AddLine(corner);
      return End(true);
    }
    if (type == PDF::e_moveto) return Begin(point);
    if (type == PDF::e_lineto) return AddLine(point);
    Segment segment{type, static_cast<int>(PDF::GetCoordinateCount(type) / 2), m_current, {}};
    for (int i = 0; i < segment.count; ++i) segment.points[i] = {numbers[2 * i], numbers[2 * i + 1]};
    m_segments.push_back(segment);
    m_current = segment.GetEnd();
  }

  PDF::GlyphOutline Take() {
    End(false);
    return std::move(m_result);
  }

private:
  void Begin(Point point) {
    End(false);
    m_start = m_current = point;
  }

  void AddLine(Point to) {
    // Set even for a line without length, so that End can tell a dot from a lone move.
    m_is_drawn = true;
    // A line without length would part the two that meet there.
    if (to == m_current) return;
    m_segments.push_back({PDF::e_lineto, 1, m_current, {to}});
    m_current = to;
  }

  void End(bool is_closed) {
    if (is_closed) AddLine(m_start);
    if (m_segments.empty()) {
      // A dot.
      if (std::exchange(m_is_drawn, false)) {
        Write(PDF::e_moveto, m_start);
        Write(PDF::e_lineto, m_start);
      }
      return;
    }
    // Three segments have two joints when open and three when closed, the last of them back at the
    // first segment.
    for (std::size_t i = 0; i + !is_closed < m_segments.size(); ++i)
      Blunt(m_segments[i], m_segments[(i + 1) % m_segments.size()]);
    Point last = m_segments[0].from;
    Write(PDF::e_moveto, last);
    for (const Segment& segment : m_segments) {
      if (!(segment.from == last)) Write(PDF::e_lineto, segment.from);
      m_result.operators.push_back(segment.type);
      for (int i = 0; i < segment.count; ++i) WritePoint(segment.points[i]);
      last = segment.GetEnd();
    }
    // Closing also draws the line across a corner that was cut where the subpath began.
    if (is_closed) m_result.operators.push_back(PDF::e_closepath);
    m_segments.clear();
    m_is_drawn = false;
    m_current = m_start;
  }

  // Cuts the corner off so far in that the pen still reaches as far out as a bevel.
  void Blunt(Segment& in, Segment& out) const {
    const Point in_line = in.GetLastLine(), out_line = out.GetFirstLine();
    const double in_length = Length(in_line), out_length = Length(out_line);
    if (!(in_length > 0) || !(out_length > 0)) return;
    const Point in_way = in_line * (1 / in_length), out_way = out_line * (1 / out_length);
    const double cosine = Dot(in_way, out_way);
    if (!(cosine < m_flattest)) return;
    // For a turn t, the cut takes cut * sin(t / 2) off the tip, which leaves the pen a reach of
    // radius * cos(t / 2), that of a bevel. A pen 10 wide that turns right back is cut by 5.
    // Rounding can bring the cosine just under -1, hence the max.
    const double cut =
        m_radius * (1 - std::sqrt(std::max(0.0, 1 + cosine) / 2)) / std::sqrt((1 - cosine) / 2);
    Point &from = in.points[in.count - 1], &to = out.from;
    // Takes at most half of what is left, so a line cut at both ends keeps some length: 8 can lose
    // 4, then 2. Curves keep their ends.
    if (in.type == PDF::e_lineto) from = from - in_way * std::min(cut, in_length / 2);
    if (out.type == PDF::e_lineto) to = to + out_way * std::min(cut, out_length / 2);
    // The line between needs a direction.
    if (const double shortest = m_radius / 25; Length(to - from) < shortest) {
      // Where the path turns right back, both cuts can end in one point. The second then moves
      // sideways across the tip, by 0.2 for a pen 10 wide.
      const Point outwards = in_way - out_way;
      to = from + Point{outwards.y, -outwards.x} * (shortest / Length(outwards));
    }
  }

  void Write(PDF::PathSegmentType type, Point point) {
    m_result.operators.push_back(type);
    WritePoint(point);
  }
  void WritePoint(Point point) { m_result.points.insert(m_result.points.end(), {point.x, point.y}); }

  const double m_flattest, m_radius;
  // Of the subpath that is being read.
  std::vector<Segment> m_segments;
  Point m_start, m_current;
  bool m_is_drawn = false;
  PDF::GlyphOutline m_result;
};

}  // namespace

PDF::GlyphOutline BluntSharpCorners(PDF::PathView path, double miter_limit, double width) {
  if (!PDF::HasSharpCorner(path, miter_limit)) return {};
  CornerBlunter blunter(miter_limit, width);
  PDF::WalkPath(path, [&](PDF::PathSegmentType type, const double* numbers) { blunter.Add(type, numbers); });
  return blunter.Take();
}

}  // namespace flx::pdf2xps
