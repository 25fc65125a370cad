/*
 * Draws a free text annotation in layers: the box, then the callout line if the intent asks for
 * one, then the text. RefreshAppearanceImpl turns away annotations whose border doesn't fit and
 * makes one FreeTextDrawing for each refresh. Its constructor parses the default appearance
 * string, so that font name and size can later come from m_parser and fallback colours from
 * m_defaults. The layers share the graphics state of m_appearance, so a colour set for one stays
 * until the next sets its own. Install comes after the last layer.
 */
#include <algorithm>

#include "FontSupport/Bidi.h"
#include "PDF/Annots/AnnotsUtil.h"
#include "PDF/Annots/Drawing/Appearance.h"
#include "PDF/Annots/Drawing/TextInBox.h"
#include "PDF/Annots/Entries.h"
#include "PDF/Annots/Notes/FreeText.h"
#include "PDF/Annots/Points.h"
#include "PDF/Content/Build/ElementBuilderImpl.h"
#include "PDF/Content/Read/DAParser.h"
#include "SDF/Values.h"

namespace flx::PDF::Annots {

namespace {

// One refresh of a free text.
class FreeTextDrawing {
public:
  FreeTextDrawing(FreeText& annot, std::string_view default_appearance);
  void Draw();

private:
  void GenerateBorderAppearance(const Rect& box);
  void DrawCallout();
  void DrawText(Rect box);
  void UseDefaultColor(GState::Side side);
  void UseTextColor();
  const char* GetFontName() const;

  FreeText& m_annot;
  Appearance m_appearance;
  // Must stay declared after m_appearance, from which the constructor initialises it: members are
  // initialised in the order of their declaration.
  const double m_border_width;
  // The kit's own default appearance holds the colour of the border, not that of the text.
  const bool m_is_own;
  DAParser m_parser;
  // Takes up the graphics state that the parser reads from the default appearance; UseDefaultColor
  // picks the colour from it.
  ElementBuilderImpl m_defaults;
};

FreeTextDrawing::FreeTextDrawing(FreeText& annot, std::string_view default_appearance)
    : m_annot(annot),
      m_appearance(annot, Appearance::e_new_stream),
      m_border_width(m_appearance.UseBorderStyle()),
      m_is_own(annot.GetSDFObj()->FindObj(SDF::e_LineColor) ||
               default_appearance.starts_with(" 1 0 0 RG 0 0 1 rg")) {
  m_parser.ParseLeniently(m_defaults, ToString(default_appearance),
                          SDF::FindDict(annot.GetSDFObj(), SDF::e_DR), nullptr);
  m_appearance.SetOpacity(annot.GetOpacity());
}

void FreeTextDrawing::Draw() {
  const Rect content = m_annot.GetContentRect();
  Rect box = content;
  // A stroke is centred on its path, so half of it would stick out of the rectangle. With a border
  // of 2, a box of 100 by 50 becomes 98 by 48, and the stroke's outer edge meets the rectangle's.
  if (content.IsEqual(m_annot.GetRect())) box.Inflate(-m_border_width / 2);
  GenerateBorderAppearance(box);
  if (m_annot.GetIntentName() == FreeText::e_FreeTextCallout) DrawCallout();
  // Padding then keeps the box where it is, and the next refresh finds the same places for box and text.
  const bool grows = m_appearance.OutgrowsRect();
  DrawText(grows ? box : content);
  m_appearance.Install();
  if (grows) m_annot.SetContentRect(box);
}

void FreeTextDrawing::GenerateBorderAppearance(const Rect& box) {
  // Widths up to 0.0001 count as no border, and an annotation without colour components gets no
  // ground.
  const bool is_stroked = m_border_width > 0.0001, is_filled = m_annot.GetColorCompNum() > 0;
  if (!is_stroked && !is_filled) return;
  ColorPt line_color;
  int comp_num = 0;
  m_annot.GetLineColor(line_color, comp_num);
  UseDefaultColor(GState::e_stroke);
  // The line colour replaces the default one set just before, which stays when the annotation
  // names none. DrawCallout sets no colour itself and so relies on this one.
  if (is_stroked && comp_num > 0) m_appearance.SetColor(GState::e_stroke, line_color, comp_num);
  if (is_filled) m_appearance.SetColor(GState::e_fill, m_annot.GetColor(), m_annot.GetColorCompNum());
  const Annot::BorderStyle border = m_annot.GetBorderStyle();
  // Both radii must reach 0.1: with 5 and 0.05 the horizontal one is passed as 0.
  const bool is_rounded = std::min(border.hr, border.vr) >= 0.1;
  m_appearance.AddRect(box, is_rounded ? border.hr : 0, border.vr);
  m_appearance.Paint(is_stroked, is_filled);
}

void FreeTextDrawing::DrawCallout() {
  // A missing entry counts as 0 points, and a single point makes no line.
  if (CountPoints(m_annot.GetSDFObj()->FindObj(SDF::e_CL)) < 2) return;
  Point target, knee, start;
  m_annot.GetCalloutLinePoints(target, knee, start);
  m_appearance.MoveTo(start);
  m_appearance.LineTo(knee);
  // The line and its ending may lie outside the box. They are reported to Cover before Draw asks
  // whether the drawing outgrows the rectangle.
  m_appearance.Cover(m_appearance.Stroke());
  m_appearance.Cover(Line::DrawLineEnding(m_appearance, knee, target, m_annot.GetEndingStyle(), false));
}

void FreeTextDrawing::DrawText(Rect box) {
  // Letters are joined before the font is created, because the font is made for the very
  // characters that will be written.
  const UString text(FontSupport::JoinArabicLetters(m_annot.GetContents().Units()));
  // The border takes its width from both sides: with a border of 5, a box 10 high has nothing left
  // for text.
  if (text.IsEmpty() || std::min(box.x2 - box.x1, box.y2 - box.y1) <= 2 * m_border_width) return;
  box.Inflate(-m_border_width);
  const Font font = Font::CreateFromName(GetDocOf(m_annot), GetFontName(), &text);
  ElementBuilder& builder = m_appearance.GetBuilder();
  ElementWriter& writer = m_appearance.GetWriter();
  UseTextColor();
  writer.WriteElement(builder.CreateTextBegin());
  WriteTextInBox(box, text, font, m_parser.GetFontSize(), m_annot.GetQuaddingFormat(), writer, builder,
                 !font.IsSimple(), m_annot.GetPage().GetSDFObj());
  writer.WriteElement(builder.CreateTextEnd());
}

// The fill colour of the default appearance.
void FreeTextDrawing::UseDefaultColor(GState::Side side) {
  const GState& defaults = m_defaults.GetState();
  m_appearance.GetState().SetColorSpace(side, defaults.GetFillColorSpace());
  m_appearance.GetState().SetColor(side, defaults.GetFillColor());
}

// The annotation's own text colour comes first. Without it, the kit's own default appearance means
// red, since its colour belongs to the border; another program's default appearance supplies its
// fill colour.
void FreeTextDrawing::UseTextColor() {
  ColorPt color;
  int comp_num = 0;
  m_annot.GetTextColor(color, comp_num);
  if (comp_num > 0) return m_appearance.SetColor(GState::e_fill, color, comp_num);
  if (m_is_own) return m_appearance.SetColor(GState::e_fill, ColorPt(1, 0, 0));
  UseDefaultColor(GState::e_fill);
}

// Without a font in the default appearance it is Arial. "Helv" is the customary resource name in
// forms, not the name of a font, so it is spelt out.
const char* FreeTextDrawing::GetFontName() const {
  const std::string& name = m_parser.GetFontName();
  return name.empty() ? "Arial" : name == "Helv" ? "Helvetica" : name.c_str();
}

}  // namespace

void FreeText::RefreshAppearanceImpl() {
  if (!IsValid()) return;
  const Rect content = GetContentRect();
  // A border wider than the shorter side leaves the appearance as it was: 12 is too much for a
  // content of 100 by 10, while 10 still passes.
  if (GetBorderStyle().width > std::min(content.x2 - content.x1, content.y2 - content.y1)) return;
  FreeTextDrawing(*this, GetOperators(*mp_obj)).Draw();
  // Written only when missing, so that a default appearance from another program survives the
  // refresh.
  if (!mp_obj->FindObj(SDF::e_DA)) SetDefaultAppearance(GetOperators(*mp_obj));
}

}  // namespace flx::PDF::Annots
