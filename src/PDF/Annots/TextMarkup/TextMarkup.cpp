/*
 * Holds what the text markup types share: access to the quadrilaterals and the loop that strokes
 * them. A derived type passes StrokeQuads a function that adds the path for one quadrilateral;
 * pen, opacity, stroking and installing are done here.
 */
#include "PDF/Annots/TextMarkup/TextMarkup.h"

#include "Common/Exception.h"
#include "PDF/Annots/Drawing/Appearance.h"
#include "PDF/Annots/Entries.h"
#include "PDF/Annots/Points.h"

namespace flx::PDF::Annots {

int TextMarkup::GetQuadPointCount() const { return CountQuads(ANNOT_DICT); }

QuadPoint TextMarkup::GetQuadPoint(int index) const {
  if (IsPastQuads(ANNOT_DICT, index)) FLX_CHECK(false, "index out of bounds.");
  const std::optional<QuadPoint> quad = FindQuad(*mp_obj, index);
  return quad ? InOrderAround(*quad) : ToQuad(GetRect());
}

void TextMarkup::SetQuadPoint(int index, const QuadPoint& quad) {
  PutQuad(ANNOT_DICT, index, quad);
  Annot::ExpandRect(GetQuadBBox(quad));
}

void TextMarkup::ChangeRectImpl(const Rect& rect) {
  ResizeWithPoints(SDF::FindArray(&ANNOT_DICT, SDF::e_QuadPoints), rect);
}

// The corners stand in the order that other programs expect.
void TextMarkup::EnsureQuadPoints() {
  if (FindQuad(*mp_obj, 0)) return;
  const QuadPoint corners = ToQuad(GetRect());
  // If the corners run around from the lower left, this stores upper left, upper right, lower
  // left, lower right.
  PutQuad(*mp_obj, 0, {corners[3], corners[2], corners[0], corners[1]});
}

void TextMarkup::StrokeQuads(const std::function<void(Appearance&, const QuadPoint&)>& trace, bool grows) {
  Appearance appearance(*this);
  appearance.UsePen();
  appearance.SetOpacity(GetOpacity());
  EnsureQuadPoints();
  for (int i = 0; i < GetQuadPointCount(); ++i) {
    trace(appearance, GetQuadPoint(i));
    // Stroking one quadrilateral at a time gives the bounds of each drawing for Cover.
    const Rect drawn = appearance.Stroke();
    if (grows) appearance.Cover(drawn);
  }
  appearance.Install();
}

}  // namespace flx::PDF::Annots
