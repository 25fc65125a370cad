/*
 * Turns a path into device coordinates, split into subpaths of a regular form, and answers
 * questions about its shape. Assign walks the path through AddSegment, which opens and ends
 * subpaths as needed; the types, coordinates and subpath ranges then stay until the next Assign.
 * The questions read those ranges, whose counts are filled in only when a subpath ends.
 */
#include "PDF/Render/PDFAGG/Hinting/DevicePath.h"

#include <algorithm>
#include <cmath>

#include "Common/Geometry/PointMath.h"
#include "PDF/Content/PathWalker.h"

namespace flx::PDF {
namespace {
using Common::Point;

class ComplexityMeter {
public:
  explicit ComplexityMeter(Point start) : m_last(start), m_low(start), m_high(start) {}

  void StepTo(Point point, double weight) {
    const Point step = point - m_last;
    m_last = point;
    m_low = {std::min(m_low.x, point.x), std::min(m_low.y, point.y)};
    m_high = {std::max(m_high.x, point.x), std::max(m_high.y, point.y)};
    const double length = std::fabs(step.x) + std::fabs(step.y);
    // Tiny steps still move the last point and the bounds, but add no length.
    if (length < 1.0 / 1024) return;
    if (step.x < 1e-6 || step.y < 1e-6) m_longest = std::max(m_longest, length);
    m_shortest = std::min(m_shortest, length);
    m_weighted_length += length * weight;
  }

  double GetScore() const {
    // This also keeps the division below from meeting a size of zero, since a step that was
    // counted has widened the bounds. Steps from (0, 0) to (10, 0), (10, 10) and (0, 10) with
    // weight 1 score 1/3 * 30/40 * 0.6 = 0.15. The score is 0 once the shortest step reaches 15 or
    // m_longest reaches 25.
    if (m_weighted_length == 0) return 0;
    const Point size = m_high - m_low;
    return std::max(1 - m_shortest / 15, 0.0) * m_weighted_length / (2 * (size.x + size.y)) *
           std::max(1 - 0.04 * m_longest, 0.0);
  }

private:
  Point m_last, m_low, m_high;
  double m_shortest = HUGE_VAL, m_longest = 0, m_weighted_length = 0;
};

}  // namespace

void DevicePath::Assign(PathView path, const Common::Matrix2D& to_device, bool is_fill) {
  m_types.clear();
  m_coordinates.clear();
  m_subpaths.clear();
  m_to_device = to_device;
  m_is_fill = is_fill;
  m_is_open = false;
  // A path that doesn't begin with a move starts at its first point.
  m_start = path.points.size() >= 2 ? Point{path.points[0], path.points[1]} : Point{};
  WalkPath(path, [this](PathSegmentType type, const double* numbers) { AddSegment(type, numbers); });
  EndSubpath(false);
}

void DevicePath::AddSegment(PathSegmentType type, const double* numbers) {
  if (type == e_closepath) return EndSubpath(true);
  if (type == e_moveto || type == e_rect) {
    EndSubpath(false);
    m_start = {numbers[0], numbers[1]};
    BeginSubpath();
    if (type == e_moveto) return;
    // The numbers are a corner and a size. The corners are mapped one by one, so a rotation keeps
    // the rectangle's shape.
    const Point opposite = m_start + Point{numbers[2], numbers[3]};
    m_types.insert(m_types.end(), 3, e_lineto);
    AddPoint(opposite.x, m_start.y);
    AddPoint(opposite.x, opposite.y);
    AddPoint(m_start.x, opposite.y);
    return EndSubpath(true);
  }
  // After a closepath, drawing goes on from the start of the closed subpath, which m_start still
  // holds.
  if (!m_is_open) BeginSubpath();
  m_types.push_back(type);
  for (std::size_t i = 0; i < GetCoordinateCount(type); i += 2) AddPoint(numbers[i], numbers[i + 1]);
}

void DevicePath::AddPoint(double x, double y) {
  m_to_device.Map(x, y);
  m_coordinates.push_back(x);
  m_coordinates.push_back(y);
}

void DevicePath::BeginSubpath() {
  m_subpaths.push_back({m_types.size(), 0, point_count(), 0});
  m_is_open = true;
  m_types.push_back(e_moveto);
  AddPoint(m_start.x, m_start.y);
}

void DevicePath::EndSubpath(bool closed) {
  if (!m_is_open) return;
  m_is_open = false;
  Subpath& subpath = m_subpaths.back();
  const std::size_t types = m_types.size() - subpath.first_type, points = point_count() - subpath.first_point;
  const bool is_lone_move = types == 1;
  const bool repeats_corner =
      types == 5 && points == 5 && GetPoint(point_count() - 1) == GetPoint(subpath.first_point);
  // A fill closes its subpaths anyway, so a fourth line back to the start is dropped: five points
  // become four, and IsQuadrilateral recognizes the result. A lone move paints nothing and goes
  // entirely. Strokes keep both.
  if (m_is_fill && (is_lone_move || repeats_corner)) {
    m_types.pop_back();
    m_coordinates.resize(m_coordinates.size() - 2);
    if (is_lone_move) return m_subpaths.pop_back();
  }
  // An open stroke stays open, as its ends are drawn differently from a join.
  if (closed || m_is_fill) m_types.push_back(e_closepath);
  subpath.type_count = m_types.size() - subpath.first_type;
  subpath.point_count = point_count() - subpath.first_point;
}

bool DevicePath::IsQuadrilateral(const Subpath& subpath) const {
  // Five types with four points leave one point for each of the three segments between move and
  // close, which rules out curves.
  return subpath.type_count == 5 && subpath.point_count == 4 &&
         m_types[subpath.first_type + 4] == e_closepath;
}

double DevicePath::GetComplexity() const {
  if (m_subpaths.empty()) return 0;
  ComplexityMeter meter(GetPoint(0));
  for (const Subpath& subpath : m_subpaths) {
    meter.StepTo(GetPoint(subpath.first_point), 1);
    ForEachSegment(subpath, [&](PathSegmentType type, std::size_t, std::size_t to) {
      // Curves count double, but are measured straight to their end point.
      meter.StepTo(GetPoint(to), type == e_cubicto || type == e_conicto ? 2 : 1);
    });
  }
  // An open last subpath isn't counted, so a single open line gives 0.
  const std::size_t ended_subpaths = m_subpaths.size() - (m_types.back() != e_closepath);
  return meter.GetScore() * static_cast<double>(ended_subpaths);
}

int DevicePath::GetCommonTurn() const {
  bool left = false, right = false;
  for (const Subpath& subpath : m_subpaths) {
    const Point start = GetPoint(subpath.first_point);
    double area = 0;
    for (std::size_t i = subpath.first_point + 2; i < subpath.first_point + subpath.point_count; ++i) {
      // Adds up twice the signed area of the triangles from the start point; control points count
      // as corners.
      area += Cross(GetPoint(i - 1) - start, GetPoint(i) - start);
    }
    left |= area < 0;
    right |= area > 0;
  }
  // 0 when subpaths turn both ways; 1 also when there is no area at all.
  return left ? (right ? 0 : -1) : 1;
}

}  // namespace flx::PDF
