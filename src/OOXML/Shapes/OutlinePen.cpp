/*
 * Records an outline as a list of commands and a list of points. Segments pass through
 * StartSegment, which makes sure that a move comes first, and quadratic curves, quadrants and arcs
 * are turned into cubic ones by CurveTo. The pen keeps its position in the caller's coordinates;
 * only AddPoint applies origin and scale.
 */
#include "OOXML/Shapes/OutlinePen.h"

#include <cmath>
#include <numbers>

#include "Common/Geometry/PointMath.h"
#include "Common/Numbers.h"
#include "PDF/Content/Build/BezierArc.h"

namespace flx::OOXML {
namespace {
using Common::Point;

constexpr double s_full_turn = 2 * std::numbers::pi;

// The parameter of the point of an ellipse that lies in a direction from its centre. It counts the same
// turns.
double FindEllipseParameter(double direction, Point radii) {
  // The point at parameter t is (x * cos t, y * sin t), so direction and parameter differ unless
  // the radii are equal: with radii 2 and 1, 45 degrees become 63.4.
  const double parameter = std::atan2(std::sin(direction) * radii.x, std::cos(direction) * radii.y);
  // The arc tangent drops whole turns: 450 degrees come back as 90 and get their 360 again.
  return parameter + s_full_turn * std::round((direction - parameter) / s_full_turn);
}

}  // namespace

void OutlinePen::AddPoint(Point point) {
  // Small enough to calculate with, whatever the file says.
  constexpr double farthest = 1e9;
  m_commands.points.push_back({Common::Clip((point.x - m_origin.x) * m_scale.x, -farthest, farthest),
                               Common::Clip((point.y - m_origin.y) * m_scale.y, -farthest, farthest)});
}

void OutlinePen::StartSegment(ShapeCommands::Kind kind) {
  if (!m_has_moved) MoveTo(m_position);
  Add(kind);
}

void OutlinePen::MoveTo(Point point) {
  m_has_moved = true;
  Add(ShapeCommands::e_move);
  AddPoint(point);
  m_position = m_start = point;
}

void OutlinePen::LineTo(Point point) {
  StartSegment(ShapeCommands::e_line);
  AddPoint(point);
  m_position = point;
}

void OutlinePen::CurveTo(Point control1, Point control2, Point end) {
  StartSegment(ShapeCommands::e_curve);
  AddPoint(control1);
  AddPoint(control2);
  AddPoint(end);
  m_position = end;
}

void OutlinePen::QuadraticTo(Point control, Point end) {
  // Each cubic control point lies two thirds of the way from its end to the quadratic one.
  CurveTo(Common::Lerp(m_position, control, 2.0 / 3), Common::Lerp(end, control, 2.0 / 3), end);
}

void OutlinePen::QuadrantTo(Point end, bool starts_along_x) {
  // How far the control points of a quarter circle lie from its ends, for the radius 1.
  constexpr double reach = 4 * (std::numbers::sqrt2 - 1) / 3;
  // From (0, 0) to (100, 100) along x, the corner is (100, 0) and the control points are about
  // (55, 0) and (100, 45).
  const Point corner = starts_along_x ? Point{end.x, m_position.y} : Point{m_position.x, end.y};
  CurveTo(Common::Lerp(m_position, corner, reach), Common::Lerp(end, corner, reach), end);
}

void OutlinePen::Close() {
  StartSegment(ShapeCommands::e_close);
  m_position = m_start;
}

void OutlinePen::Arc(Point center, Point radii, double start, double sweep, Joint joint) {
  radii = {std::fabs(radii.x), std::fabs(radii.y)};
  if (sweep == 0 || std::fabs(sweep) > s_full_turn) sweep = std::copysign(s_full_turn, sweep);
  const double first = FindEllipseParameter(std::fmod(start, s_full_turn), radii);
  // Built on the same reduced start as the first angle, so the difference keeps the direction of
  // the sweep.
  const double last = FindEllipseParameter(std::fmod(start, s_full_turn) + sweep, radii);
  const PDF::BezierArc curves = PDF::MakeBezierArc(center, radii, first, last - first);
  if (curves.empty()) return;
  if (joint == e_move) {
    MoveTo(curves.front());
  } else {
    LineTo(curves.front());
  }
  // After the first point, each curve takes three.
  for (std::size_t i = 1; i + 2 < curves.size(); i += 3) CurveTo(curves[i], curves[i + 1], curves[i + 2]);
}

}  // namespace flx::OOXML
