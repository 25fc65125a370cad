#include "PDF/Annots/Interactive/Widget.h"

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "PDF/Annots/AnnotsUtil.h"
#include "PDF/Annots/Entries.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"

namespace flx::PDF::Annots {

namespace {

void CheckDict(const SDF::Obj* an_obj) {
  if (an_obj && an_obj->IsDict()) return;
  throw Common::Exception("an_obj && an_obj->IsDict()", __LINE__, __FILE__,
                          "flx::PDF::Annots::annotdetail::GetMKDict", "operation on invalid object");
}

// The dictionaries of the looks and of the icon's fit: those that find give null, those that get make one.

const SDF::Obj* FindMKDict(const SDF::Obj* annot) {
  CheckDict(annot);
  return SDF::FindDict(annot, SDF::e_MK);
}

SDF::Obj& GetMKDict(SDF::Obj* annot) {
  CheckDict(annot);
  return FindOrPutDict(*annot, SDF::e_MK);
}

SDF::Obj* FindInMK(const SDF::Obj* annot, const SDF::Name& key) {
  const SDF::Obj* const looks = FindMKDict(annot);
  return looks ? looks->FindObj(key) : nullptr;
}

const SDF::Obj* FindIconFitDict(const SDF::Obj* annot) { return SDF::FindDict(FindMKDict(annot), SDF::e_IF); }
SDF::Obj& GetIconFitDict(SDF::Obj* annot) { return FindOrPutDict(GetMKDict(annot), SDF::e_IF); }

Point GetIconFitAlignment(const SDF::Obj* annot) {
  const std::vector<double> shares = ReadNumberArray(SDF::FindArray(FindIconFitDict(annot), SDF::e_A));
  return shares.size() == 2 ? Point{shares[0], shares[1]} : Point{0.5, 0.5};
}

void SetIconFitAlignment(SDF::Obj* annot, const Point& shares) {
  AppendNumbers(*GetIconFitDict(annot).PutArray(SDF::e_A), {{shares.x, shares.y}});
}

// For a change: pictures of states are drawn anew only after one.
SDF::Obj& ChangeLooks(SDF::Obj* annot) {
  SDF::Obj& looks = GetMKDict(annot);
  if (acroforms::FindOnStateName(annot)) annot->PutBool(s_new_looks_key, true);
  return looks;
}

constexpr LetterCodes s_highlighting_modes = {"NIOPT", Widget::e_invert};
constexpr LetterCodes s_scale_conditions = {"ABSN", Widget::e_always};
constexpr LetterCodes s_scale_types = {"AP", Widget::e_proportional};

}  // namespace

Widget Widget::Create(SDF::SDFDoc& doc, const Rect& rect, Field field) {
  if (!field.GetSDFObj()) return Widget(Annot::Create(doc, e_Widget, rect).GetSDFObj());
  FLX_CHECK(field.GetSDFObj()->GetDoc() == &doc, "Objects cannot belong to different documents");
  if (field.GetSDFObj()->FindObj(SDF::e_Subtype))
    field = acroforms::InteractiveFieldCreate(doc, field.GetName(), field.GetType());
  field.GetSDFObj()->PutName(SDF::e_Subtype, SDF::e_Widget);
  PutRect(*field.GetSDFObj(), SDF::e_Rect, rect);
  Widget widget(field.GetSDFObj());
  // As for any other annotation, but for what the field was given already.
  if (!field.GetSDFObj()->FindObj(SDF::e_F)) widget.SetFlag(e_print, true);
  // A radio button's value names its on state. Only the appearances keep that name once it is off.
  const SDF::Obj* const state = field.GetSDFObj()->FindObj(SDF::e_AS);
  if (state && field.GetType() == Field::e_radio && !acroforms::IsOffStateName(state->GetName()))
    widget.RefreshAppearance(true);
  return widget;
}

Field Widget::GetField() const { return Field(&ANNOT_DICT); }

Widget::HighlightingMode Widget::GetHighlightingMode() const {
  return static_cast<HighlightingMode>(s_highlighting_modes.Read(&ANNOT_DICT, SDF::e_H));
}

void Widget::SetHighlightingMode(HighlightingMode mode) {
  s_highlighting_modes.Write(ANNOT_DICT, SDF::e_H, mode);
}
Action Widget::GetAction() const { return Action(ANNOT_DICT.FindObj(SDF::e_A)); }
void Widget::SetAction(const Action& action) { PutOrErase(ANNOT_DICT, SDF::e_A, action.GetSDFObj()); }
SDF::Obj* Widget::GetTriggerAction() const { return ANNOT_DICT.FindObj(SDF::e_AA); }
void Widget::SetTriggerAction(SDF::Obj* actions) { PutOrErase(ANNOT_DICT, SDF::e_AA, actions); }
UString Widget::GetDefaultAppearance() const { return SDF::GetText(ANNOT_DICT.FindObj(SDF::e_DA)); }

ColorPt Widget::GetBorderColor() const { return Annots::GetColor(FindMKDict(mp_obj), SDF::e_BC); }
int Widget::GetBorderColorCompNum() const { return Annots::GetColorCompNum(FindMKDict(mp_obj), SDF::e_BC); }
void Widget::SetBorderColor(const ColorPt& color, int comp_num) {
  PutColor(ChangeLooks(mp_obj), SDF::e_BC, color, comp_num);
}
ColorPt Widget::GetBackgroundColor() const { return Annots::GetColor(FindMKDict(mp_obj), SDF::e_BG); }
int Widget::GetBackgroundColorCompNum() const {
  return Annots::GetColorCompNum(FindMKDict(mp_obj), SDF::e_BG);
}
void Widget::SetBackgroundColor(const ColorPt& color, int comp_num) {
  PutColor(ChangeLooks(mp_obj), SDF::e_BG, color, comp_num);
}

UString Widget::GetNormalCaption() const { return SDF::GetText(FindInMK(mp_obj, SDF::e_CA)); }
void Widget::SetNormalCaption(const UString& caption) { ChangeLooks(mp_obj).PutText(SDF::e_CA, caption); }
UString Widget::GetRolloverCaption() const { return SDF::GetText(FindInMK(mp_obj, SDF::e_RC)); }
void Widget::SetRolloverCaption(const UString& caption) { GetMKDict(mp_obj).PutText(SDF::e_RC, caption); }
UString Widget::GetDownCaption() const { return SDF::GetText(FindInMK(mp_obj, SDF::e_AC)); }
void Widget::SetDownCaption(const UString& caption) { GetMKDict(mp_obj).PutText(SDF::e_AC, caption); }

SDF::Obj* Widget::GetNormalIcon() const { return FindInMK(mp_obj, SDF::e_I); }
void Widget::SetNormalIcon(SDF::Obj* icon) { PutOrErase(GetMKDict(mp_obj), SDF::e_I, icon); }
SDF::Obj* Widget::GetRolloverIcon() const { return FindInMK(mp_obj, "RI"); }
void Widget::SetRolloverIcon(SDF::Obj* icon) { PutOrErase(GetMKDict(mp_obj), "RI", icon); }
SDF::Obj* Widget::GetDownIcon() const { return FindInMK(mp_obj, SDF::e_IX); }
void Widget::SetDownIcon(SDF::Obj* icon) { PutOrErase(GetMKDict(mp_obj), SDF::e_IX, icon); }

int Widget::GetTextPosition() const {
  return Common::SaturatedInteger<int>(SDF::AsNumber(FindInMK(mp_obj, "TP")).value_or(0));
}
void Widget::SetTextPosition(int position) { GetMKDict(mp_obj).PutNumber("TP", position); }
int Widget::GetRotation() const { return GetIntegerOr(FindMKDict(mp_obj), SDF::e_R, 0); }
void Widget::SetRotation(int degrees) { ChangeLooks(mp_obj).PutNumber(SDF::e_R, degrees); }

Widget::ScaleCondition Widget::GetIconScaleCondition() const {
  return static_cast<ScaleCondition>(s_scale_conditions.Read(FindIconFitDict(mp_obj), "SW"));
}

void Widget::SetIconScaleCondition(ScaleCondition condition) {
  s_scale_conditions.Write(GetIconFitDict(mp_obj), "SW", condition);
}

Widget::ScaleType Widget::GetIconScaleType() const {
  return static_cast<ScaleType>(s_scale_types.Read(FindIconFitDict(mp_obj), SDF::e_S));
}

void Widget::SetIconScaleType(ScaleType type) { s_scale_types.Write(GetIconFitDict(mp_obj), SDF::e_S, type); }
double Widget::GetIconHorizontalLeftover() const { return GetIconFitAlignment(mp_obj).x; }
void Widget::SetIconHorizontalLeftover(double share) {
  SetIconFitAlignment(mp_obj, {share, GetIconVerticalLeftover()});
}
double Widget::GetIconVerticalLeftover() const { return GetIconFitAlignment(mp_obj).y; }
void Widget::SetIconVerticalLeftover(double share) {
  SetIconFitAlignment(mp_obj, {GetIconHorizontalLeftover(), share});
}
bool Widget::GetIconFitToBounds() const { return GetBoolOr(FindIconFitDict(mp_obj), SDF::e_FB, false); }
void Widget::SetIconFitToBounds(bool fits) { GetIconFitDict(mp_obj).PutBool(SDF::e_FB, fits); }

}  // namespace flx::PDF::Annots
