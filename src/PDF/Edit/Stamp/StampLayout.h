#pragma once
#include "PDF/Base/Rect.h"
#include "PDF/Edit/Stamp/Stamper.h"

// The matrices lead to the page as it is shown, cropped and turned, with the origin at its lower left corner.
// Those that place a stamp throw unless they are finite.
namespace flx::PDF::stamper {

struct Size {
  double width, height;
};

Size GetVisibleSize(const Page& page);
Common::Matrix2D GetRotation(const Stamper::Layout& layout);

// Turns, scales and moves the rectangle from the origin to (width, height).
Common::Matrix2D PlaceRectangle(const Stamper::Layout& layout, const Page& page, double width, double height);

// A text comes turned already. The box is what it covers at font size 1.
//
// The size at which its form is written, once for all pages.
double GetInitialFontSize(const Stamper::Layout& layout, const PDFDoc& doc, const Rect& unit_box);
Common::Matrix2D PlaceText(const Stamper::Layout& layout, const Page& page, const Rect& unit_box,
                           double form_font_size);

}  // namespace flx::PDF::stamper
