#pragma once
#include <cstdint>
#include <vector>

#include "Layout/Base/Units.h"
#include "OOXML/Schema/SchemaIds.h"

namespace flx::Common {
class Matrix2D;
}
namespace flx::Layout {
class iBasicContentHandler;
}

namespace flx::OOXML {
namespace CT {
struct vmlShape;
}
struct ShapeCommands;

// Colours are 0xRRGGBB, and opacities lie between 0 and 1.
struct StrokeProperties {
  std::uint32_t color = 0;
  bool is_on = true;
  double weight = 0.75;  // In points.
  double opacity = 1;
  Token join_style = Token::e_miter;
  Token cap = Token::e_flat;
  Token start_arrow = Token::e_none, end_arrow = Token::e_none;
  double miter_limit = 8;
  // Dashes and gaps in turn, in multiples of the weight. Solid when empty.
  std::vector<double> dashes;
};

struct FillProperties {
  std::uint32_t color = 0xFFFFFF;
  bool is_on = true;
  // Whether a picture or pattern is painted. The colour then tells little, and the file often has none.
  bool is_picture = false;
  double opacity = 1;
};

struct ShapePaint {
  StrokeProperties stroke;
  FillProperties fill;
};

// What the shape or shape type says itself and in its elements for stroke and fill. The rest stays, so that a
// shape is read over the paint of its type.
void ApplyPaint(ShapePaint& paint, const CT::vmlShape& shape);

// Draws a shape with its arrowheads. The matrix takes twips from the shape's top left corner to twips from
// the pen, which returns to where it was. Neither paint nor lines are left behind.
void DrawShape(Layout::iBasicContentHandler& handler, const ShapeCommands& commands, const ShapePaint& paint,
               const Common::Matrix2D& placement);

}  // namespace flx::OOXML
