#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "Common/Geometry/Geometry.h"
#include "OOXML/Shapes/ShapePaint.h"

namespace flx::OOXML {
class VMLGeometry;

// Maps the coordinates that the members of a group use to twips.
struct VMLGroupTransform {
  // The size is in twips, for an inner group already scaled by the one around it.
  VMLGroupTransform(const CT::Group& group, Common::Point size);

  // Of a size, or of the distance between two points.
  Common::Point Scale(Common::Point distance) const;
  // Of a member's place, from the group's top left corner.
  Common::Point MapPosition(Common::Point position) const;

  Common::Point coordinate_size, coordinate_origin;
  Common::Point size;
};

struct ShapeRect {
  Common::Point top_left, bottom_right;
};

// The outline of one shape at its size, and what follows from it. All points are in twips from the shape's
// top left corner.
struct ShapeCommands {
  // Lines and curves take one and three points. A subpath that is closed returns to its start. What is
  // painted together stands before one e_end; e_no_fill and e_no_stroke count for all of it.
  enum Kind : std::uint8_t { e_move, e_line, e_curve, e_close, e_no_fill, e_no_stroke, e_end };

  std::vector<Kind> kinds;
  std::vector<Common::Point> points;

  // What the shape turns and is mirrored about is the middle of this.
  ShapeRect box;
  // Where text stands. Lines have none.
  std::optional<ShapeRect> text_box;
  // What text goes round. Empty when the shape doesn't tell.
  std::vector<Common::Point> wrap_polygon;
};

// Such a polygon from an attribute that gives it in 1/21600 of the size.
std::vector<Common::Point> ReadWrapPolygon(std::string_view wrapcoords, Common::Point size);

// The outline that many shapes share, with formulas that fit it to the size and adjustments of each. It never
// changes, and needs the element no more once it is made.
class VMLShapeType {
public:
  // For a shape that names no type: it gives its outline itself.
  VMLShapeType();
  explicit VMLShapeType(const CT::Shapetype& type);
  VMLShapeType(VMLShapeType&&) noexcept;
  VMLShapeType& operator=(VMLShapeType&&) noexcept;
  ~VMLShapeType();

  // Of the type; the shape's own goes over it with ApplyPaint.
  const ShapePaint& GetPaint() const { return m_paint; }

  // The size is in twips, already scaled by the group. The paint is that of the shape.
  ShapeCommands GetShapeCommands(const CT::Shape& shape, Common::Point size, const ShapePaint& paint) const;

private:
  ShapePaint m_paint;
  std::unique_ptr<const VMLGeometry> mp_geometry;
};

// The outline of a rectangle, rounded rectangle, oval, line, polyline, curve or arc. The size is as above;
// the group is null at the top level.
ShapeCommands GetPreDefShapeCommands(const CT::vmlShape& shape, Common::Point size,
                                     const VMLGroupTransform* group);

// Beyond this many points in a document, leave outlines out with a warning.
inline constexpr std::size_t s_max_outline_points = 10'000'000;

}  // namespace flx::OOXML
