#pragma once
#include "PDF/Base/ColorPt.h"
#include "PDF/Text/Search/Highlights.h"

namespace flx::PDF {

// Adds a cyan highlight annotation for each stretch of a line.
void AddHighlightAnnotations(PDFDoc& doc, const Highlights& highlights);
// The same for a file that Highlights::Save wrote.
void AddHighlightAnnotations(PDFDoc& doc, const UString& highlight_file);

// A form that multiplies the rectangle with an RGB colour.
SDF::Obj* CreateHighlightAppearance(PDFDoc& doc, const Rect& rect, const ColorPt& color);

}  // namespace flx::PDF
