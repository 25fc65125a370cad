/*
 * Records the commands of a drawing as paths and paints them into a float raster. The stream calls
 * move a pen and append to two flat arrays, one of path types and one of coordinates, while each
 * shape keeps only where its part ends and how it is painted. Recording doesn't depend on the
 * place on the page, so DrawPoly can paint the same outline again wherever the float moves.
 */
#include "Layout/Floats/BoundingPolyFinder.h"

#include <algorithm>

#include "Common/Geometry/Geometry.h"
#include "Layout/Floats/FloatRaster.h"
#include "Layout/Stream/BBoxFindingStream.h"
#include "PDF/Base/PathData.h"
#include "PDF/Render/PDFAGG/Coverage/Outliner.h"
#include "PDF/Render/PDFAGG/Coverage/Rasterizer.h"

namespace flx::Layout {
namespace {

// A rectangle without width counts as nothing, so empty bounds don't stretch the result to the
// origin. {10, 10, 20, 20} and {40, 0, 10, 10} give {10, 0, 40, 30}.
Rect Unite(const Rect& a, const Rect& b) {
  if (a.width <= 0) return b;
  if (b.width <= 0) return a;
  const std::int32_t x = std::min(a.x, b.x), y = std::min(a.y, b.y);
  return {x, y, std::max(a.x + a.width, b.x + b.width) - x, std::max(a.y + a.height, b.y + b.height) - y};
}

}  // namespace

BoundingPolyFinder::BoundingPolyFinder(std::span<const StreamUnit> units) {
  AddElements(units);
  // The units may stop within a shape, which DrawPoly would otherwise not see.
  EndShape();
}

Rect BoundingPolyFinder::DrawPoly(Point position, const PerSide<std::int32_t>& distances,
                                  FloatRaster& raster) const {
  const double scale = ToPoints(1);
  // Scales the recorded units to points and puts the drawing's origin at the position.
  const Common::Matrix2D to_cells(scale, 0, 0, scale, ToPoints(position.x), ToPoints(position.y));
  PDF::Outliner outliner;
  PDF::Rasterizer rasterizer;
  Rect bounds;
  std::size_t type_start = 0, point_start = 0;
  for (const Shape& shape : m_shapes) {
    // A shape starts where the one before ended, so the starts move on even for shapes that aren't
    // painted.
    const PDF::PathView path = {std::span(m_types).subspan(type_start, shape.type_end - type_start),
                                std::span(m_points).subspan(point_start, shape.point_end - point_start)};
    type_start = shape.type_end;
    point_start = shape.point_end;
    if (shape.is_filled) {
      rasterizer.Reset(raster.GetBounds());
      outliner.AddFill(path, to_cells, rasterizer);
      bounds = Unite(bounds, raster.Add(rasterizer, distances));
    }
    if (shape.is_stroked) {
      rasterizer.Reset(raster.GetBounds());
      const PDF::StrokeStyle style = {.pen = {.width = double(shape.line_width), .miter_limit = 4}};
      outliner.AddStroke(path, to_cells, style, rasterizer);
      bounds = Unite(bounds, raster.Add(rasterizer, distances));
    }
  }
  return bounds;
}

void BoundingPolyFinder::AddPoint(double x, double y) { m_points.insert(m_points.end(), {x, y}); }

// Opens a shape only when a segment comes, so moves alone leave nothing behind.
void BoundingPolyFinder::BeginShape() {
  if (m_is_in_shape) return;
  m_is_in_shape = true;
  m_types.push_back(PDF::e_moveto);
  AddPoint(m_position.x, m_position.y);
}

void BoundingPolyFinder::EndShape() {
  if (!m_is_in_shape) return;
  m_is_in_shape = false;
  m_types.push_back(PDF::e_closepath);
  m_style.type_end = m_types.size();
  m_style.point_end = m_points.size();
  // Stores a copy; the paint in m_style stays in force for the next shape.
  m_shapes.push_back(m_style);
}

void BoundingPolyFinder::SetLineWidth(std::int32_t width) {
  // A shape has a single style, so what came before the change is ended with the old one. The
  // colour setters do the same.
  EndShape();
  m_style.line_width = width;
}

void BoundingPolyFinder::SetStrokeColor(ARGB color) {
  EndShape();
  m_style.is_stroked = IsVisible(color);
}

void BoundingPolyFinder::SetFillColor(ARGB color) {
  EndShape();
  m_style.is_filled = IsVisible(color);
}

void BoundingPolyFinder::MoveBy(std::int32_t dx, std::int32_t dy) {
  EndShape();
  m_position += {dx, dy};
}

void BoundingPolyFinder::LineBy(std::int32_t dx, std::int32_t dy) {
  BeginShape();
  m_position += {dx, dy};
  m_types.push_back(PDF::e_lineto);
  AddPoint(m_position.x, m_position.y);
}

void BoundingPolyFinder::CubicBy(Point control1, Point control2, Point end) {
  BeginShape();
  m_types.push_back(PDF::e_cubicto);
  // All three points are relative to the start of the curve, so the pen moves only after they are
  // added.
  for (const Point point : {control1, control2, end})
    AddPoint(m_position.x + point.x, m_position.y + point.y);
  m_position += end;
}

void BoundingPolyFinder::QuadraticBy(Point control, Point end) {
  BeginShape();
  m_types.push_back(PDF::e_conicto);
  for (const Point point : {control, end}) AddPoint(m_position.x + point.x, m_position.y + point.y);
  m_position += end;
}

void BoundingPolyFinder::ArcBy(const Arc& arc) {
  BeginShape();
  const std::vector<Common::Point> curves = MakeArcCurves(m_position, arc);
  // The first point is the start, which the path already has. Each further three make a cubic:
  // with 7 points, types are added at 1 and 4.
  for (std::size_t i = 1; i < curves.size(); ++i) {
    if (i % 3 == 1) m_types.push_back(PDF::e_cubicto);
    AddPoint(curves[i].x, curves[i].y);
  }
  // The curves haven't moved the pen. This brings it to the exact end of the arc.
  LineBy(arc.end.x, arc.end.y);
}

void BoundingPolyFinder::ClosePath() { EndShape(); }

void BoundingPolyFinder::AddRect(const Rect& rect) {
  EndShape();
  if (rect.width <= 0 || rect.height <= 0) return;
  // Rectangles are filled whatever the current colours are, and the pen stays put. The borrowed
  // style is given back for the segments that follow.
  const Shape style = m_style;
  m_style.is_filled = true;
  m_style.is_stroked = false;
  // Set by hand, because BeginShape would add a moveto that a rectangle doesn't need.
  m_is_in_shape = true;
  m_types.push_back(PDF::e_rect);
  AddPoint(m_position.x + rect.x, m_position.y + rect.y);
  AddPoint(rect.width, rect.height);
  EndShape();
  m_style = style;
}

void BoundingPolyFinder::AddBoundingBox(const Rect& box) { AddRect(box); }

void BoundingPolyFinder::AddImage(const ImageRecord& image) { AddRect(GetBounds(image)); }

}  // namespace flx::Layout
