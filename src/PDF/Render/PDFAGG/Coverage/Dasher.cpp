/*
 * Walks along each polyline while keeping a position in the dash pattern, and passes every
 * finished dash to the stroker as an open line. Reset lays the pattern out as running end
 * positions, where even indexes are dashes and odd ones gaps, and must come before the rest. Parts
 * outside the view only move the position on, by a remainder instead of dash by dash. Each
 * polyline starts at the phase again.
 */
#include "PDF/Render/PDFAGG/Coverage/Dasher.h"

#include <algorithm>
#include <cmath>

#include "Common/Geometry/PointMath.h"
#include "PDF/Render/PDFAGG/Coverage/Stroker.h"

namespace flx::PDF {
namespace {
using Common::Point;

constexpr double s_short_pattern_pairs = 64;

template <class Visitor>
void ForEachLine(std::span<const Point> points, bool closed, Visitor visit) {
  for (std::size_t i = 1; i < points.size(); ++i) visit(points[i - 1], points[i]);
  if (closed) visit(points.back(), points.front());
}

// Narrows [enter, leave] to the shares of the way from `from` to `to` that lie between the limits.
void CutToLimits(double from, double to, double low, double high, double& enter, double& leave) {
  if (std::max(from, to) < low || std::min(from, to) > high) {
    // Puts `leave` before `enter`, which CutToView takes as nothing visible.
    leave = -1;
  } else if (from != to) {
    const double at_low = (low - from) / (to - from), at_high = (high - from) / (to - from);
    enter = std::max(enter, std::min(at_low, at_high));
    leave = std::min(leave, std::max(at_low, at_high));
  }
}

}  // namespace

void Dasher::Reset(std::span<const double> lengths, double phase, double scale, double dot_length,
                   const CurveView& view) {
  m_view = view;
  m_phase = phase * scale;
  m_ends.clear();
  const std::size_t count = lengths.size();
  double start = 0;
  // An odd count runs through twice, so that dashes and gaps swap roles: 1, 2, 3 gives the ends 1,
  // 3, 6, 7, 9, 12.
  for (std::size_t i = 0; i < (count % 2 == 0 ? count : 2 * count); i += 2) {
    const double dash = lengths[i % count] * scale, gap = lengths[(i + 1) % count] * scale;
    // A dot takes its length out of the gap after it, so the period stays the same.
    m_ends.push_back(start + (dash > 0 ? dash : std::min(dot_length, gap)));
    start += dash + gap;
    m_ends.push_back(start);
  }
}

double Dasher::GetInkShare(double cap_length) const {
  double blank = 0;
  // With ends 3 and 6 and a cap length of 1, 2 of 6 stay blank, a share of 2/3 drawn.
  for (std::size_t i = 0; i < m_ends.size(); i += 2)
    blank += std::max(m_ends[i + 1] - m_ends[i] - cap_length, 0.0);
  return 1 - blank / period();
}

double Dasher::CountDashes(const Polylines& lines) const {
  double length = 0;
  lines.ForEach([&](std::span<const Point> points, bool closed) {
    ForEachLine(points, closed,
                [&](Point from, Point to) { length += CutToView(from, to) ? Length(to - from) : 0; });
  });
  // Most of a long pattern can be crowded into the bit of it that each line meets.
  const double pairs = static_cast<double>(m_ends.size()) / 2;
  return length / period() * pairs +
         std::max(pairs - s_short_pattern_pairs, 0.0) * static_cast<double>(lines.point_count());
}

void Dasher::Add(std::span<const Point> points, bool closed, Stroker& stroker) {
  m_dash.clear();
  Seek(m_phase);
  ForEachLine(points, closed, [&](Point from, Point to) { AddLine(from, to, stroker); });
  EndDash(stroker);
}

void Dasher::Seek(double position) {
  m_position = std::fmod(position, period());
  if (m_position < 0) m_position += period();
  // Adding the period to a tiny negative remainder can round up to the period itself, which would
  // put the index past the end.
  if (!(m_position < period())) m_position = 0;
  // A position right on an end belongs to the next entry.
  m_index = std::upper_bound(m_ends.begin(), m_ends.end(), m_position) - m_ends.begin();
}

bool Dasher::CutToView(Point& from, Point& to) const {
  const Point start = from, end = to, a = m_view.to_device * from, b = m_view.to_device * to;
  double enter = 0, leave = 1;
  CutToLimits(a.x, b.x, m_view.box.x1, m_view.box.x2, enter, leave);
  CutToLimits(a.y, b.y, m_view.box.y1, m_view.box.y2, enter, leave);
  if (enter > leave) return false;
  // Uncut ends keep their exact value, because AddLine compares them to see whether to skip.
  if (enter > 0) from = Lerp(start, end, enter);
  if (leave < 1) to = Lerp(start, end, leave);
  return true;
}

void Dasher::AddLine(Point from, Point to, Stroker& stroker) {
  Point visible_from = from, visible_to = to;
  if (!CutToView(visible_from, visible_to)) return Skip(Length(to - from), stroker);
  // Skipping ends the dash, so it is done only for a real cut; otherwise a dash runs on round the
  // corner.
  if (visible_from != from) Skip(Length(visible_from - from), stroker);
  AddVisibleLine(visible_from, visible_to, stroker);
  if (visible_to != to) Skip(Length(to - visible_to), stroker);
}

void Dasher::AddVisibleLine(Point from, Point to, Stroker& stroker) {
  const double length = Length(to - from);
  if (IsInDash() && m_dash.empty()) m_dash.push_back(from);
  double done = 0;
  // With ends 3 and 6, a line of length 10 gets dashes 0 to 3 and 6 to 9 and leaves the position
  // at 4. The strict comparison also keeps a line of length 0 from dividing by zero.
  while (m_ends[m_index] - m_position < length - done) {
    done += m_ends[m_index] - m_position;
    const bool ends_dash = IsInDash();
    // The end of a gap is pushed too, as the first point of the next dash.
    m_dash.push_back(Lerp(from, to, done / length));
    if (ends_dash) EndDash(stroker);
    m_index = (m_index + 1) % m_ends.size();
    // Taken from the table, so rounding errors don't add up along the line.
    m_position = m_index == 0 ? 0 : m_ends[m_index - 1];
  }
  m_position += length - done;
  if (IsInDash()) m_dash.push_back(to);
}

void Dasher::Skip(double length, Stroker& stroker) {
  EndDash(stroker);
  Seek(m_position + length);
}

void Dasher::EndDash(Stroker& stroker) {
  if (!m_dash.empty()) stroker.Add(m_dash, false);
  m_dash.clear();
}

}  // namespace flx::PDF
