/*
 * Gives the outline, in twips, of VML shapes that are known by their element: lines, polylines,
 * curves, arcs, ovals and rectangles. GetPreDefShapeCommands first asks ReadLine for points. If
 * there are some, they decide where the shape lies; otherwise the outline is fitted into a box of
 * the given size that starts at the origin. An OutlinePen writes the commands in both cases.
 */
#include <algorithm>
#include <cmath>
#include <numbers>
#include <span>

#include "Common/Numbers.h"
#include "OOXML/Schema/Schema.h"
#include "OOXML/Shapes/OutlinePen.h"
#include "OOXML/Shapes/StyleDataStorage.h"
#include "OOXML/Shapes/VMLParser.h"
#include "OOXML/Shapes/VMLShapeType.h"

namespace flx::OOXML {
namespace {
using Common::Point;

// In twips. Those of a group's member are measured from its own place.
std::vector<Point> ReadOutlinePoints(std::string_view text, const VMLGroupTransform* group) {
  using VMLParser::BareNumber;
  // Bare numbers are pixels on their own, but units of the group's coordinates inside a group,
  // which the group then scales.
  std::vector<Point> points =
      VMLParser::ParsePoints(text, group ? BareNumber::e_coordinate : BareNumber::e_pixel);
  if (group)
    for (Point& point : points) point = group->Scale(point);
  return points;
}

Point ReadOutlinePoint(std::string_view text, const VMLGroupTransform* group, Point otherwise) {
  const std::vector<Point> points = ReadOutlinePoints(text, group);
  return points.empty() ? otherwise : points.front();
}

ShapeRect FindBounds(std::span<const Point> points) {
  // Needs at least one point, as does DrawLines.
  ShapeRect bounds{points.front(), points.front()};
  for (const Point& point : points) {
    bounds.top_left = {std::min(bounds.top_left.x, point.x), std::min(bounds.top_left.y, point.y)};
    bounds.bottom_right = {std::max(bounds.bottom_right.x, point.x),
                           std::max(bounds.bottom_right.y, point.y)};
  }
  return bounds;
}

void DrawLines(OutlinePen& pen, std::span<const Point> points) {
  pen.MoveTo(points.front());
  for (const Point& point : points.subspan(1)) pen.LineTo(point);
}

void DrawRoundRect(OutlinePen& pen, Point size, std::string_view arcsize) {
  // At the limit of one half the shorter sides vanish and the ends become round. The usual 0.2
  // gives a rectangle of 200 by 100 a radius of 20.
  const double fraction = Common::Clip(VMLParser::ParseFraction(arcsize, 0.2), 0, 0.5);
  const double radius = std::min(size.x, size.y) * fraction;
  pen.MoveTo({radius, 0});
  pen.LineTo({size.x - radius, 0});
  pen.QuadrantTo({size.x, radius}, true);
  pen.LineTo({size.x, size.y - radius});
  pen.QuadrantTo({size.x - radius, size.y}, false);
  pen.LineTo({radius, size.y});
  pen.QuadrantTo({0, size.y - radius}, true);
  pen.LineTo({0, radius});
  pen.QuadrantTo({radius, 0}, false);
  pen.Close();
}

// The angles count clockwise from the top. An arc whose end comes first runs the other way.
void DrawArc(OutlinePen& pen, Point radii, const CT::Arc& arc) {
  constexpr double radians = std::numbers::pi / 180;
  const double start = arc.startangle.Or(0), end = arc.endangle.Or(90);
  // The pen counts from the right, so the top is at -90 degrees. Without angles this gives the
  // quarter from the top to the right. The radii serve as the centre too, because the ellipse
  // fills a box that starts at the origin.
  pen.Arc(radii, radii, (std::fmod(start, 360) - 90) * radians, (end - start) * radians, OutlinePen::e_move);
}

// A line, or none for other shapes. Those of a curve are its ends and what is between.
std::vector<Point> ReadLine(const CT::vmlShape& shape, const VMLGroupTransform* group) {
  constexpr Point start{0, 0}, s_end{1000, 1000};
  if (const auto* const line = As<CT::Line>(&shape))
    return {ReadOutlinePoint(line->from, group, start), ReadOutlinePoint(line->to, group, s_end)};
  if (const auto* const polyline = As<CT::PolyLine>(&shape)) {
    const std::vector<Point> points = ReadOutlinePoints(polyline->points, group);
    return points.empty() ? std::vector<Point>{{0, 0}, {200, 200}} : points;
  }
  if (const auto* const curve = As<CT::Curve>(&shape)) {
    const Point from = ReadOutlinePoint(curve->from, group, start);
    const Point to = ReadOutlinePoint(curve->to, group, s_end);
    // A missing control point falls on the end next to it; without both, the curve is straight.
    return {from, ReadOutlinePoint(curve->control1, group, from),
            ReadOutlinePoint(curve->control2, group, to), to};
  }
  return {};
}

// The points tell how long a line is, unless it is given as a part of the page.
void ApplyRelativeSize(std::vector<Point>& points, std::string_view style_text, Point size) {
  const StyleDataStorage style(style_text, VMLParser::BareNumber::e_pixel);
  const auto [corner, far_corner] = FindBounds(points);
  const double width = far_corner.x - corner.x, height = far_corner.y - corner.y;
  // An upright line has no width to divide by and keeps its x. With points from 100 to 300 and a
  // size of 400, the scale is 2: the corner stays at 100 and the far end moves to 500.
  const double scale_x = style.width_percent > 0 && width > 0 ? size.x / width : 1;
  const double scale_y = style.height_percent > 0 && height > 0 ? size.y / height : 1;
  for (Point& point : points)
    point = {corner.x + (point.x - corner.x) * scale_x, corner.y + (point.y - corner.y) * scale_y};
}

}  // namespace

ShapeCommands GetPreDefShapeCommands(const CT::vmlShape& shape, Point size, const VMLGroupTransform* group) {
  ShapeCommands commands;
  OutlinePen pen(commands);
  commands.wrap_polygon = ReadWrapPolygon(shape.wrapcoords, size);
  if (std::vector<Point> points = ReadLine(shape, group); !points.empty()) {
    // Points in a group have been scaled by it already. The bounds are taken afterwards, so that
    // the box fits the final points.
    if (!group) ApplyRelativeSize(points, shape.style, size);
    commands.box = FindBounds(points);
    if (As<CT::Curve>(&shape)) {
      pen.MoveTo(points[0]);
      pen.CurveTo(points[1], points[2], points[3]);
      commands.text_box = commands.box;
    } else {
      DrawLines(pen, points);
    }
    return commands;
  }

  commands.box = {{}, size};
  commands.text_box = commands.box;
  const Point center{size.x / 2, size.y / 2};
  if (const auto* const arc = As<CT::Arc>(&shape)) {
    DrawArc(pen, center, *arc);
  } else if (As<CT::Oval>(&shape)) {
    // A sweep of 0 makes the pen go all the way round, here from the leftmost point.
    pen.Arc(center, center, std::numbers::pi, 0, OutlinePen::e_move);
    pen.Close();
  } else if (const auto* const round_rect = As<CT::RoundRect>(&shape)) {
    DrawRoundRect(pen, size, round_rect->arcsize);
  } else {
    // This also serves any shape that none of the cases above knows.
    const Point corners[] = {{0, 0}, {size.x, 0}, size, {0, size.y}};
    DrawLines(pen, corners);
    pen.Close();
  }
  return commands;
}

}  // namespace flx::OOXML
