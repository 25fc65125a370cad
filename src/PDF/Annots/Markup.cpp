#include "PDF/Annots/Markup.h"

#include "PDF/Annots/AnnotsUtil.h"
#include "PDF/Annots/Entries.h"
#include "PDF/Annots/Points.h"

namespace flx::PDF::Annots {

UString Markup::GetTitle() const { return SDF::GetText(ANNOT_DICT.FindObj(SDF::e_T)); }
void Markup::SetTitle(const UString& title) { ANNOT_DICT.PutText(SDF::e_T, title); }
UString Markup::GetSubject() const { return SDF::GetText(ANNOT_DICT.FindObj("Subj")); }
void Markup::SetSubject(const UString& subject) { ANNOT_DICT.PutText("Subj", subject); }
Date Markup::GetCreationDates() const { return Date(ANNOT_DICT.FindObj(SDF::e_CreationDate)); }
void Markup::SetCreationDates(const Date& date) { PutDate(ANNOT_DICT, SDF::e_CreationDate, date); }
Popup Markup::GetPopup() const { return Popup(ANNOT_DICT.FindObj(SDF::e_Popup)); }
void Markup::SetPopup(const Popup& popup) { PutReference(ANNOT_DICT, SDF::e_Popup, popup.GetSDFObj()); }

double Markup::GetOpacity() const { return GetNumberOr(&ANNOT_DICT, SDF::e_CA, 1); }
void Markup::SetOpacity(double opacity) { ANNOT_DICT.PutNumber(SDF::e_CA, opacity); }

Markup::BorderEffect Markup::GetBorderEffect() const {
  const SDF::Obj* const effect = SDF::FindDict(&ANNOT_DICT, SDF::e_BE);
  return effect && SDF::IsNamed(effect->FindObj(SDF::e_S), "C") ? e_cloudy : e_none;
}

double Markup::GetBorderEffectIntensity() const {
  const SDF::Obj* const effect = SDF::FindDict(&ANNOT_DICT, SDF::e_BE);
  return effect ? SDF::AsNumber(effect->FindObj(SDF::e_I)).value_or(0) : 0;
}

void Markup::SetBorderEffectIntensity(double intensity) {
  const SDF::Obj* const effect = ANNOT_DICT.FindObj(SDF::e_BE);
  if (!effect || effect->IsDict()) FindOrPutDict(*mp_obj, SDF::e_BE).PutNumber(SDF::e_I, intensity);
}

ColorPt Markup::GetInteriorColor() const { return Annots::GetColor(&ANNOT_DICT, SDF::e_IC); }
int Markup::GetInteriorColorCompNum() const { return Annots::GetColorCompNum(&ANNOT_DICT, SDF::e_IC); }
ColorSpace Markup::GetInteriorColorSpace() const {
  return DeviceColorSpaceForCount(GetInteriorColorCompNum());
}
void Markup::SetInteriorColor(const ColorPt& color, int comp_num) {
  PutColor(ANNOT_DICT, SDF::e_IC, color, comp_num);
}

Rect Markup::GetContentRect() const {
  const Rect rect = GetRect(), padding(mp_obj->FindObj(SDF::e_RD));
  return Normalized({rect.x1 + padding.x1, rect.y1 + padding.y1, rect.x2 - padding.x2, rect.y2 - padding.y2});
}

void Markup::SetContentRect(const Rect& inner) {
  const Rect content = Normalized(inner);
  Annot::ExpandRect(content);
  const Rect rect = GetRect();
  mp_obj->PutRect(SDF::e_RD, content.x1 - rect.x1, content.y1 - rect.y1, rect.x2 - content.x2,
                  rect.y2 - content.y2);
}

Rect Markup::GetPadding() const { return IsValid() ? Rect(mp_obj->FindObj(SDF::e_RD)) : Rect(); }

void Markup::SetPadding(const Rect& padding) {
  if (IsValid()) PutRect(*mp_obj, SDF::e_RD, padding);
}

void Markup::ChangeRectImpl(const Rect& rect) {
  const Rect content = GetContentRect().Transform(GetResizeMatrix(GetRect(), Normalized(rect)));
  SetRect(rect);
  if (mp_obj->FindObj(SDF::e_RD)) SetContentRect(content);
}

void Markup::ResizeWithPoints(SDF::Obj* points, const Rect& rect) {
  const Common::Matrix2D matrix = GetResizeMatrix(GetRect(), Normalized(rect));
  Markup::ChangeRectImpl(rect);
  MapPoints(points, matrix, *this);
}

Common::Matrix2D Markup::ResizeStroke(const Rect& rect) {
  const Rect old_rect = GetRect();
  Markup::ChangeRectImpl(rect);
  return FitStrokeToResize(*this, old_rect, Normalized(rect));
}

void Markup::ExpandRect(const Rect& rect) {
  const Rect content = GetContentRect();
  Annot::ExpandRect(rect);
  if (mp_obj->FindObj(SDF::e_RD)) SetContentRect(content);
}

}  // namespace flx::PDF::Annots
