/*
 * Reads and writes the dictionary entries of a line annotation: its two points, the endings, the
 * intent, the leaders and the caption. No value is kept in the object, so a getter sees what a
 * setter has just stored. Getters mostly give a default for what is missing and add nothing, while
 * setters that change one element of an array first fill the array up, so that the element exists.
 * Setting a point also grows the rectangle.
 */
#include "PDF/Annots/Shapes/Line.h"

#include "Common/Exception.h"
#include "PDF/Annots/Entries.h"
#include "PDF/Annots/Points.h"

template <>
std::span<const flx::EnumName> flx::EnumNames<flx::PDF::Annots::Line::EndingStyle>() {
  using enum PDF::Annots::Line::EndingStyle;
  // The mapper goes from name to value and back with this table, so a changed spelling would no
  // longer match the LE names in stored annotations.
  static constexpr EnumName names[] = {{e_square, "Square"},
                                       {e_circle, "Circle"},
                                       {e_diamond, "Diamond"},
                                       {e_open_arrow, "OpenArrow"},
                                       {e_closed_arrow, "ClosedArrow"},
                                       {e_butt, "Butt"},
                                       {e_r_open_arrow, "ROpenArrow"},
                                       {e_r_closed_arrow, "RClosedArrow"},
                                       {e_slash, "Slash"},
                                       {e_none, "None"},
                                       {e_unknown, "Unknown"}};
  return names;
}

template <>
std::span<const flx::EnumName> flx::EnumNames<flx::PDF::Annots::Line::IntentType>() {
  using enum PDF::Annots::Line::IntentType;
  static constexpr EnumName names[] = {{int(e_line_arrow), "LineArrow"},
                                       {int(e_line_dimension), "LineDimension"},
                                       {int(e_unknown), "Unknown"}};
  return names;
}

namespace flx::PDF::Annots {

namespace {

// Null when the array, or its element, is missing.
const SDF::Obj* FindElement(const SDF::Obj& annot, const SDF::Name& key, std::size_t index) {
  // The index is tested before GetAt, so an array that is too short reads like a missing one.
  const SDF::Obj* const array = SDF::FindArray(&annot, key);
  return array && index < array->Size() ? array->GetAt(index) : nullptr;
}

double GetNumberAt(const SDF::Obj& annot, const SDF::Name& key, std::size_t index) {
  const SDF::Obj* const number = FindElement(annot, key, index);
  return number ? number->GetNumber() : 0;
}

// The array is filled up with zeros to its size.
SDF::Obj& GetNumbers(SDF::Obj& annot, const SDF::Name& key, std::size_t size) {
  // Elements that are there are kept: with a size of 4, [10 20] becomes [10 20 0 0]. A longer
  // array isn't cut.
  SDF::Obj& array = FindOrPutArray(annot, key);
  while (array.Size() < size) array.PushBackNumber(0);
  return array;
}

Line::EndingStyle GetEnding(const SDF::Obj& annot, std::size_t end) {
  const SDF::Obj* const name = FindElement(annot, SDF::e_LE, end);
  return name ? SimpleEnumMapper<Line::EndingStyle>::GetType(name->GetName()) : Line::e_none;
}

void SetEnding(SDF::Obj& annot, std::size_t end, Line::EndingStyle style) {
  // Both names are put in before one is set, since the end's style may come first: without LE,
  // SetEndStyle(e_slash) stores [None Slash].
  SDF::Obj& names = FindOrPutArray(annot, SDF::e_LE);
  while (names.Size() < 2) names.PushBackName(SDF::e_None);
  names.GetAt(end)->SetName(SimpleEnumMapper<Line::EndingStyle>::GetName(style));
}

}  // namespace

Line Line::Create(SDF::SDFDoc& doc, const Rect& rect) {
  Line annot(Annot::Create(doc, e_Line, rect).GetSDFObj());
  annot.SetColor(ColorPt(1, 0, 0));
  // This fills L up to four numbers, so the end is (0, 0) until the next call. Only the point
  // passed in grows the rectangle, not those zeros.
  annot.SetStartPoint({rect.x1, rect.y1});
  annot.SetEndPoint({rect.x2, rect.y2});
  return annot;
}

Point Line::GetStartPoint() const {
  const SDF::Obj* const points = SDF::FindArray(&ANNOT_DICT, SDF::e_L);
  return CountPoints(points) > 0 ? GetPointAt(*points, 0) : Point{-1, -1};
}

void Line::SetStartPoint(const Point& point) {
  SetPointAt(GetNumbers(ANNOT_DICT, SDF::e_L, 4), 0, point);
  ExpandRectToPoint(point);
}

Point Line::GetEndPoint() const {
  // Only the third number is required: an L of [10 20 30] passes and gives (30, 0), since
  // GetNumberAt reads a missing number as 0.
  if (!FindElement(ANNOT_DICT, SDF::e_L, 2))
    FLX_CHECK(false, "Line annotation does not have a correct L entry, which is required.");
  return {GetNumberAt(*mp_obj, SDF::e_L, 2), GetNumberAt(*mp_obj, SDF::e_L, 3)};
}

void Line::SetEndPoint(const Point& point) {
  SetPointAt(GetNumbers(ANNOT_DICT, SDF::e_L, 4), 1, point);
  ExpandRectToPoint(point);
}

Line::EndingStyle Line::GetStartStyle() const { return GetEnding(ANNOT_DICT, 0); }
void Line::SetStartStyle(EndingStyle style) { SetEnding(ANNOT_DICT, 0, style); }
Line::EndingStyle Line::GetEndStyle() const { return GetEnding(ANNOT_DICT, 1); }
void Line::SetEndStyle(EndingStyle style) { SetEnding(ANNOT_DICT, 1, style); }

Line::IntentType Line::GetIntentType() const {
  return SimpleEnumMapper<IntentType>::GetType(GetNameOr(&ANNOT_DICT, SDF::e_IT, ""));
}

void Line::SetIntentType(IntentType intent) {
  SDF::Obj& annot = ANNOT_DICT;
  // With e_unknown the IT entry stays as it was; it isn't removed.
  if (intent == IntentType::e_line_arrow || intent == IntentType::e_line_dimension)
    annot.PutName(SDF::e_IT, SimpleEnumMapper<IntentType>::GetName(intent));
}

double Line::GetLeaderLineLength() const { return GetNumberOr(&ANNOT_DICT, SDF::e_LL, 0); }
void Line::SetLeaderLineLength(double length) { ANNOT_DICT.PutNumber(SDF::e_LL, length); }
double Line::GetLeaderLineExtensionLength() const { return GetNumberOr(&ANNOT_DICT, SDF::e_LLE, 0); }
void Line::SetLeaderLineExtensionLength(double length) { ANNOT_DICT.PutNumber(SDF::e_LLE, length); }
double Line::GetLeaderLineOffset() const { return GetNumberOr(&ANNOT_DICT, SDF::e_LLO, 0); }
void Line::SetLeaderLineOffset(double length) { ANNOT_DICT.PutNumber(SDF::e_LLO, length); }

bool Line::GetShowCaption() const { return GetBoolOr(&ANNOT_DICT, SDF::e_Cap, false); }
void Line::SetShowCaption(bool shows) { ANNOT_DICT.PutBool(SDF::e_Cap, shows); }
Line::CapPos Line::GetCaptionPosition() const {
  // Whatever isn't named Top counts as inline.
  return SDF::IsNamed(ANNOT_DICT.FindObj(SDF::e_CP), "Top") ? e_top : e_inline;
}

void Line::SetCaptionPosition(CapPos position) {
  SDF::Obj& annot = ANNOT_DICT;
  // Tested before the write, so a number cast to the enum from outside its range throws and leaves
  // CP alone.
  if (position != e_inline && position != e_top) FLX_CHECK(false, "unrecognized enum value passed.");
  annot.PutName(SDF::e_CP, position == e_top ? "Top" : "Inline");
}

double Line::GetTextHOffset() const { return GetNumberAt(ANNOT_DICT, SDF::e_CO, 0); }
// Both offsets share the CO array, so setting a horizontal offset of 5 where there is none stores
// [5 0].
void Line::SetTextHOffset(double offset) { SetNumberAt(GetNumbers(ANNOT_DICT, SDF::e_CO, 2), 0, offset); }
double Line::GetTextVOffset() const { return GetNumberAt(ANNOT_DICT, SDF::e_CO, 1); }
void Line::SetTextVOffset(double offset) { SetNumberAt(GetNumbers(ANNOT_DICT, SDF::e_CO, 2), 1, offset); }

void Line::ChangeRectImpl(const Rect& rect) { ResizeWithPoints(SDF::FindArray(&ANNOT_DICT, SDF::e_L), rect); }

}  // namespace flx::PDF::Annots
