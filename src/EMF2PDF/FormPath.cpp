/*
 * Builds paths out of lines and cubic curves, to which rectangles, ellipses and arcs are reduced.
 * Types and coordinates lie in two parallel lists: a move or line has two coordinates, a curve six
 * and a close none. Points are mapped as they are added, so a later change of the matrix leaves
 * earlier ones alone.
 */
#include "EMF2PDF/FormPath.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "PDF/Content/Build/BezierArc.h"
#include "PDF/Content/PathWalker.h"

namespace flx::PDF::EMF {

using Common::Matrix2D;
using Common::Point;

namespace {

constexpr double s_quarter_turn = std::numbers::pi / 2, s_full_turn = 2 * std::numbers::pi;

}  // namespace

void FormPath::ContinueFrom(Point point) {
  const Point start = m_to_form * point;
  // A last segment that isn't a close has left at least two coordinates, so the reads from the end
  // are valid. The comparison is exact and made after mapping, so under another matrix the same
  // point can start a new subpath.
  const bool goes_on = !m_types.empty() && m_types.back() != e_closepath &&
                       Point{m_points.end()[-2], m_points.back()} == start;
  if (!goes_on) MoveTo(point);
}

void FormPath::AddPolygon(std::span<const Point> points) {
  for (const Point& point : points) Add(&point == points.data() ? e_moveto : e_lineto, {point});
  Close();
}

void FormPath::AddRect(const Rect& rect) {
  const Point corners[] = {{rect.x1, rect.y1}, {rect.x2, rect.y1}, {rect.x2, rect.y2}, {rect.x1, rect.y2}};
  AddPolygon(corners);
}

void FormPath::AddArc(Point center, Point radii, double start, double sweep, PathSegmentType first) {
  const BezierArc arc = MakeBezierArc(center, radii, start, sweep);
  if (arc.empty()) return;
  Add(first, {arc[0]});
  // After the start point come three points a curve: 7 points make two curves, read from 1 and 4.
  for (std::size_t i = 1; i + 2 < arc.size(); i += 3) CurveTo(arc[i], arc[i + 1], arc[i + 2]);
}

void FormPath::AddEllipse(const Rect& box) {
  const Point radii{(box.x2 - box.x1) / 2, (box.y2 - box.y1) / 2};
  AddArc({box.x1 + radii.x, box.y1 + radii.y}, radii, 0, s_full_turn, e_moveto);
  Close();
}

void FormPath::AddRoundRect(const Rect& box, Point corner_size) {
  // Expects x1 <= x2 and y1 <= y2. In a box 100 wide, a corner of 30 gives a radius of 15, and one
  // of 300 is cut to 50, where the arcs meet in the middle.
  const Point radii{std::min(std::fabs(corner_size.x), box.x2 - box.x1) / 2,
                    std::min(std::fabs(corner_size.y), box.y2 - box.y1) / 2};
  if (radii.x == 0 || radii.y == 0) return AddRect(box);
  const double left = box.x1 + radii.x, right = box.x2 - radii.x;
  const double top = box.y1 + radii.y, bottom = box.y2 - radii.y;
  // The arcs go around in one direction, and the line that each later one starts with draws the
  // side before it.
  AddArc({left, top}, radii, 2 * s_quarter_turn, s_quarter_turn, e_moveto);
  AddArc({right, top}, radii, -s_quarter_turn, s_quarter_turn, e_lineto);
  AddArc({right, bottom}, radii, 0, s_quarter_turn, e_lineto);
  AddArc({left, bottom}, radii, s_quarter_turn, s_quarter_turn, e_lineto);
  Close();
}

void FormPath::Append(const FormPath& path) {
  m_types.insert(m_types.end(), path.m_types.begin(), path.m_types.end());
  m_points.insert(m_points.end(), path.m_points.begin(), path.m_points.end());
}

void FormPath::Append(PathView path, const Matrix2D& to_form) {
  m_types.insert(m_types.end(), path.types.begin(), path.types.end());
  for (std::size_t i = 0; i + 1 < path.points.size(); i += 2) {
    const Point mapped = to_form * Point{path.points[i], path.points[i + 1]};
    m_points.insert(m_points.end(), {mapped.x, mapped.y});
  }
}

bool FormPath::IsSound() const {
  constexpr double largest = 1e9;
  // A comparison with NaN is false, so this form of the test rejects it too.
  return std::all_of(m_points.begin(), m_points.end(),
                     [](double value) { return std::fabs(value) < largest; });
}

}  // namespace flx::PDF::EMF
