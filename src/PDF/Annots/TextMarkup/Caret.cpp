/*
 * Draws a caret and, for the symbol P, a paragraph sign to the lower right of it. The sign needs
 * room, so a refresh enlarges the rectangle and records the addition in the padding. The next
 * refresh uses that padding to find the caret's own box again, which keeps the rectangle from
 * growing each time.
 */
#include "PDF/Annots/TextMarkup/Caret.h"

#include <string_view>

#include "PDF/Annots/Drawing/Appearance.h"
#include "PDF/Annots/Entries.h"

namespace flx::PDF::Annots {

namespace {

constexpr double s_padding = 0.5, s_sign_width = 10, s_sign_height = 15;

// Without the room that an earlier refresh has added for the sign, and large enough to be seen.
Rect GetCaretBox(const Caret& caret) {
  Rect box = caret.GetRect();
  // Only the sign makes these two sides larger than s_padding here. A box of (0, 0, 10, 10) is
  // stored as (0, -15, 20, 10) with it; taking off the padding and adding 0.5 all round gives the
  // first box back.
  if (const Rect padding = caret.GetPadding(); padding.y1 > s_padding && padding.x2 > s_padding) {
    box = caret.GetContentRect();
    box.Inflate(s_padding);
  }
  // A box of 1 by 1 becomes 5 by 5, which is large enough not to grow again.
  if (box.x2 - box.x1 < 1.99 || box.y2 - box.y1 < 1.99) box.Inflate(2);
  return box;
}

// Its sides are quarters of ellipses around the upper corners.
void DrawCaret(Appearance& appearance, const Rect& box) {
  // Doubling the height puts the centres of the ellipses at the upper corners. In a box of (0, 0,
  // 10, 8) the arcs go from (0, 0) to the tip at (5, 8) and down to (10, 0).
  const double rx = (box.x2 - box.x1) / 2, top = box.y2 + (box.y2 - box.y1);
  appearance.GetState().SetLineWidth(0.5);
  appearance.MoveTo({box.x1, box.y1});
  appearance.ArcTo({box.x1 - rx, box.y1, box.x1 + rx, top}, -90, 90);
  appearance.ArcTo({box.x2 - rx, box.y1, box.x2 + rx, top}, 180, 90);
  appearance.ClosePath();
  appearance.Paint(true, true);
}

void DrawParagraphSign(Appearance& appearance, double right, double bottom) {
  const double top = bottom + s_sign_height;
  appearance.GetState().SetLineWidth(1);
  appearance.AddPolyline({{{right - 1, bottom}, Point{right - 1, top}}});
  appearance.Stroke();
  appearance.AddPolyline({{{right, top}, {right - 4, top}, {right - 4, bottom}}});
  appearance.Stroke();
  appearance.MoveTo({right - 4, top});
  // The left half of a circle, filled as the bowl of the sign; it reaches 7.5 to the left, within
  // s_sign_width.
  appearance.ArcTo({right - 7.5, top - 5.5, right - 1.5, top + 0.5}, 90, 180);
  appearance.Fill();
}

}  // namespace

Caret Caret::Create(SDF::SDFDoc& doc, const Rect& rect) {
  return Caret(Annot::Create(doc, e_Caret, rect).GetSDFObj());
}

const char* Caret::GetSymbol() const { return GetNameOr(&ANNOT_DICT, "Sy", "None"); }
void Caret::SetSymbol(const char* symbol) { ANNOT_DICT.PutName("Sy", symbol); }

void Caret::RefreshAppearanceImpl() {
  if (!IsValid()) return;
  Appearance appearance(*this);
  for (const GState::Side side : {GState::e_stroke, GState::e_fill})
    appearance.SetColor(side, GetColor(), GetColorCompNum());
  appearance.SetOpacity(GetOpacity());

  Rect rect = GetCaretBox(*this), content = rect, padding(s_padding, s_padding, s_padding, s_padding);
  content.Inflate(-s_padding);
  DrawCaret(appearance, content);
  if (GetSymbol() == std::string_view("P")) {
    rect.x2 += s_sign_width;
    rect.y1 -= s_sign_height;
    padding.x2 += s_sign_width;
    padding.y1 += s_sign_height;
    DrawParagraphSign(appearance, rect.x2, rect.y1);
  }
  // Rectangle and padding must change together, as GetCaretBox works back from both.
  SetRect(rect);
  SetPadding(padding);
  appearance.Install();
}

}  // namespace flx::PDF::Annots
