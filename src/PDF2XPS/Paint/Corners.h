#pragma once
#include "PDF/Base/PathData.h"
#include "PDF/Font/GlyphOutline.h"

namespace flx::pdf2xps {

// Where a miter would be longer than its limit, PDF gives the corner a bevel, but XPS cuts only the tip off:
// each peak of a chart would get a spike. Two blunt corners in place of a sharp one look like the bevel.
// Empty when the path has no such corner. The width is that of the pen, in the path's space.
PDF::GlyphOutline BluntSharpCorners(PDF::PathView path, double miter_limit, double width);

}  // namespace flx::pdf2xps
