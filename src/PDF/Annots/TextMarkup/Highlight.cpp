/*
 * Fills each quadrilateral with the annotation's colour in multiply mode, which darkens what lies
 * beneath instead of hiding it, so the text stays readable. Creation already stores the rectangle
 * as the first quadrilateral; a refresh does so only if there is none.
 */
#include "PDF/Annots/Drawing/Appearance.h"
#include "PDF/Annots/Entries.h"
#include "PDF/Annots/TextMarkup/TextMarkup.h"

namespace flx::PDF::Annots {

Highlight Highlight::Create(SDF::SDFDoc& doc, const Rect& rect) {
  Highlight annot(Annot::Create(doc, e_Highlight, rect).GetSDFObj());
  annot.EnsureQuadPoints();
  return annot;
}

void Highlight::RefreshAppearanceImpl() {
  const int comp_num = Annots::GetColorCompNum(&ANNOT_DICT, SDF::e_C);
  Appearance appearance(*this);
  // Without stored components, yellow stands in and counts as three components.
  appearance.SetColor(GState::e_fill, comp_num > 0 ? GetColor() : ColorPt(1, 1, 0),
                      comp_num > 0 ? comp_num : 3);
  appearance.SetOpacity(GetOpacity());
  appearance.GetState().SetBlendMode(GState::e_bl_multiply);
  EnsureQuadPoints();
  for (int i = 0; i < GetQuadPointCount(); ++i) {
    const QuadPoint quad = GetQuadPoint(i);
    appearance.AddPolygon(quad);
    appearance.Fill();
    // Some programs write any rectangle. What lies outside of it would be lost.
    if (Rect common; !common.IntersectRect(GetRect(), GetQuadBBox(quad))) appearance.Cover(GetQuadBBox(quad));
  }
  appearance.Install();
}

}  // namespace flx::PDF::Annots
