/*
 * Keeps the quadrilaterals of a text markup and strokes a line along the foot of each. Where there
 * are none, the annotation's rectangle takes their place, both in reading and in drawing.
 */
#include "PDF/Annots/TextMarkup.h"

#include "PDF/Annots/Appearance.h"
#include "PDF/Annots/Entries.h"
#include "PDF/Annots/Points.h"

namespace flx::PDF::Annots {

int TextMarkup::GetQuadPointCount() const { return CountQuads(ANNOT_DICT); }

QuadPoint TextMarkup::GetQuadPoint(int index) const {
  // An index without a quadrilateral gives the rectangle and doesn't throw.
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

void TextMarkup::StrokeFeet(double depth, const std::function<void(Appearance&, const QuadPoint&)>& trace) {
  Appearance appearance(*this);
  const double width = appearance.UsePen();
  appearance.SetOpacity(GetOpacity());
  if (FindQuad(*mp_obj, 0)) {
    for (int i = 0; i < GetQuadPointCount(); ++i) {
      trace(appearance, GetQuadPoint(i));
      appearance.Cover(appearance.Stroke());
    }
  } else {
    // A rectangle that stands for the text must not grow, or the line would sink with each refresh.
    const Rect rect = GetRect();
    // Moves the foot up by the depth and half the pen, so that the stroke stays inside. A height
    // of 10, a depth of 0.1 and a width of 1 give 1.5.
    trace(appearance, ToQuad(rect, {1, 0, 0, 1, 0, width / 2 + depth * (rect.y2 - rect.y1)}));
    appearance.Stroke();
  }
  appearance.Install();
}

}  // namespace flx::PDF::Annots
