#pragma once
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "Layout/Stream/ContentHandler.h"

namespace flx::Layout {
class FloatRaster;

// The outline of a drawing: what it fills and strokes, and its pictures and bounding boxes as filled
// rectangles. Text alone has none.
class BoundingPolyFinder final : public NullContentStream {
public:
  BoundingPolyFinder() = default;
  explicit BoundingPolyFinder(std::span<const StreamUnit> units);

  // Covers the drawing, with its origin at the position, and all in the distance around it. Returns the
  // bounds of that.
  Rect DrawPoly(Point position, const PerSide<std::int32_t>& distances, FloatRaster& raster) const;

  void SetLineWidth(std::int32_t width) override;
  void SetStrokeColor(ARGB color) override;
  void SetFillColor(ARGB color) override;
  void MoveBy(std::int32_t dx, std::int32_t dy) override;
  void LineBy(std::int32_t dx, std::int32_t dy) override;
  void CubicBy(Point control1, Point control2, Point end) override;
  void QuadraticBy(Point control, Point end) override;
  void ArcBy(const Arc& arc) override;
  void ClosePath() override;
  void AddBoundingBox(const Rect& box) override;
  void AddImage(const ImageRecord& image) override;

private:
  // How the segments up to here are painted, since the shape before.
  struct Shape {
    std::size_t type_end = 0, point_end = 0;
    std::int32_t line_width = 0;
    bool is_stroked = false, is_filled = false;
  };

  void BeginShape();
  void EndShape();
  void AddPoint(double x, double y);
  void AddRect(const Rect& rect);

  std::vector<Shape> m_shapes;
  std::vector<std::uint8_t> m_types;
  std::vector<double> m_points;

  // Of the shape that is open or comes next.
  Shape m_style;
  bool m_is_in_shape = false;
  Point m_position;
};

}  // namespace flx::Layout
