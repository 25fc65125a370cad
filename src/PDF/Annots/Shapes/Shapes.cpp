#include "PDF/Annots/Shapes/Shapes.h"

#include <algorithm>

#include "PDF/Annots/Drawing/Appearance.h"
#include "SDF/Values.h"

namespace flx::PDF::Annots {

namespace {

// Without padding the border lies inside the rectangle, which grows if it is too small for that.
Rect PlaceOutline(const Markup& shape, double border_width, Appearance& appearance) {
  Rect outline = shape.GetContentRect();
  if (!outline.IsEqual(shape.GetRect())) return outline;
  // One that has grown around a line is as wide as the border, but for rounding.
  if (border_width < std::min(outline.x2 - outline.x1, outline.y2 - outline.y1) + 1e-9) {
    outline.Inflate(-border_width / 2);
  } else {
    Rect grown = outline;
    grown.Inflate(border_width / 2);
    appearance.Cover(grown);
  }
  return outline;
}

void DrawShape(Markup& shape, bool is_round) {
  if (!shape.IsValid()) return;
  Appearance appearance(shape);
  const double width = appearance.UsePen();
  const bool is_filled = appearance.UseInteriorColor(shape);
  appearance.SetOpacity(shape.GetOpacity());
  // The text of an area that is marked so must show through.
  if (SDF::IsNamed(shape.GetSDFObj()->FindObj("IT"), "AreaHighlight"))
    appearance.GetState().SetBlendMode(GState::e_bl_multiply);
  const Rect outline = PlaceOutline(shape, width, appearance);
  is_round ? appearance.AddEllipse(outline) : appearance.AddRect(outline);
  appearance.Paint(width > 0 && shape.GetColorCompNum() > 0, is_filled);
  appearance.Install();
}

}  // namespace

Square Square::Create(SDF::SDFDoc& doc, const Rect& rect) {
  Square annot(Annot::Create(doc, e_Square, rect).GetSDFObj());
  annot.SetColor(ColorPt(1, 0, 0));
  return annot;
}

void Square::RefreshAppearanceImpl() { DrawShape(*this, false); }

Circle Circle::Create(SDF::SDFDoc& doc, const Rect& rect) {
  Circle annot(Annot::Create(doc, e_Circle, rect).GetSDFObj());
  annot.SetColor(ColorPt(1, 0, 0));
  return annot;
}

void Circle::RefreshAppearanceImpl() { DrawShape(*this, true); }

}  // namespace flx::PDF::Annots
