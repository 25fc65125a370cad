/*
 * Keeps a redaction's settings in its dictionary and draws the marker that shows where it is.
 * Getters and setters work on the dictionary directly, with no copy to keep in step. The marker is
 * drawn from the rectangle, colour and opacity alone; the quadrilaterals and the overlay entries
 * have no part in it.
 */
#include "PDF/Annots/TextMarkup/Redaction.h"

#include "Common/Exception.h"
#include "PDF/Annots/Drawing/Appearance.h"
#include "PDF/Annots/Entries.h"
#include "PDF/Annots/Points.h"

template <>
std::span<const flx::EnumName> flx::EnumNames<flx::PDF::Annots::Redaction::QuadForm>() {
  using enum PDF::Annots::Redaction::QuadForm;
  static constexpr EnumName names[] = {{e_LeftJustified, "Left-justified"},
                                       {e_Centered, "Centered"},
                                       {e_RightJustified, "Right-justified"},
                                       {e_None, "None"}};
  return names;
}

namespace flx::PDF::Annots {

Redaction Redaction::Create(SDF::SDFDoc& doc, const Rect& rect) {
  return Redaction(Annot::Create(doc, e_Redact, rect).GetSDFObj());
}

int Redaction::GetQuadPointCount() const { return CountQuads(ANNOT_DICT); }
QuadPoint Redaction::GetQuadPoint(int index) const {
  if (IsPastQuads(ANNOT_DICT, index)) FLX_CHECK(false, "index out of bounds.");
  // An index within the count can still find nothing stored, as with index 0 when there are no
  // quadrilaterals. Stored corners come back in the file's order, which TextMarkup would change.
  const std::optional<QuadPoint> quad = FindQuad(*mp_obj, index);
  return quad ? *quad : ToQuad(GetRect());
}
void Redaction::SetQuadPoint(int index, const QuadPoint& quad) { PutQuad(ANNOT_DICT, index, quad); }
SDF::Obj* Redaction::GetAppFormXO() const { return ANNOT_DICT.FindObj("RO"); }
void Redaction::SetAppFormXO(SDF::Obj* form) { PutOrErase(ANNOT_DICT, "RO", form); }
UString Redaction::GetOverlayText() const { return SDF::GetText(ANNOT_DICT.FindObj(SDF::e_OverlayText)); }
void Redaction::SetOverlayText(const UString& text) { ANNOT_DICT.PutText(SDF::e_OverlayText, text); }
bool Redaction::GetUseRepeat() const { return GetBoolOr(&ANNOT_DICT, "Repeat", false); }
void Redaction::SetUseRepeat(bool repeats) { ANNOT_DICT.PutBool("Repeat", repeats); }
UString Redaction::GetOverlayTextAppearance() const { return SDF::GetText(ANNOT_DICT.FindObj(SDF::e_DA)); }
void Redaction::SetOverlayTextAppearance(const UString& appearance) {
  ANNOT_DICT.PutText(SDF::e_DA, appearance);
}

// The standard has a number here, some files a name.
Redaction::QuadForm Redaction::GetQuadForm() const {
  const SDF::Obj* const value = ANNOT_DICT.FindObj(SDF::e_Q);
  if (!value) return e_None;
  if (!value->IsNumber()) return SimpleEnumMapper<QuadForm>::GetType(value->GetName());
  const int number = SDF::GetInteger(value);
  // 0, 1 and 2 are the enum's own values. Others, such as -1 or 3, count as no alignment.
  return number >= 0 && number < e_None ? static_cast<QuadForm>(number) : e_None;
}

void Redaction::SetQuadForm(QuadForm alignment) {
  // e_None has no number in the file: it erases the entry, and GetQuadForm reads a missing entry
  // as e_None again.
  if (alignment < 0 || alignment >= e_None) return ANNOT_DICT.Erase(SDF::e_Q);
  ANNOT_DICT.PutNumber(SDF::e_Q, alignment);
}

void Redaction::RefreshAppearanceImpl() {
  if (!IsValid()) return;
  Rect box = GetRect();
  box.Inflate(-0.5);
  Appearance appearance(*this);
  // Moving each edge in by 0.5 turns a very narrow box inside out: from 10 to 10.6 becomes from
  // 10.5 to 10.1. Normalized puts the edges back in order.
  appearance.AddRect(Normalized(box));
  appearance.PaintTinted(GetColorCompNum() > 0 ? GetColorAsRGB() : ColorPt(1, 0, 0), ColorPt(0, 0, 0),
                         GetOpacity());
  appearance.Install();
}

void Redaction::ChangeRectImpl(const Rect& rect) {
  // The quadrilaterals go along with the new rectangle, or they would still mark the old place.
  ResizeWithPoints(SDF::FindArray(&ANNOT_DICT, SDF::e_QuadPoints), rect);
}

}  // namespace flx::PDF::Annots
