#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

#include "PDF/Content/Element.h"

namespace flx::PDF {
class ElementBuilderImpl;
class Image;
class Page;

// Makes the elements of new content, for an ElementWriter:
//
//   Element* box = builder.CreateRect(72, 72, 200, 100);
//   box->SetPathFill(true);
//   writer.WriteElement(box);
//
// All operations return the builder's one element, so write it before you create the next. The graphics
// state, the text position and the flags of paths carry over from one to the next; the transform doesn't. A
// builder serves one thread at a time.
class ElementBuilder {
public:
  ElementBuilder();
  ~ElementBuilder();
  // Starts again in a copy of the state. Null, and the state of an overlay, stand for the default one.
  void Reset(const GState* state = nullptr);

  // --- Text. Runs go on where the one before ended, and throw "Bad font" while no font is set.

  Element* CreateTextBegin();
  Element* CreateTextBegin(const Font& font, double size);
  Element* CreateTextEnd();
  // The bytes are the font's character codes.
  Element* CreateTextRun(std::span<const std::uint8_t> codes);
  Element* CreateTextRun(std::span<const std::uint8_t> codes, const Font& font, double size);
  Element* CreateTextRun(std::string_view codes);
  Element* CreateTextRun(std::string_view codes, const Font& font, double size);
  // In the current font and size. `font` only chooses the codes: the low byte of each unit if it is simple,
  // else the units themselves.
  Element* CreateTextRun(const UString& text, const Font& font);
  // For fonts whose codes are UTF-16 units. Those that the kit makes for any text have one code for each
  // character above U+FFFF, and those chosen by name also for letters that are joined, as in Hindi.
  Element* CreateUnicodeTextRun(std::u16string_view text);
  Element* CreateUnicodeTextRun(std::u16string_view text, const Font& font, double size);
  // From the start of the line before; without an offset, down by the leading.
  Element* CreateTextNewLine(double dx, double dy);
  Element* CreateTextNewLine();

  // --- Paths. Say on the element whether it is filled, stroked or clips.

  Element* CreateRect(double x, double y, double width, double height);
  Element* CreateEllipse(double center_x, double center_y, double rx, double ry);
  // The types are those of PathSegmentType. Nothing checks that they agree with the points.
  Element* CreatePath(std::span<const double> points, std::span<const std::uint8_t> types);

  void PathBegin();
  void MoveTo(double x, double y);
  void LineTo(double x, double y);
  void CurveTo(double x1, double y1, double x2, double y2, double x3, double y3);
  void Rect(double x, double y, double width, double height);
  // A line to, and an arc of, the ellipse in this box. Angles are in degrees, counterclockwise.
  void PathArcTo(double x, double y, double width, double height, double start, double sweep);
  // An arc from the current point to (x, y) as in SVG, but with the rotation in radians.
  void PathArcToEndpoint(double rx, double ry, double rotation, bool large_arc, bool sweep, double x,
                         double y);
  // A closed subpath of its own.
  void PathEllipse(double center_x, double center_y, double rx, double ry);
  void ClosePath();
  Element* PathEnd();

  // --- Objects of the document. They throw "Bad xobj" for an empty handle.

  // An image fills the unit square, which the matrix or the box places.
  Element* CreateImage(const Image& image);
  Element* CreateImage(const Image& image, const Common::Matrix2D& matrix);
  Element* CreateImage(const Image& image, double x, double y, double width, double height);
  // The stream's /Subtype decides: an image gives an image element, and PostScript an element of type e_null.
  Element* CreateForm(SDF::Obj* form);
  // Adds a form to the page's document that shows the page upright, with its annotations, and with the lower
  // left corner of its crop box at the origin.
  Element* CreateForm(const Page& page);
  Element* CreateShading(const Shading& shading);

  // --- Groups: what is set between the two ends with the group.

  Element* CreateGroupBegin();
  // Of type e_null when no group is open.
  Element* CreateGroupEnd();

  // For DAParser, and for whoever needs the other content operators.
  ElementBuilderImpl& GetImpl() { return *mp_impl; }

private:
  // Finishes the element before.
  ElementBuilderImpl& NewElement();

  std::unique_ptr<ElementBuilderImpl> mp_impl;
};

}  // namespace flx::PDF
