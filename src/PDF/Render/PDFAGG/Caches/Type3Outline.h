#pragma once
#include "Common/Geometry/Matrix2D.h"
#include "PDF/Font/GlyphOutline.h"

namespace flx::PDF {
class IElementReader;

// Most glyph procedures only paint one small stencil, or fill one path, in the colour of the text. As an
// outline, such a glyph is drawn many times faster, and at its exact position.
//
// Reads the procedure that the reader has entered. The matrix leads from the space of the elements' CTM to
// the outline's. False when the procedure does anything else, or is damaged.
bool TraceType3Outline(IElementReader& reader, const Common::Matrix2D& to_outline, GlyphOutline& outline);

}  // namespace flx::PDF
