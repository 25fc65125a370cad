#include "PDF/Annots/Annot.h"

#include "Common/Exception.h"
#include "Common/SimpleEnumMapper.h"
#include "PDF/Base/Rect.h"
#include "SDF/Obj.h"
#include "SDF/Values.h"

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

std::uint32_t GetFlags(const Obj& annot) {
  const Obj* const flags = annot.FindObj(SDF::e_F);
  return flags ? static_cast<std::uint32_t>(SDF::GetInteger(flags)) : 0;
}

}  // namespace

bool Annot::IsValid() const { return SDF::Exists(mp_obj) && mp_obj->IsDict(); }

Annot::Type Annot::GetType() const {
  FLX_CHECK(this->IsValid(), "Operation on invalid object");
  if (const Obj* const subtype = mp_obj->FindObj(SDF::e_Subtype))
    return SimpleEnumMapper<Type>::GetType(subtype->GetName());
  return mp_obj->FindObj(SDF::e_URI) ? e_Link : e_Unknown;
}

Rect Annot::GetRect() const {
  FLX_CHECK(this->IsValid(), "Operation on invalid object");
  Obj* const array = mp_obj->FindObj(SDF::e_Rect);
  if (!array || !array->IsArray() || array->Size() != 4) return {-1, -1, -1, -1};
  Rect rect(array);
  rect.Normalize();
  return rect;
}

void Annot::SetRect(const Rect& rect) {
  FLX_CHECK(this->IsValid(), "Operation on invalid object");
  Rect normalized = rect;
  normalized.Normalize();
  mp_obj->PutRect(SDF::e_Rect, normalized.x1, normalized.y1, normalized.x2, normalized.y2);
}

bool Annot::GetFlag(Flag flag) const {
  FLX_CHECK(this->IsValid(), "Operation on invalid object");
  FLX_CHECK(flag>=e_invisible && flag<=e_locked_contents, "Enum value out of range");
  return GetFlags(*mp_obj) >> flag & 1;
}

void Annot::SetFlag(Flag flag, bool value) {
  FLX_CHECK(this->IsValid(), "Operation on invalid object");
  FLX_CHECK(flag>=e_invisible && flag<=e_locked_contents, "Enum value out of range");
  const std::uint32_t bit = 1U << flag;
  const std::uint32_t flags = value ? GetFlags(*mp_obj) | bit : GetFlags(*mp_obj) & ~bit;
  mp_obj->PutNumber(SDF::e_F, static_cast<std::int32_t>(flags));
}

}  // namespace flx::PDF
