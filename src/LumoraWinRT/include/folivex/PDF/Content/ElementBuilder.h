#pragma once
#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

namespace folivex::Common {
class Matrix2D;
}
namespace folivex::SDF {
class Obj;
}

namespace folivex::PDF {
class Element;
class Font;
class GState;
class Image;
class PDFDoc;
class Page;
class Shading;

// Makes the elements of new content, for an ElementWriter:
//   auto box = builder->CreateRect(72, 72, 200, 100);
//   box->SetPathFill(true);
//   writer->WriteElement(box);
//
// All elements of a builder show its newest one, so write each before you create the next. What was set in
// the graphics state carries over, but for the transformation.
class ElementBuilder : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.ElementBuilder";
    virtual Ref<ElementBuilder> New() = 0;
  };
  static Ref<ElementBuilder> New() { return Factory<Statics>().New(); }

  // Starts again with a copy of the state. Null, and the state of an element that was read, stand for the
  // default one.
  virtual void Reset(const Ref<GState>& gs = nullptr) = 0;

  // An image fills the unit square, which the matrix or the box places. Write it with WritePlacedElement, or
  // all that follows is moved and scaled as well.
  virtual Ref<Element> CreateImage(const Ref<Image>& image) = 0;
  virtual Ref<Element> CreateImage(const Ref<Image>& image, const Ref<Common::Matrix2D>& matrix) = 0;
  virtual Ref<Element> CreateImage(const Ref<Image>& image, double x, double y, double width,
                                   double height) = 0;

  // What is set between these two ends with the second. Without a first one, that gives an element of type
  // e_null.
  virtual Ref<Element> CreateGroupBegin() = 0;
  virtual Ref<Element> CreateGroupEnd() = 0;

  virtual Ref<Element> CreateShading(const Ref<Shading>& shading) = 0;
  // A form or an image.
  virtual Ref<Element> CreateForm(const Ref<SDF::Obj>& form) = 0;
  // Adds a form to the page's document that shows the page, upright and with its annotations.
  virtual Ref<Element> CreateForm(const Ref<Page>& page) = 0;
  // The same in another document, without the page's form fields.
  virtual Ref<Element> CreateForm(const Ref<Page>& page, const Ref<PDFDoc>& doc) = 0;

  // Text runs follow one another on the line, each from the end of the one before, and characters always from
  // left to right: turn the letters of Hebrew and Arabic around first.
  virtual Ref<Element> CreateTextBegin(const Ref<Font>& font, double font_size) = 0;
  // In the font that was set last.
  virtual Ref<Element> CreateTextBegin() = 0;
  virtual Ref<Element> CreateTextEnd() = 0;
  // For fonts whose codes are single bytes. ASCII characters are codes themselves, and others take that which
  // the font has for them, else "?".
  virtual Ref<Element> CreateTextRun(const String& text, const Ref<Font>& font, double font_size) = 0;
  virtual Ref<Element> CreateTextRun(const String& text) = 0;
  // For fonts whose codes are UTF-16 units, such as those of Font::CreateFromName. Both members give such a
  // font pairs of bytes, and one with codes of single bytes those. The letters of Hindi and its neighbours
  // are joined only in fonts that were chosen by name, not in those from a file.
  virtual Ref<Element> CreateUnicodeTextRun(const String& text) = 0;
  virtual Ref<Element> CreateUnicodeTextRun(const String& text, const Ref<Font>& font, double font_size) = 0;
  // From the start of the line before; without an offset, down by the leading, which is 0 until the graphics
  // state sets it.
  virtual Ref<Element> CreateTextNewLine(double dx, double dy) = 0;
  virtual Ref<Element> CreateTextNewLine() = 0;

  // Say on the element whether the path is filled, stroked or clips. Until Reset, the next paths are filled
  // and stroked alike.
  virtual Ref<Element> CreateRect(double x, double y, double width, double height) = 0;
  virtual Ref<Element> CreateEllipse(double cx, double cy, double rx, double ry) = 0;

  // A free path: begin, add to it, end. Without a MoveTo, it starts at the last point of the path before.
  virtual void PathBegin() = 0;
  virtual Ref<Element> PathEnd() = 0;
  virtual void Rect(double x, double y, double width, double height) = 0;
  virtual void MoveTo(double x, double y) = 0;
  virtual void LineTo(double x, double y) = 0;
  virtual void CurveTo(double cx1, double cy1, double cx2, double cy2, double x2, double y2) = 0;
  // An arc of the ellipse in this box. Angles are in degrees, counterclockwise.
  virtual void ArcTo(double x, double y, double width, double height, double start, double extent) = 0;
  // An arc to a point, of an ellipse with these radii that is turned by `rx` degrees.
  virtual void ArcTo(double xr, double yr, double rx, bool is_large_arc, bool sweep, double end_x,
                     double end_y) = 0;
  virtual void Ellipse(double cx, double cy, double rx, double ry) = 0;
  virtual void ClosePath() = 0;
};

}  // namespace folivex::PDF
