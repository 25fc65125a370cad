/*
 * Builds the outline, text box and wrap polygon of a shape from what its type says and what the
 * shape puts over it. A type is read once into a VMLGeometry, where references to formulas stay
 * open. GetShapeCommands then merges in the shape's own attributes, computes the formulas for its
 * size and paint, draws the path and maps the results to twips. Coordinate sizes are made positive
 * when they are read, since Scale and GetShapeCommands divide by them.
 */
#include "OOXML/Shapes/VMLShapeType.h"

#include <string>
#include <utility>

#include "Common/Numbers.h"
#include "OOXML/Schema/Schema.h"
#include "OOXML/Schema/ValueParsers.h"
#include "OOXML/Shapes/OutlinePen.h"
#include "OOXML/Shapes/VMLFormulas.h"
#include "OOXML/Shapes/VMLParser.h"
#include "OOXML/Shapes/VMLPath.h"

namespace flx::OOXML {

using Common::Point;

// What a shape type says about outlines, before it is fitted to a shape.
class VMLGeometry {
public:
  Point m_coordinate_origin, m_coordinate_size{21600, 21600};
  VMLPath m_path;
  std::vector<VMLFormula> m_formulas;
  std::vector<double> m_adjustments;
  // Left, top, right and bottom, or fewer where the text ends early.
  std::vector<VMLScalar> m_text_box;
  // Kept as text, as the points need the size of a shape.
  std::string m_wrap_polygon;
};

namespace {

// Each side falls back by itself: "0,500" with a default of 1000,1000 gives 1000,500.
Point ReadCoordinateSize(std::string_view text, Point otherwise) {
  const Point size = VMLParser::ParseSizePair(text, otherwise);
  return {size.x > 0 ? size.x : otherwise.x, size.y > 0 ? size.y : otherwise.y};
}

// An empty item keeps what is there.
void MergeAdjustments(std::vector<double>& adjustments, std::string_view text) {
  if (text.empty()) return;
  // Over 10,20,30 the text "5,,x" gives 5,20,1000. An item past the end of the list adds a value,
  // 0 if the item is empty. Values that the text doesn't reach stay.
  for (std::size_t index = 0; index <= s_max_formula_reference; ++index) {
    const std::size_t comma = text.find(',');
    const std::string_view item = Trim(text.substr(0, comma));
    if (index == adjustments.size()) adjustments.push_back(0);
    if (!item.empty()) adjustments[index] = ParseDouble(item).value_or(1000);
    if (comma == std::string_view::npos) return;
    text.remove_prefix(comma + 1);
  }
}

std::vector<VMLFormula> ReadFormulas(const CT::Formulas& element) {
  std::vector<VMLFormula> formulas;
  for (const ParserBranch* const child : element.Children()) {
    if (formulas.size() > s_max_formula_reference) break;
    // References count formulas only, so other elements are passed over without taking up an
    // index.
    if (const auto* const formula = As<CT::Formula>(child))
      formulas.push_back(ParseFormula(formula->eqn, formulas.size()));
  }
  return formulas;
}

// Only the first rectangle counts. The others are for shapes of other proportions.
std::vector<VMLScalar> ReadTextBox(std::string_view rectangles) {
  std::vector<VMLScalar> sides;
  std::string_view text = rectangles.substr(0, rectangles.find(';'));
  for (VMLScalar side; sides.size() < 4 && TakeScalar(text, side);) sides.push_back(side);
  return sides;
}

// Cuts the range to the length of the shape's side. What is left of none is the whole side.
void FitTextBox(double& from, double& to, double length) {
  // Written so that NaN fails too. With a length of 100, -20 to 50 becomes 0 to 50, 30 to 150
  // becomes 30 to 100, and 120 to 150 the whole side. The start comes first, as the end is checked
  // against it.
  if (!(from >= 0 && from < length)) from = 0;
  if (!(to > from && to <= length)) to = length;
}

}  // namespace

VMLGroupTransform::VMLGroupTransform(const CT::Group& group, Point group_size)
    : coordinate_size(ReadCoordinateSize(group.coordsize, {1000, 1000})),
      coordinate_origin(VMLParser::ParseSizePair(group.coordorigin, {})),
      size(group_size) {}

Point VMLGroupTransform::Scale(Point distance) const {
  return {distance.x / coordinate_size.x * size.x, distance.y / coordinate_size.y * size.y};
}

// With an origin of 200, a coordinate size of 1000 and a size of 2880 twips, position 700 lies at
// 1440. Sizes go straight to Scale, as the origin doesn't matter to them.
Point VMLGroupTransform::MapPosition(Point position) const {
  return Scale({position.x - coordinate_origin.x, position.y - coordinate_origin.y});
}

std::vector<Point> ReadWrapPolygon(std::string_view wrapcoords, Point size) {
  std::vector<Point> polygon = VMLParser::ParsePoints(wrapcoords, VMLParser::BareNumber::e_coordinate);
  // 10800 is the middle of a side, whatever coordinate size the shape has.
  for (Point& point : polygon) point = {point.x / 21600 * size.x, point.y / 21600 * size.y};
  return polygon;
}

// The geometry exists even without a type, since GetShapeCommands reads it without a check.
VMLShapeType::VMLShapeType() : mp_geometry(std::make_unique<VMLGeometry>()) {}
// These stand here because unique_ptr needs the complete VMLGeometry to delete it, and the header
// only declares it. A type that was moved from has no geometry left and can't give commands.
VMLShapeType::VMLShapeType(VMLShapeType&&) noexcept = default;
VMLShapeType& VMLShapeType::operator=(VMLShapeType&&) noexcept = default;
VMLShapeType::~VMLShapeType() = default;

VMLShapeType::VMLShapeType(const CT::Shapetype& type) {
  ApplyPaint(m_paint, type);
  auto geometry = std::make_unique<VMLGeometry>();
  geometry->m_coordinate_origin = VMLParser::ParseSizePair(type.coordorigin, {});
  geometry->m_coordinate_size = ReadCoordinateSize(type.coordsize, geometry->m_coordinate_size);
  geometry->m_path = VMLPath(type.path);
  if (const CT::Formulas* const formulas = type.Child_formulas())
    geometry->m_formulas = ReadFormulas(*formulas);
  MergeAdjustments(geometry->m_adjustments, type.adj);
  if (const CT::Path* const path = type.Child_path()) geometry->m_text_box = ReadTextBox(path->textboxrect);
  // Copies the characters, so that the element may go away.
  geometry->m_wrap_polygon = type.wrapcoords.view();
  mp_geometry = std::move(geometry);
}

ShapeCommands VMLShapeType::GetShapeCommands(const CT::Shape& shape, Point size,
                                             const ShapePaint& paint) const {
  const VMLGeometry& type = *mp_geometry;
  VMLFormulaInput input;
  input.coordinate_origin = VMLParser::ParseSizePair(shape.coordorigin, type.m_coordinate_origin);
  input.coordinate_size = ReadCoordinateSize(shape.coordsize, type.m_coordinate_size);
  input.size = size;
  // From points to twips: 0.75 becomes 15.
  input.line_width = paint.stroke.weight * 20;
  input.has_stroke = paint.stroke.is_on;
  input.has_fill = paint.fill.is_on;
  input.adjustments = type.m_adjustments;
  MergeAdjustments(input.adjustments, shape.adj);
  // The shape's formulas replace those of the type as a whole, while adjustments are merged one by
  // one. Without any of its own, the shape's path refers to the formulas of the type.
  const CT::Formulas* const own_formulas = shape.Child_formulas();
  const VMLFormulaValues values = own_formulas ? VMLFormulaValues(ReadFormulas(*own_formulas), input)
                                               : VMLFormulaValues(type.m_formulas, input);

  ShapeCommands commands;
  const Point origin = input.coordinate_origin;
  const Point scale{size.x / input.coordinate_size.x, size.y / input.coordinate_size.y};
  OutlinePen pen(commands, origin, scale);
  const VMLPath own_outline(shape.path);
  (own_outline.IsEmpty() ? type.m_path : own_outline).Draw(values, pen);

  commands.box = {{}, size};
  commands.text_box = commands.box;
  const CT::Path* const own_path = shape.Child_path();
  const std::vector<VMLScalar> text_box =
      own_path && !own_path->textboxrect.empty() ? ReadTextBox(own_path->textboxrect) : type.m_text_box;
  auto& [top_left, bottom_right] = *commands.text_box;
  // A side that isn't given stays at the edge of the box. Formulas give shape coordinates, so
  // origin and scale are applied to their results.
  if (text_box.size() > 0) top_left.x = (values.Get(text_box[0]) - origin.x) * scale.x;
  if (text_box.size() > 1) top_left.y = (values.Get(text_box[1]) - origin.y) * scale.y;
  if (text_box.size() > 2) bottom_right.x = (values.Get(text_box[2]) - origin.x) * scale.x;
  if (text_box.size() > 3) bottom_right.y = (values.Get(text_box[3]) - origin.y) * scale.y;
  FitTextBox(top_left.x, bottom_right.x, size.x);
  FitTextBox(top_left.y, bottom_right.y, size.y);

  const std::string_view wrap_polygon =
      shape.wrapcoords.empty() ? std::string_view(type.m_wrap_polygon) : shape.wrapcoords.view();
  commands.wrap_polygon = ReadWrapPolygon(wrap_polygon, size);
  return commands;
}

}  // namespace flx::OOXML
