/*
 * Draws push buttons, check boxes and radio buttons from the colours, border, caption and rotation
 * of their widgets. A push button gets one stream, a face with the caption over it; a check box or
 * radio button has one for each of its two states, and the on state adds a mark that the caption
 * chooses. The refresh functions draw on their canvases first, then unshare the widget's
 * appearances, and install the results last. UpdateCheckState draws nothing: it brings /AS in line
 * with the field's value. The field passed in has to stand for the widget's own dictionary.
 */
#include "PDF/Forms/ButtonAppearance.h"

#include <algorithm>
#include <optional>
#include <span>
#include <string>

#include "Common/Geometry/PointMath.h"
#include "FontSupport/Bidi.h"
#include "PDF/Annots/AnnotsUtil.h"
#include "PDF/Annots/Drawing/Appearance.h"
#include "PDF/Annots/Drawing/TextInBox.h"
#include "PDF/Annots/Entries.h"
#include "PDF/Annots/Interactive/Widget.h"
#include "PDF/Forms/FieldStyles.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"
#include "PDF/Forms/WidgetLooks.h"
#include "SDF/Damage.h"

namespace flx::PDF::acroforms {

using Annots::Appearance;
using Annots::Widget;
using SDF::Obj;

namespace {

// --- Background and border

// Where the border runs.
Rect GetInnerRect(const Widget& widget) {
  const Rect rect = widget.GetRect();
  // Half a unit further in, a border of width 1 stays within the widget: a side from 0 to 100
  // gives 0.5 to 99.5. A side shorter than 1 turns the corners round, which Normalized undoes.
  return Annots::Normalized({rect.x1 + 0.5, rect.y1 + 0.5, rect.x2 - 0.5, rect.y2 - 0.5});
}

bool HasColors(const Widget& widget) {
  return widget.GetBorderColorCompNum() != 0 || widget.GetBackgroundColorCompNum() != 0;
}

enum class Shape { rectangle, circle };

void WriteFace(Appearance& canvas, const Widget& widget, Shape shape, const Rect& box) {
  const Annot::BorderStyle border = widget.GetBorderStyle();
  const bool is_stroked = widget.GetBorderColorCompNum() != 0 && border.width > 0;
  const bool is_filled = widget.GetBackgroundColorCompNum() != 0;
  if (is_stroked) {
    canvas.GetState().SetLineWidth(border.width);
    canvas.SetColor(GState::e_stroke, widget.GetBorderColor(), widget.GetBorderColorCompNum());
  }
  if (is_filled)
    canvas.SetColor(GState::e_fill, widget.GetBackgroundColor(), widget.GetBackgroundColorCompNum());
  // Leaves before the path is begun, since a path needs a paint operator to end it.
  if (!is_stroked && !is_filled) return;
  shape == Shape::circle ? canvas.AddEllipse(box) : canvas.AddRect(box, border.hr, border.vr);
  canvas.Paint(is_stroked, is_filled);
}

// --- Push buttons

bool ShowsIcon(const Widget& widget) {
  // A text position of 0 means caption only, so the icon doesn't show. Without an existing
  // appearance the button is drawn here after all, icon or not.
  return widget.GetNormalIcon() && widget.GetTextPosition() != 0 && widget.GetAppearance();
}

void WriteCaption(Appearance& canvas, const Widget& widget, const GState& style) {
  // In font sizes, from the foot of a line to the baseline at which capitals stand in its middle.
  constexpr double rise = 0.24;
  // Joined first, so that the encoder is chosen for the same letters that are measured and drawn.
  const UString caption(FontSupport::JoinArabicLetters(widget.GetNormalCaption().Units()));
  const auto encoder =
      Annots::TextEncoder::ForCaption(Annots::GetDocOf(widget), Font::e_helvetica_bold, caption);
  const Rect inner = GetInnerRect(widget);
  const UprightBox box(inner, GetMKRotation(*widget.GetSDFObj()));
  const double size = ShrinkFontSize(encoder, caption, 0.99 * (inner.y2 - inner.y1), box);
  if (size == 0) return;

  // Black stays when the default appearance has no plain device colour to offer.
  canvas.SetColor(GState::e_fill, ColorPt(0, 0, 0));
  if (style.GetFillColorSpace().GetDeviceName() &&
      style.GetFillColorSpace().GetType() != ColorSpace::e_pattern)
    canvas.SetColor(GState::e_fill, style.GetFillColor(), style.GetFillColorSpace().GetComponentNum());
  const Rect block = MeasureTextBlock(encoder, size, caption);
  // The first term is the top of the centred block. From there one line goes down to the foot of
  // the first line, and rise goes back up to its baseline. In a box 30 high, a block 24 high has
  // its top at 27; at size 10 the baseline is then at 27 - 10 * s_line_spacing + 2.4.
  const double baseline = (box.height + block.y2) / 2 - (s_line_spacing - rise) * size;
  canvas.DrawText(encoder, size, caption, box.GetTextMatrix((box.width - block.x2) / 2, baseline));
}

// --- Check boxes and radio buttons

struct Mark {
  // The character that stands for it in ZapfDingbats, and so in captions.
  char16_t caption;
  // In the unit square; none for the circle.
  std::span<const Point> points;
  // How many points each stroke has; 0 for a shape that is filled.
  std::size_t stroke_length;
};

constexpr Point s_tick[] = {{0.2, 0.5}, {0.5, 0.2}, {0.8, 0.8}};
constexpr Point s_cross[] = {{0.25, 0.25}, {0.75, 0.75}, {0.25, 0.75}, {0.75, 0.25}};
constexpr Point s_diamond[] = {{0.5, 0.2}, {0.6, 0.4}, {0.8, 0.5}, {0.6, 0.6},
                               {0.5, 0.8}, {0.4, 0.6}, {0.2, 0.5}, {0.4, 0.4}};
constexpr Point s_square[] = {{0.25, 0.25}, {0.75, 0.25}, {0.75, 0.75}, {0.25, 0.75}};
constexpr Point s_star[] = {{0.3, 0.2}, {0.5, 0.8}, {0.7, 0.2}, {0.2, 0.6}, {0.8, 0.6}};
constexpr Mark s_check_mark = {u'4', s_tick, 3}, s_circle_mark = {u'l', {}, 0};
constexpr Mark s_marks[] = {s_check_mark,         s_circle_mark,       {u'8', s_cross, 2},
                            {u'u', s_diamond, 0}, {u'n', s_square, 0}, {u'H', s_star, 0}};

// A caption that isn't exactly one of the characters, be it empty or longer, leaves the choice to
// the type of the field. The marks are constants, so the reference stays valid.
const Mark& ChooseMark(const Widget& widget) {
  const UString caption = widget.GetNormalCaption();
  for (const Mark& mark : s_marks) {
    if (caption.Units() == std::u16string_view(&mark.caption, 1)) return mark;
  }
  return widget.GetField().GetType() == Field::e_radio ? s_circle_mark : s_check_mark;
}

// A square in the middle of the widget, which takes this share of the shorter side.
Rect GetSquare(const Widget& widget, double share) {
  const Rect inner = GetInnerRect(widget);
  const double x = (inner.x1 + inner.x2) / 2, y = (inner.y1 + inner.y2) / 2;
  Rect square(x, y, x, y);
  // In an inner rectangle of 40 by 20, a share of 0.8 inflates the centre point by 8 and gives a
  // square of side 16.
  square.Inflate(share * std::min(inner.x2 - inner.x1, inner.y2 - inner.y1) / 2);
  return square;
}

void WriteMark(Appearance& canvas, const Widget& widget, const Mark& mark) {
  const UprightBox square(GetSquare(widget, 1), GetMKRotation(*widget.GetSDFObj()));
  std::vector<Point> points;
  // Scaled to the square first and turned to the page after that: with a side of 20, the tick
  // begins at (4, 10) before to_page.
  for (const Point& point : mark.points) points.push_back(square.to_page * (point * square.width));
  const bool is_stroked = mark.stroke_length > 0;
  canvas.SetColor(is_stroked ? GState::e_stroke : GState::e_fill, ColorPt(0, 0, 0));
  if (is_stroked) {
    canvas.GetState().SetLineWidth(square.width / 8);
    // The stroke length has to divide the number of points. The cross has 4 in strokes of 2, and
    // so makes two lines instead of one zigzag.
    for (std::size_t i = 0; i < points.size(); i += mark.stroke_length)
      canvas.AddPolyline(std::span(points).subspan(i, mark.stroke_length));
  } else {
    // The sides of the star cross.
    canvas.UseWindingRule();
    points.empty() ? canvas.AddEllipse(GetSquare(widget, 0.6)) : canvas.AddPolygon(points);
  }
  canvas.Paint(is_stroked, !is_stroked);
}

void WriteCheckState(Appearance& canvas, const Widget& widget, bool is_on) {
  const Mark& mark = ChooseMark(widget);
  // The mark decides about the shape, not the type of the field: a radio button with the caption 4
  // gets a rectangle.
  if (mark.points.empty()) {
    WriteFace(canvas, widget, Shape::circle, GetSquare(widget, 0.8));
  } else {
    WriteFace(canvas, widget, Shape::rectangle, GetInnerRect(widget));
  }
  if (is_on) WriteMark(canvas, widget, mark);
}

// Null when there is none.
const char* FindActiveState(const Obj& widget) {
  const Obj* const state = widget.FindObj(SDF::e_AS);
  return state && state->IsName() ? state->GetName() : nullptr;
}

std::string ChooseOnState(const Field& field) {
  if (const char* const state = FindOnStateName(field.GetSDFObj())) return state;
  // /AS comes before the value. When it is an off state, the value isn't asked, and the result is
  // Yes.
  const char* const active = FindActiveState(*field.GetSDFObj());
  // The value of a group doesn't say which of its buttons is meant.
  const std::string state(active                              ? active
                          : field.GetType() == Field::e_check ? GetStateName(field.GetValue())
                                                              : "");
  return state.empty() || IsOffStateName(state.c_str()) ? "Yes" : state;
}

// Whether viewers can place it.
bool IsPictureOf(const Widget& widget, const Obj* picture) {
  if (!picture || !picture->IsStream() || !picture->FindObj(SDF::e_BBox)) return false;
  std::optional<Common::Matrix2D> placement;
  SDF::SkipDamage([&] { placement = Annots::GetAppearancePlacement(*picture, widget.GetRect()); });
  return placement.has_value();
}

}  // namespace

void RefreshPushButtonAppearance(const Field& field, FieldStyles& styles) {
  Widget widget(field.GetSDFObj());
  const bool has_caption = !widget.GetNormalCaption().IsEmpty();
  if ((!has_caption && !HasColors(widget)) || ShowsIcon(widget)) return;
  Appearance canvas(widget, Appearance::e_new_stream);
  WriteFace(canvas, widget, Shape::rectangle, GetInnerRect(widget));
  if (has_caption) WriteCaption(canvas, widget, styles.GetDefaultAppearance(field));
  // Before Install, so that the new stream doesn't show up in other widgets that shared the
  // dictionary.
  UnshareAppearances(*field.GetSDFObj());
  canvas.Install();
}

void RefreshCheckAppearance(const Field& field, bool active_state_only) {
  Obj& dict = *field.GetSDFObj();
  Widget widget(&dict);
  // The outline of the box may be in its pictures, and nowhere else.
  const bool keeps_pictures = FindOnStateName(&dict) && !dict.FindObj(Annots::s_new_looks_key);
  const auto keeps = [&](const char* state) {
    return keeps_pictures && IsPictureOf(widget, widget.GetAppearance(Annot::e_normal, state));
  };
  if (keeps(nullptr)) return;
  const std::string on_state = ChooseOnState(field);
  const char* const active = FindActiveState(dict);
  // /AS decides when there is one; otherwise the widget is on if the value names its own on state.
  const bool is_on = active ? !IsOffStateName(active) : GetStateName(field.GetValue()) == on_state;
  std::optional<Appearance> off, on;
  // With active_state_only, just the state that shows now is drawn: a widget that is on gets no
  // new Off stream.
  if ((!active_state_only || !is_on) && !keeps("Off"))
    WriteCheckState(off.emplace(widget, Appearance::e_new_stream), widget, false);
  if ((!active_state_only || is_on) && !keeps(on_state.c_str()))
    WriteCheckState(on.emplace(widget, Appearance::e_new_stream), widget, true);

  UnshareAppearances(dict);
  Annots::FindOrPutDict(Annots::FindOrPutDict(dict, SDF::e_AP), SDF::e_N);
  if (off) off->Install("Off");
  if (on) on->Install(on_state.c_str());
  // From now on the pictures count as the widget's own, and later calls keep those that can be
  // placed.
  dict.Erase(Annots::s_new_looks_key);
}

void UpdateCheckState(const Field& field) {
  Obj& widget = *field.GetSDFObj();
  const Obj* const states = SDF::FindDict(SDF::FindDict(&widget, SDF::e_AP), SDF::e_N);
  const char* const active = FindActiveState(widget);
  const std::string value(GetStateName(field.GetValue()));
  if (active && (IsOffStateName(active) || (states && states->FindObj(active)) || value.empty())) return;
  // An empty or missing /N can't contradict the value, which then goes in as it is. With the
  // states Off and A, the value B shows as Off.
  const bool shows_value = !value.empty() && (!states || states->Size() == 0 || states->FindObj(value));
  widget.PutName(SDF::e_AS, shows_value ? value : "Off");
}

}  // namespace flx::PDF::acroforms
