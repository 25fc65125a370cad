/*
 * Strikes each quadrilateral through with one line along its middle.
 */
#include "Common/Geometry/PointMath.h"
#include "PDF/Annots/Drawing/Appearance.h"
#include "PDF/Annots/TextMarkup/TextMarkup.h"

namespace flx::PDF::Annots {

StrikeOut StrikeOut::Create(SDF::SDFDoc& doc, const Rect& rect) {
  return StrikeOut(Annot::Create(doc, e_StrikeOut, rect).GetSDFObj());
}

void StrikeOut::RefreshAppearanceImpl() {
  const auto trace = [](Appearance& appearance, const QuadPoint& quad) {
    // GetQuadPoint gives the corners in order around, so 0 and 3 share a side, as do 1 and 2.
    appearance.MoveTo(Lerp(quad[0], quad[3], 0.5));
    appearance.LineTo(Lerp(quad[1], quad[2], 0.5));
  };
  if (IsValid()) StrokeQuads(trace, /*grows=*/false);
}

}  // namespace flx::PDF::Annots
