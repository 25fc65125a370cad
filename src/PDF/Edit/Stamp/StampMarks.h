#pragma once

namespace flx::SDF {
class Obj;
}

namespace flx::PDF {
class PageSet;
class PDFDoc;
}  // namespace flx::PDF

// What tells stamps from other content, so that they can be found and removed.
namespace flx::PDF::stamper {

// For the content stream that draws a stamp, and for its layer.
void MarkAsStamp(SDF::Obj& dict);
void MarkXObject(SDF::Obj& xobject);
// Puts the XObject into a new layer of its document.
void AddWatermarkOptionalContent(PDFDoc& pdf, SDF::Obj& xobject, bool show_on_screen, bool show_on_print);

bool HasStamps(const PDFDoc& doc, const PageSet& pages);
void DeleteStamps(PDFDoc& doc, const PageSet& pages);

}  // namespace flx::PDF::stamper
