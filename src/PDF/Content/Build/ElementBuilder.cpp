/*
 * Builds page elements one at a time in a single ElementBuilderImpl. The pointers returned are to
 * that same object, so an element must be used before the next one is begun. The Create methods go
 * through NewElement, which finishes the element before. A path can also be built in steps:
 * PathBegin, then the segments, then PathEnd. The graphics state is part of the shared object, so
 * a font set for one text run is there for later runs that name none.
 */
#include "PDF/Content/Build/ElementBuilder.h"

#include <numbers>
#include <vector>

#include "Common/Bytes.h"
#include "Common/Exception.h"
#include "Common/Text/UString.h"
#include "PDF/Content/Build/BezierArc.h"
#include "PDF/Content/Build/ElementBuilderImpl.h"
#include "PDF/Font/Creation/PairCodes.h"

namespace flx::PDF {

namespace {

double ToRadians(double degrees) { return degrees * std::numbers::pi / 180; }

void AddCurves(ElementBuilderImpl& element, const BezierArc& arc) {
  // The first point is left out, as the current point must already be there. The 13 points of a
  // full ellipse give i = 1, 4, 7 and 10. Adding 2 on the left, not subtracting it from the size,
  // keeps an empty arc from wrapping around.
  for (std::size_t i = 1; i + 2 < arc.size(); i += 3)
    element.CurveTo(arc[i].x, arc[i].y, arc[i + 1].x, arc[i + 1].y, arc[i + 2].x, arc[i + 2].y);
}

void AddLineAndCurves(ElementBuilderImpl& element, const BezierArc& arc) {
  if (arc.empty()) return;
  element.LineTo(arc[0].x, arc[0].y);
  AddCurves(element, arc);
}

}  // namespace

ElementBuilder::ElementBuilder() : mp_impl(std::make_unique<ElementBuilderImpl>()) { Reset(); }
ElementBuilder::~ElementBuilder() = default;

// The cast gives null for no state as well as for a state of another class.
void ElementBuilder::Reset(const GState* state) { mp_impl->Reset(dynamic_cast<const GStateImpl*>(state)); }

// Work on an element must start here, or it would be added to the previous one.
ElementBuilderImpl& ElementBuilder::NewElement() {
  mp_impl->FinishElement();
  return *mp_impl;
}

Element* ElementBuilder::CreateTextBegin() {
  NewElement().TextBegin();
  return mp_impl.get();
}

Element* ElementBuilder::CreateTextBegin(const Font& font, double size) {
  mp_impl->SetFont(font, size);
  return CreateTextBegin();
}

Element* ElementBuilder::CreateTextEnd() {
  NewElement().TextEnd();
  return mp_impl.get();
}

Element* ElementBuilder::CreateTextRun(std::span<const std::uint8_t> codes) {
  // Checked before NewElement, while the previous element is still as it was.
  FLX_CHECK(mp_impl->GetState().GetFont(), "Bad font");
  NewElement().SetTextString(codes);
  return mp_impl.get();
}

Element* ElementBuilder::CreateTextRun(std::span<const std::uint8_t> codes, const Font& font, double size) {
  // The font has to be in the state first, since the call below checks for it.
  mp_impl->SetFont(font, size);
  return CreateTextRun(codes);
}

Element* ElementBuilder::CreateTextRun(std::string_view codes) {
  return CreateTextRun(Common::AsBytes(codes));
}

Element* ElementBuilder::CreateTextRun(std::string_view codes, const Font& font, double size) {
  return CreateTextRun(Common::AsBytes(codes), font, size);
}

Element* ElementBuilder::CreateTextRun(const UString& text, const Font& font) {
  if (!font.IsSimple()) return CreateUnicodeTextRun(text.Units());
  // A simple font has codes of one byte, so a unit above 255 loses its upper half.
  return CreateTextRun(std::vector<std::uint8_t>(text.Units().begin(), text.Units().end()));
}

Element* ElementBuilder::CreateUnicodeTextRun(std::u16string_view text) {
  // Codes depend on the font, so the one in the state must be the one meant for this text.
  return CreateTextRun(Fnt::EncodeUtf16(mp_impl->GetState().GetFont(), text));
}

Element* ElementBuilder::CreateUnicodeTextRun(std::u16string_view text, const Font& font, double size) {
  // Encoded with the font passed in, because the state gets it only inside the call.
  return CreateTextRun(Fnt::EncodeUtf16(font, text), font, size);
}

Element* ElementBuilder::CreateTextNewLine(double dx, double dy) {
  NewElement().MoveTextLine(dx, dy);
  return mp_impl.get();
}

Element* ElementBuilder::CreateTextNewLine() {
  NewElement().TextNewLine();
  return mp_impl.get();
}

Element* ElementBuilder::CreateRect(double x, double y, double width, double height) {
  NewElement().Rect(x, y, width, height);
  return PathEnd();
}

Element* ElementBuilder::CreateEllipse(double center_x, double center_y, double rx, double ry) {
  // PathArcTo starts with a line, so the path must already stand at the rightmost point, where the
  // angle is 0. A centre of 50 and a radius of 20 give a box from 30 with a width of 40.
  NewElement().MoveTo(center_x + rx, center_y);
  PathArcTo(center_x - rx, center_y - ry, 2 * rx, 2 * ry, 0, 360);
  ClosePath();
  return PathEnd();
}

Element* ElementBuilder::CreatePath(std::span<const double> points, std::span<const std::uint8_t> types) {
  NewElement().SetPathPoints(points);
  mp_impl->SetPathTypes(types);
  return PathEnd();
}

// The segment methods below don't call NewElement themselves, as that would end the path after
// each segment.
void ElementBuilder::PathBegin() { NewElement(); }
void ElementBuilder::MoveTo(double x, double y) { mp_impl->MoveTo(x, y); }
void ElementBuilder::LineTo(double x, double y) { mp_impl->LineTo(x, y); }
void ElementBuilder::CurveTo(double x1, double y1, double x2, double y2, double x3, double y3) {
  mp_impl->CurveTo(x1, y1, x2, y2, x3, y3);
}
void ElementBuilder::Rect(double x, double y, double width, double height) {
  mp_impl->Rect(x, y, width, height);
}
void ElementBuilder::ClosePath() { mp_impl->ClosePath(); }

void ElementBuilder::PathArcTo(double x, double y, double width, double height, double start, double sweep) {
  // The box is that of the whole ellipse, not of the arc. With x = 0 and a width of 100, the
  // radius and the centre are both 50, and an arc from 0 degrees starts at x = 100.
  const Common::Point radii{width / 2, height / 2}, center{x + radii.x, y + radii.y};
  AddLineAndCurves(*mp_impl, MakeBezierArc(center, radii, ToRadians(start), ToRadians(sweep)));
}

void ElementBuilder::PathArcToEndpoint(double rx, double ry, double rotation, bool large_arc, bool sweep,
                                       double x, double y) {
  Common::Point from;
  mp_impl->GetCurrentPoint(from.x, from.y);
  // An arc between equal points isn't defined by its radii, so nothing is added.
  if (from.x == x && from.y == y) return;
  const BezierArc arc = MakeBezierArcBetween(from, {x, y}, {rx, ry}, rotation, large_arc, sweep);
  if (!arc.empty()) return AddLineAndCurves(*mp_impl, arc);
  // No arc could be made, for instance with a radius of 0, so a straight line takes its place. The
  // line to the current point has no length; an arc gets one as well from AddLineAndCurves.
  LineTo(from.x, from.y);
  LineTo(x, y);
}

void ElementBuilder::PathEllipse(double center_x, double center_y, double rx, double ry) {
  // A full turn gives a non-empty arc, so its first point can be read without a check.
  const BezierArc arc = MakeBezierArc({center_x, center_y}, {rx, ry}, 0, 2 * std::numbers::pi);
  // Starts a subpath of its own, so no line joins the ellipse to what came before. It can stand
  // among other segments of a path.
  MoveTo(arc[0].x, arc[0].y);
  AddCurves(*mp_impl, arc);
  ClosePath();
}

Element* ElementBuilder::PathEnd() {
  mp_impl->EndPath();
  return mp_impl.get();
}

// An image is an XObject just as a form is, so both take the same way.
Element* ElementBuilder::CreateImage(const Image& image) { return CreateForm(image.GetSDFObj()); }

Element* ElementBuilder::CreateImage(const Image& image, const Common::Matrix2D& matrix) {
  // A copy, since the matrix may be the transform of the element before.
  const Common::Matrix2D placement = matrix;
  Element* const element = CreateImage(image);
  // Only now, because the transform has to go into the state of the new element.
  element->GetGState()->Concat(placement);
  return element;
}

Element* ElementBuilder::CreateImage(const Image& image, double x, double y, double width, double height) {
  // Images fill the unit square, which this matrix stretches over the box. For 200 by 100 at (10,
  // 20), the corner (1, 1) lands on (210, 120).
  return CreateImage(image, {width, 0, 0, height, x, y});
}

Element* ElementBuilder::CreateForm(SDF::Obj* form) {
  NewElement().InitXObjectElement(form, true);
  return mp_impl.get();
}

Element* ElementBuilder::CreateShading(const Shading& shading) {
  NewElement().InitShadingElement(shading.GetSDFObj());
  return mp_impl.get();
}

Element* ElementBuilder::CreateGroupBegin() {
  NewElement().GroupBegin();
  return mp_impl.get();
}

Element* ElementBuilder::CreateGroupEnd() {
  NewElement().GroupEnd();
  return mp_impl.get();
}

}  // namespace flx::PDF
