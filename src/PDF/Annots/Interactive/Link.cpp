#include "PDF/Annots/Interactive/Link.h"

#include <algorithm>

#include "Common/Exception.h"
#include "PDF/Annots/AnnotsUtil.h"
#include "PDF/Annots/Drawing/Appearance.h"
#include "PDF/Annots/Entries.h"
#include "PDF/Annots/Points.h"

namespace flx::PDF::Annots {

namespace {

constexpr LetterCodes s_highlighting_modes = {"NIOP", Link::e_none};

}  // namespace

Link Link::Create(SDF::SDFDoc& doc, const Rect& rect, const Action& action) {
  Link link(Annot::Create(doc, e_Link, rect).GetSDFObj());
  link.SetAction(action);
  return link;
}

UString Link::GetNormalizedUrl(const UString& url) {
  const std::string text = url.ConvertToUtf8();
  const bool is_complete = text.find("://") != text.npos || text.find('@') != text.npos;
  return is_complete ? url : UString("http://" + text, UString::e_utf8);
}

Action Link::GetAction() const {
  SDF::Obj* const action = ANNOT_DICT.FindObj(SDF::e_A);
  return Action(action ? action : mp_obj->FindObj(SDF::e_Dest));
}

void Link::SetAction(const Action& action) {
  SDF::Obj* const target = action.GetSDFObj();
  const bool is_action = target && target->IsDict();
  PutOrErase(ANNOT_DICT, is_action ? SDF::e_A : SDF::e_Dest, target);
  mp_obj->Erase(is_action ? SDF::e_Dest : SDF::e_A);
}

void Link::RemoveAction() {
  ANNOT_DICT.Erase(SDF::e_A);
  mp_obj->Erase(SDF::e_Dest);
}

Link::HighlightingMode Link::GetHighlightingMode() const {
  return static_cast<HighlightingMode>(s_highlighting_modes.Read(&ANNOT_DICT, SDF::e_H));
}

void Link::SetHighlightingMode(HighlightingMode mode) {
  s_highlighting_modes.Write(ANNOT_DICT, SDF::e_H, mode);
}
int Link::GetQuadPointCount() const { return CountQuads(ANNOT_DICT); }

QuadPoint Link::GetQuadPoint(int index) const {
  if (IsPastQuads(ANNOT_DICT, index)) FLX_CHECK(false, "index out of bounds.");
  if (const std::optional<QuadPoint> quad = FindQuad(*mp_obj, index)) return *quad;
  Rect rect = GetRect();
  rect.Inflate(-GetBorderStyle().width / 2);
  return ToQuad(rect);
}

void Link::SetQuadPoint(int index, const QuadPoint& quad) { PutQuad(ANNOT_DICT, index, quad); }

void Link::RefreshAppearanceImpl() {
  const bool has_quads = FindQuad(ANNOT_DICT, 0).has_value();
  if (!ShowsLinkBorder(*this)) return;
  const BorderStyle border = GetBorderStyle();
  const bool is_underlined = border.style == BorderStyle::e_underline;
  Appearance appearance(*this);
  appearance.UsePen();
  for (int i = 0; i < GetQuadPointCount(); ++i) {
    const QuadPoint quad = InOrderAround(GetQuadPoint(i));
    const std::span<const Point> corners(quad.data(), is_underlined ? 2 : 4);
    is_underlined ? appearance.AddPolyline(corners) : appearance.AddPolygon(corners);
    appearance.Stroke();
    if (has_quads) appearance.Cover(GetBoxAround(corners, std::max(border.width / 2, 0.5)));
  }
  appearance.Install();
}

void Link::ChangeRectImpl(const Rect& rect) {
  SDF::Obj* const quads = SDF::FindArray(&ANNOT_DICT, SDF::e_QuadPoints);
  const Rect old_rect = GetRect();
  if (quads) MapPoints(quads, FitStrokeToResize(*this, old_rect, Normalized(rect)), *this);
  SetRect(rect);
}

}  // namespace flx::PDF::Annots
