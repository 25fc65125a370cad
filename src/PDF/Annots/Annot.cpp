#include "PDF/Annots/Annot.h"

#include <algorithm>

#include "Common/Exception.h"
#include "PDF/Annots/AnnotFactory.h"
#include "PDF/Annots/AnnotsUtil.h"
#include "PDF/Annots/Entries.h"
#include "PDF/Annots/Flatten.h"
#include "PDF/Annots/Markup.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"
#include "SDF/SDFDoc.h"

namespace flx {

template <>
std::span<const EnumName> EnumNames<PDF::Annot::Type>() {
  using PDF::Annot;
  static constexpr EnumName names[] = {
      {Annot::e_Text, "Text"},
      {Annot::e_Link, "Link"},
      {Annot::e_FreeText, "FreeText"},
      {Annot::e_Line, "Line"},
      {Annot::e_Square, "Square"},
      {Annot::e_Circle, "Circle"},
      {Annot::e_Polygon, "Polygon"},
      {Annot::e_Polyline, "PolyLine"},
      {Annot::e_Highlight, "Highlight"},
      {Annot::e_Underline, "Underline"},
      {Annot::e_Squiggly, "Squiggly"},
      {Annot::e_StrikeOut, "StrikeOut"},
      {Annot::e_Stamp, "Stamp"},
      {Annot::e_Caret, "Caret"},
      {Annot::e_Ink, "Ink"},
      {Annot::e_Popup, "Popup"},
      {Annot::e_FileAttachment, "FileAttachment"},
      {Annot::e_Sound, "Sound"},
      {Annot::e_Movie, "Movie"},
      {Annot::e_Widget, "Widget"},
      {Annot::e_Screen, "Screen"},
      {Annot::e_PrinterMark, "PrinterMark"},
      {Annot::e_TrapNet, "TrapNet"},
      {Annot::e_Watermark, "Watermark"},
      {Annot::e_3D, "3D"},
      {Annot::e_Redact, "Redact"},
      {Annot::e_Projection, "Projection"},
      {Annot::e_RichMedia, "RichMedia"},
      {Annot::e_Unknown, "Unknown"},
  };
  return names;
}

}  // namespace flx

namespace flx::PDF {

using SDF::Obj;

namespace {

constexpr int s_max_popup_chain = 32;
constexpr Annots::LetterCodes s_border_styles = {"SDBIU", Annot::BorderStyle::e_solid};

// Marks an annotation without a page whose picture was drawn for one that isn't turned.
constexpr char s_upright_key[] = "__folivex_upright";

std::uint32_t GetFlags(const Obj& annot) { return Annots::GetIntegerOr(&annot, SDF::e_F, 0); }

SDF::StdName GetStateKey(Annot::State state) {
  return state == Annot::e_normal ? SDF::e_N : state == Annot::e_rollover ? SDF::e_R : SDF::e_D;
}

// The annotation itself when pop-ups are each other's parents.
Obj& FindHolderOfContents(Obj& annot) {
  Obj* holder = &annot;
  for (int step = 0; step < s_max_popup_chain; ++step) {
    Obj* const parent = holder->FindObj(SDF::e_Parent);
    if (Annot(holder).GetType() != Annot::e_Popup || !Annot(parent).IsValid()) return *holder;
    holder = parent;
  }
  return annot;
}

std::unique_ptr<Annot> CreateSubtype(Obj& annot) {
  return Annots::CreateAnnotByName(annot.Get(SDF::e_Subtype).Value()->GetName(), &annot);
}

}  // namespace

Annot Annot::Create(SDF::SDFDoc& doc, Type type, const Rect& rect) {
  Obj* const a = doc.CreateIndirectDict();
  FLX_CHECK(a&&(!a->IsFree()), "");
  a->PutName(SDF::e_Subtype, SimpleEnumMapper<Type>::GetName(type));
  Annot annot(a);
  annot.SetRect(rect);
  annot.SetFlag(e_print, true);
  Date now;
  now.SetCurrentTime();
  annot.SetDate(now);
  if (annot.IsMarkup()) Annots::Markup(a).SetCreationDates(now);
  return annot;
}

bool Annot::IsValid() const { return SDF::Exists(mp_obj) && mp_obj->IsDict(); }

Obj& Annot::GetValidDict(int line, const char* file, const char* signature) const {
  if (IsValid()) return *mp_obj;
  Common::ThrowFailedCheck<Common::Exception>("this->IsValid()", line, file, signature,
                                              "Operation on invalid object");
}

Annot::Type Annot::GetType() const {
  if (const Obj* const subtype = ANNOT_DICT.FindObj(SDF::e_Subtype))
    return subtype->IsName() ? SimpleEnumMapper<Type>::GetType(subtype->GetName()) : e_Unknown;
  return mp_obj->FindObj(SDF::e_URI) ? e_Link : e_Unknown;
}

bool Annot::IsMarkup() const {
  constexpr Type others[] = {e_Link,      e_Popup, e_Movie,     e_Widget, e_Screen,
                             e_Watermark, e_3D,    e_RichMedia, e_Unknown};
  return std::count(std::begin(others), std::end(others), GetType()) == 0;
}

Rect Annot::GetRect() const {
  Obj* const array = SDF::FindArray(&ANNOT_DICT, SDF::e_Rect);
  if (!array || array->Size() != 4) return {-1, -1, -1, -1};
  return Annots::Normalized(Rect(array));
}

void Annot::SetRect(const Rect& rect) { Annots::PutRect(ANNOT_DICT, SDF::e_Rect, Annots::Normalized(rect)); }

void Annot::Resize(const Rect& rect) {
  if (IsValid()) CreateSubtype(*mp_obj)->ChangeRectImpl(Annots::Normalized(rect));
}

void Annot::ExpandRect(const Rect& rect) {
  const Rect old_rect = GetRect();
  Rect united = old_rect;
  united.Unite(rect);
  if (!united.IsEqual(old_rect)) SetRect(united);
}

void Annot::ExpandRectToPoint(const Point& point) { Annot::ExpandRect({point.x, point.y, point.x, point.y}); }

bool Annot::GetFlag(Flag flag) const {
  const Obj& annot = ANNOT_DICT;
  FLX_CHECK(flag>=e_invisible && flag<=e_locked_contents, "Enum value out of range");
  return GetFlags(annot) >> flag & 1;
}

void Annot::SetFlag(Flag flag, bool value) {
  Obj& annot = ANNOT_DICT;
  FLX_CHECK(flag>=e_invisible && flag<=e_locked_contents, "Enum value out of range");
  const std::uint32_t bit = 1U << flag;
  const std::uint32_t flags = value ? GetFlags(annot) | bit : GetFlags(annot) & ~bit;
  annot.PutNumber(SDF::e_F, static_cast<std::int32_t>(flags));
}

UString Annot::GetContents() const {
  return SDF::GetText(FindHolderOfContents(ANNOT_DICT).FindObj(SDF::e_Contents));
}
void Annot::SetContents(const UString& contents) {
  FindHolderOfContents(ANNOT_DICT).PutText(SDF::e_Contents, contents);
}
Date Annot::GetDate() const { return Date(ANNOT_DICT.FindObj(SDF::e_M)); }
void Annot::SetDate(const Date& date) { Annots::PutDate(ANNOT_DICT, SDF::e_M, date); }
Obj* Annot::GetUniqueID() const { return ANNOT_DICT.FindObj(SDF::e_NM); }
void Annot::SetUniqueID(std::span<const std::uint8_t> id) { ANNOT_DICT.PutString(SDF::e_NM, id); }
int Annot::GetStructParent() const { return Annots::GetIntegerOr(&ANNOT_DICT, SDF::e_StructParent, 0); }
void Annot::SetStructParent(int key) { ANNOT_DICT.PutNumber(SDF::e_StructParent, key); }
Obj* Annot::GetOptionalContent() const { return ANNOT_DICT.FindObj(SDF::e_OC); }
void Annot::SetOptionalContent(Obj* content) { Annots::PutOrErase(ANNOT_DICT, SDF::e_OC, content); }

void Page::AnnotPushBack(const Annot& annot) const { Annots::InsertAnnotation(*this, GetNumAnnots(), annot); }

void Annots::InsertAnnotation(const Page& page, std::size_t place, const Annot& annot) {
  IMPL_FLX_PageAnnotInsert(page.GetSDFObj(), place, annot.GetSDFObj());
  Annot inserted(page.GetAnnot(place));
  if (!inserted.IsValid() || !inserted.GetSDFObj()->FindObj(s_upright_key)) return;
  inserted.GetSDFObj()->Erase(s_upright_key);
  // Viewers turn a picture back themselves that mustn't turn with the page.
  if (page.GetRotation() != Page::e_0 && !inserted.GetFlag(Annot::e_no_rotate))
    inserted.RefreshAppearance(false);
}

bool Annot::HasPage() const {
  const Obj* const page = IsValid() ? mp_obj->FindObj(SDF::e_P) : nullptr;
  return page && page->IsDict();
}

Page Annot::GetPage() const { return Page(ANNOT_DICT.FindObj(SDF::e_P)); }
void Annot::SetPage(const Page& page) { Annots::PutReference(ANNOT_DICT, SDF::e_P, page.GetSDFObj()); }
Page::Rotate Annot::GetPageRotation() const { return HasPage() ? GetPage().GetRotation() : Page::e_0; }

ColorPt Annot::GetColor() const { return Annots::GetColor(&ANNOT_DICT, SDF::e_C, ColorPt(0, 0, 0, 1)); }
int Annot::GetColorCompNum() const { return Annots::GetColorCompNum(&ANNOT_DICT, SDF::e_C); }

ColorPt Annot::GetColorAsRGB() const {
  const int comp_num = Annots::GetColorCompNum(&ANNOT_DICT, SDF::e_C);
  ColorPt rgb;
  if (comp_num > 0) Annots::DeviceColorSpaceForCount(comp_num).Convert2RGB(GetColor(), rgb);
  return rgb;
}

void Annot::SetColor(const ColorPt& color, int comp_num) {
  if (comp_num <= 0) return ANNOT_DICT.Erase(SDF::e_C);
  Annots::PutColor(ANNOT_DICT, SDF::e_C, color, comp_num);
}

Annot::BorderStyle Annot::GetBorderStyle() const {
  BorderStyle border;
  if (const Obj* const style = SDF::FindDict(&ANNOT_DICT, SDF::e_BS)) {
    border.width = SDF::AsNumber(style->FindObj(SDF::e_W)).value_or(1);
    border.dash = Annots::ReadNumberArray(SDF::FindArray(style, SDF::e_D));
    border.style = static_cast<BorderStyle::Style>(s_border_styles.Read(style, SDF::e_S));
  } else if (const Obj* const array = SDF::FindArray(mp_obj, SDF::e_Border)) {
    double* const numbers[] = {&border.hr, &border.vr, &border.width};
    for (std::size_t i = 0; i < 3 && i < array->Size(); ++i) *numbers[i] = array->GetAt(i)->GetNumber();
    if (array->Size() < 4) return border;
    if (array->GetAt(3)->IsArray()) {
      border.dash = Annots::ReadNumberArray(array->GetAt(3));
    } else {
      border.width = 0;
    }
  }
  return border;
}

// Old viewers know only /Border.
void Annot::SetBorderStyle(const BorderStyle& border) {
  Obj* const array = ANNOT_DICT.PutArray(SDF::e_Border);
  Annots::AppendNumbers(*array, {{border.hr, border.vr, border.width}});
  if (!border.dash.empty()) Annots::AppendNumbers(*array->PushBackArray(), border.dash);

  Obj* const style = mp_obj->PutDict(SDF::e_BS);
  style->PutName(SDF::e_Type, SDF::e_Border);
  style->PutNumber(SDF::e_W, border.width);
  s_border_styles.Write(*style, SDF::e_S, static_cast<int>(border.style));
  if (!border.dash.empty()) Annots::AppendNumbers(*style->PutArray(SDF::e_D), border.dash);
  if (acroforms::FindOnStateName(mp_obj)) mp_obj->PutBool(Annots::s_new_looks_key, true);
}

Obj* Annot::GetAppearance(State state, const char* name) const {
  const Obj* const appearances = ANNOT_DICT.FindObj(SDF::e_AP);
  Obj* const entry = appearances ? appearances->FindObj(GetStateKey(state)) : nullptr;
  if (!entry || !entry->IsDict()) return name ? nullptr : entry;
  if (!name) name = GetActiveAppearanceState();
  if (name) return entry->FindObj(name);
  if (Obj* const off = entry->FindObj(SDF::e_Off)) return off;
  return entry->Size() > 0 ? entry->DictBegin().Value() : nullptr;
}

void Annot::SetAppearance(Obj* stream, State state, const char* name) {
  Obj& annot = ANNOT_DICT;
  annot.Erase(s_upright_key);
  if (!stream) return RemoveAppearance(state, name);
  Obj& appearances = Annots::FindOrPutDict(annot, SDF::e_AP);
  const SDF::StdName key = GetStateKey(state);
  const Obj* const entry = appearances.FindObj(key);
  if (name && (!entry || entry->IsDict())) {
    SDF::PutValue(Annots::FindOrPutDict(appearances, key), name, stream);
  } else {
    SDF::PutValue(appearances, key, stream);
  }
}

void Annot::RemoveAppearance(State state, const char* name) {
  Obj* const appearances = SDF::FindDict(&ANNOT_DICT, SDF::e_AP);
  Obj* const entry = appearances ? appearances->FindObj(GetStateKey(state)) : nullptr;
  if (!entry) return;
  if (name) {
    if (entry->IsDict()) entry->Erase(name);
    return;
  }
  appearances->Erase(GetStateKey(state));
  if (appearances->Size() == 0) mp_obj->Erase(SDF::e_AP);
}

const char* Annot::GetActiveAppearanceState() const {
  return Annots::GetNameOr(&ANNOT_DICT, SDF::e_AS, nullptr);
}

void Annot::RefreshAppearance(bool prepare) {
  if (!IsValid()) return;
  const std::unique_ptr<Annot> subtype = CreateSubtype(*mp_obj);
  if (prepare) subtype->PrepareRefresh();
  subtype->RefreshAppearanceImpl();
  const Type type = GetType();
  const bool is_turned_with_page = type == e_FreeText || type == e_Stamp || type == e_Text;
  if (is_turned_with_page && !HasPage() && GetAppearance()) mp_obj->PutBool(s_upright_key, true);
}

void Annot::Flatten(const Page& page) {
  ANNOT_DICT;
  Annots::FlattenAnnotation(page, *this);
}

Obj* Annot::AddDefaultApp(Obj* appini, const Rect& box) {
  FLX_CHECK(appini, " Annot::AddDefaultApp(): argument is a 0 pointer.");
  appini->PutName(SDF::e_Subtype, SDF::e_Form);
  appini->PutNumber(SDF::e_FormType, 1);
  appini->PutName(SDF::e_Type, SDF::e_XObject);
  Annots::PutRect(*appini, SDF::e_BBox, box);
  return appini;
}

}  // namespace flx::PDF
