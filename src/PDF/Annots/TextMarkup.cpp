#include "PDF/Annots/TextMarkup.h"

#include "PDF/Annots/Entries.h"
#include "PDF/Annots/Points.h"

namespace flx::PDF::Annots {

int TextMarkup::GetQuadPointCount() const { return CountQuads(ANNOT_DICT); }

QuadPoint TextMarkup::GetQuadPoint(int index) const {
  const std::optional<QuadPoint> quad = FindQuad(ANNOT_DICT, index);
  return quad ? InOrderAround(*quad) : ToQuad(GetRect());
}

void TextMarkup::SetQuadPoint(int index, const QuadPoint& quad) {
  PutQuad(ANNOT_DICT, index, quad);
  Annot::ExpandRect(GetQuadBBox(quad));
}

void TextMarkup::ChangeRectImpl(const Rect& rect) {
  ResizeWithPoints(SDF::FindArray(&ANNOT_DICT, SDF::e_QuadPoints), rect);
}

Highlight Highlight::Create(SDF::SDFDoc& doc, const Rect& rect) {
  Highlight annot(Annot::Create(doc, e_Highlight, rect).GetSDFObj());
  // The order that other programs expect.
  const QuadPoint corners = ToQuad(annot.GetRect());
  annot.SetQuadPoint(0, {corners[3], corners[2], corners[0], corners[1]});
  return annot;
}

Underline Underline::Create(SDF::SDFDoc& doc, const Rect& rect) {
  Underline annot(Annot::Create(doc, e_Underline, rect).GetSDFObj());
  annot.SetColor(ColorPt(1, 0, 0));
  return annot;
}

Squiggly Squiggly::Create(SDF::SDFDoc& doc, const Rect& rect) {
  return Squiggly(Annot::Create(doc, e_Squiggly, rect).GetSDFObj());
}

StrikeOut StrikeOut::Create(SDF::SDFDoc& doc, const Rect& rect) {
  return StrikeOut(Annot::Create(doc, e_StrikeOut, rect).GetSDFObj());
}

}  // namespace flx::PDF::Annots
