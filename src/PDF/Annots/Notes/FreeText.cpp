#include "PDF/Annots/Notes/FreeText.h"

#include "PDF/Annots/Entries.h"
#include "PDF/Annots/Notes/DATokens.h"
#include "PDF/Annots/Points.h"
#include "PDF/Content/Build/ElementBuilderImpl.h"
#include "PDF/Content/Read/DAParser.h"

template <>
std::span<const flx::EnumName> flx::EnumNames<flx::PDF::Annots::FreeText::IntentName>() {
  using enum PDF::Annots::FreeText::IntentName;
  static constexpr EnumName names[] = {{e_FreeText, "FreeText"},
                                       {e_FreeTextCallout, "FreeTextCallout"},
                                       {e_FreeTextTypeWriter, "FreeTextTypeWriter"},
                                       {e_Unknown, "Unknown"}};
  return names;
}

namespace flx::PDF::Annots {

namespace {

void ReadColor(const SDF::Obj& annot, const SDF::Name& key, ColorPt& color, int& comp_num) {
  comp_num = GetColorCompNum(&annot, key);
  color = GetColor(&annot, key, color);
}

}  // namespace

FreeText FreeText::Create(SDF::SDFDoc& doc, const Rect& rect) {
  FreeText annot(Annot::Create(doc, Annot::e_FreeText, rect).GetSDFObj());
  annot.SetDefaultAppearance(" 1 0 0 RG 0 0 1 rg  /Helv 12 Tf ");
  return annot;
}

std::string_view FreeText::GetOperators(const SDF::Obj& annot) {
  const SDF::Obj* const da = annot.FindObj(SDF::e_DA);
  if (!da) return " 1 0 0 RG 0 0 1 rg /Helv 12 Tf ";
  return {reinterpret_cast<const char*>(da->GetBuffer()), da->Size()};
}

UString FreeText::GetDefaultAppearance() const {
  const SDF::Str da = ToString(GetOperators(ANNOT_DICT));
  return SDF::GetText(&da);
}

void FreeText::SetDefaultAppearance(std::string_view operators) {
  ANNOT_DICT.PutString(SDF::e_DA, operators);
}

// No font need be loaded to learn its size.
double FreeText::GetFontSize() const {
  ElementBuilderImpl element;
  DAParser parser;
  parser.Parse(element, ToString(GetOperators(ANNOT_DICT)), nullptr, nullptr);
  return parser.GetFontSize();
}

void FreeText::SetFontSize(double size) {
  SetDefaultAppearance(ReplaceOperands(GetOperators(ANNOT_DICT), "Tf", {&size, 1}));
}
int FreeText::GetQuaddingFormat() const { return GetIntegerOr(&ANNOT_DICT, SDF::e_Q, 0); }
void FreeText::SetQuaddingFormat(int quadding) { ANNOT_DICT.PutNumber(SDF::e_Q, quadding); }
FreeText::IntentName FreeText::GetIntentName() const {
  return SimpleEnumMapper<IntentName>::GetType(GetNameOr(&ANNOT_DICT, SDF::e_IT, "FreeText"));
}
void FreeText::SetIntentName(IntentName intent) {
  ANNOT_DICT.PutName(SDF::e_IT, SimpleEnumMapper<IntentName>::GetName(intent));
}

void FreeText::GetLineColor(ColorPt& color, int& comp_num) const {
  ReadColor(ANNOT_DICT, SDF::e_LineColor, color, comp_num);
}

void FreeText::SetLineColor(const ColorPt& color, int comp_num) {
  const std::string_view operators = GetOperators(ANNOT_DICT);
  ColorPt rgb;
  DeviceColorSpaceForCount(comp_num).Convert2RGB(color, rgb);
  SetDefaultAppearance(ReplaceOperands(operators, "rg", {rgb.Data(), 3}));
  PutColor(*mp_obj, SDF::e_LineColor, color, comp_num);
}

void FreeText::GetTextColor(ColorPt& color, int& comp_num) const {
  ReadColor(ANNOT_DICT, "TextColor", color, comp_num);
}
void FreeText::SetTextColor(const ColorPt& color, int comp_num) {
  PutColor(ANNOT_DICT, "TextColor", color, comp_num);
}

void FreeText::GetCalloutLinePoints(Point& p1, Point& p2, Point& p3) const {
  const std::vector<Point> points = ReadPoints(ANNOT_DICT.FindObj(SDF::e_CL));
  if (points.size() < 2) return;
  p1 = points[0];
  p2 = points[1];
  p3 = points.size() > 2 ? points[2] : p2;
}

void FreeText::SetCalloutLinePoints(const Point& p1, const Point& p2, const Point& p3) {
  SetCallout({{p1, p2, p3}});
}
void FreeText::SetCalloutLinePoints(const Point& p1, const Point& p2) { SetCallout(std::array{p1, p2}); }

void FreeText::SetCallout(std::span<const Point> points) {
  AppendPoints(*ANNOT_DICT.PutArray(SDF::e_CL), points);
  SetIntentName(e_FreeTextCallout);
  for (const Point& point : points) ExpandRectToPoint(point);
}

Line::EndingStyle FreeText::GetEndingStyle() const {
  const SDF::Obj* const name = IsValid() ? mp_obj->FindObj(SDF::e_LE) : nullptr;
  return name && name->IsName() ? SimpleEnumMapper<Line::EndingStyle>::GetType(name->GetName())
                                : Line::e_none;
}

void FreeText::SetEndingStyle(Line::EndingStyle style) {
  SetEndingStyle(SimpleEnumMapper<Line::EndingStyle>::GetName(style));
}

void FreeText::SetEndingStyle(const char* name) {
  if (IsValid()) mp_obj->PutName(SDF::e_LE, name);
}

void FreeText::ChangeRectImpl(const Rect& rect) {
  const Common::Matrix2D matrix = ResizeStroke(rect);
  MapPoints(mp_obj->FindObj(SDF::e_CL), matrix, *this);
}

}  // namespace flx::PDF::Annots
