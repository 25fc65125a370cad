/*
 * Draws a line along the side between the first two corners of each quadrilateral. A new underline
 * is red.
 */
#include "PDF/Annots/Drawing/Appearance.h"
#include "PDF/Annots/Entries.h"
#include "PDF/Annots/TextMarkup/TextMarkup.h"

namespace flx::PDF::Annots {

Underline Underline::Create(SDF::SDFDoc& doc, const Rect& rect) {
  Underline annot(Annot::Create(doc, e_Underline, rect).GetSDFObj());
  annot.SetColor(ColorPt(1, 0, 0));
  return annot;
}

void Underline::RefreshAppearanceImpl() {
  ANNOT_DICT;
  const auto trace = [](Appearance& appearance, const QuadPoint& quad) {
    appearance.AddPolyline({quad.data(), 2});
  };
  // Half of the line's width falls outside the quadrilateral, so the rectangle must grow.
  StrokeQuads(trace, /*grows=*/true);
}

}  // namespace flx::PDF::Annots
