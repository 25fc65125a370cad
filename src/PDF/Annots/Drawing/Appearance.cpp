/*
 * Collects the drawing of an annotation in a content stream and attaches it at the end. The
 * constructor opens the writer on the shown stream or a new one; the setters change the builder's
 * graphics state, which the elements created afterwards take on. Path methods gather subpaths
 * until Paint writes them as one element, while DrawText writes a whole text object at once. Cover
 * collects the room that the drawing needs, and Install, which comes last, grows the rectangle by
 * it and closes the stream.
 */
#include "PDF/Annots/Drawing/Appearance.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Common/Exception.h"
#include "FontSupport/Bidi.h"
#include "PDF/Annots/AnnotsUtil.h"
#include "PDF/Annots/Drawing/TextInBox.h"
#include "PDF/Annots/Entries.h"
#include "PDF/Annots/Markup.h"
#include "PDF/Content/Build/ElementBuilderImpl.h"

namespace flx::PDF::Annots {

Appearance::Appearance(Annot& annot, Target target) : m_annot(annot) {
  // An appearance that isn't a stream, such as a dictionary of states, can't be rewritten, so the
  // drawing then gets a new stream.
  SDF::Obj* const shown = target == e_same_stream ? annot.GetAppearance() : nullptr;
  m_writer.BeginAppearance(GetDocOf(annot), shown && shown->IsStream() ? shown : nullptr);
}

// --- The graphics state

GState& Appearance::GetState() { return m_builder.GetImpl().GetState(); }

void Appearance::SetColor(GState::Side side, const ColorPt& color, int comp_num) {
  // The space goes first, because in PDF choosing a colour space resets the colour.
  GetState().SetColorSpace(side, DeviceColorSpaceForCount(comp_num));
  GetState().SetColor(side, color);
}

void Appearance::SetOpacity(double opacity) {
  // Setting even the default would cost each appearance a resource.
  if (opacity != GetState().GetStrokeOpacity()) GetState().SetStrokeOpacity(opacity);
  if (opacity != GetState().GetFillOpacity()) GetState().SetFillOpacity(opacity);
}

double Appearance::UseBorderStyle() {
  const double width = std::max(m_annot.GetBorderStyle().width, 0.0);
  // In PDF a width of 0 still strokes the thinnest possible line, so a caller that wants no border
  // then has to check the returned width.
  GetState().SetLineWidth(width);
  GetState().SetDashPattern(GetDrawnDashes(m_annot), 0);
  return width;
}

double Appearance::UsePen() {
  SetColor(GState::e_stroke, m_annot.GetColor(), m_annot.GetColorCompNum());
  return UseBorderStyle();
}

bool Appearance::UseInteriorColor(const Markup& annot) {
  const int comp_num = annot.GetInteriorColorCompNum();
  // Without an interior colour the fill colour stays what it was, so the result has to be checked
  // before filling.
  if (comp_num > 0) SetColor(GState::e_fill, annot.GetInteriorColor(), comp_num);
  return comp_num > 0;
}

void Appearance::UseWindingRule() { m_builder.GetImpl().SetWindingFill(true); }

// --- Paths

ElementBuilder& Appearance::GetPath() {
  // Only the first segment after a Paint begins a path; later ones join it.
  if (!std::exchange(m_is_in_path, true)) m_builder.PathBegin();
  return m_builder;
}

void Appearance::MoveTo(const Point& point) { GetPath().MoveTo(point.x, point.y); }
void Appearance::LineTo(const Point& point) { GetPath().LineTo(point.x, point.y); }
void Appearance::CurveTo(const Point& control1, const Point& control2, const Point& end) {
  GetPath().CurveTo(control1.x, control1.y, control2.x, control2.y, end.x, end.y);
}
void Appearance::ArcTo(const Rect& box, double start, double sweep) {
  GetPath().PathArcTo(box.x1, box.y1, box.x2 - box.x1, box.y2 - box.y1, start, sweep);
}
void Appearance::ClosePath() { GetPath().ClosePath(); }

void Appearance::AddPolyline(std::span<const Point> points) {
  MoveTo(points.front());
  for (const Point& point : points.subspan(1)) LineTo(point);
}

void Appearance::AddPolygon(std::span<const Point> points) {
  AddPolyline(points);
  ClosePath();
}

void Appearance::AddRect(const Rect& box, double hr, double vr) {
  const double width = box.x2 - box.x1, height = box.y2 - box.y1;
  // The size of the ellipse at each corner.
  const double dx = std::min(2 * hr, width), dy = std::min(2 * vr, height);
  if (dx > 0 && dy > 0) {
    // Runs counterclockwise from the bottom side. Each ArcTo draws the straight side up to its
    // arc, and the last arc ends where the path started.
    MoveTo({box.x1 + dx / 2, box.y1});
    ArcTo({box.x2 - dx, box.y1, box.x2, box.y1 + dy}, 270, 90);
    ArcTo({box.x2 - dx, box.y2 - dy, box.x2, box.y2}, 0, 90);
    ArcTo({box.x1, box.y2 - dy, box.x1 + dx, box.y2}, 90, 90);
    ArcTo({box.x1, box.y1, box.x1 + dx, box.y1 + dy}, 180, 90);
  } else {
    GetPath().Rect(box.x1, box.y1, width, height);
  }
  ClosePath();
}

void Appearance::AddEllipse(const Rect& box) {
  const double rx = (box.x2 - box.x1) / 2, ry = (box.y2 - box.y1) / 2;
  GetPath().PathEllipse(box.x1 + rx, box.y1 + ry, rx, ry);
}

Rect Appearance::Paint(bool stroke, bool fill) {
  Element* const path = GetPath().PathEnd();
  m_is_in_path = false;
  path->SetPathStroke(stroke);
  path->SetPathFill(fill);
  m_writer.WriteElement(path);
  Rect box;
  path->GetBBox(box);
  return box;
}

void Appearance::PaintTinted(const ColorPt& outline, const ColorPt& tint, double opacity) {
  GetState().SetLineWidth(1);
  SetColor(GState::e_stroke, outline);
  SetColor(GState::e_fill, tint);
  GetState().SetStrokeOpacity(opacity);
  // An opacity of 0.8 gives an outline of 0.8 and a fill of 0.5, while 0.3 holds for both.
  GetState().SetFillOpacity(std::min(opacity, 0.5));
  Paint(true, true);
}

// --- Text

Rect Appearance::DrawText(const TextEncoder& encoder, double size, const UString& text,
                          const Common::Matrix2D& matrix) {
  // Starts as the point where the text begins, so that a text without visible runs returns that
  // point.
  Rect drawn(matrix.m_h, matrix.m_v, matrix.m_h, matrix.m_v);
  m_writer.WriteElement(m_builder.CreateTextBegin(encoder.GetFont(), size));
  const std::vector<std::u16string_view> lines = SplitTextLines(text.Units());
  for (std::size_t i = 0; i < lines.size(); ++i) {
    if (i > 0) m_writer.WriteElement(m_builder.CreateTextNewLine(0, -size * s_line_spacing));
    // PDF shows codes from left to right in the order given, so right-to-left text is reordered
    // before it is encoded.
    Element* const run = m_builder.CreateTextRun(
        encoder.Encode(FontSupport::ToVisualOrder(lines[i], FontSupport::IsMostlyRightToLeft(lines[i]))));
    // The later lines get their place from the text new line, relative to the line before.
    if (i == 0) run->SetTextMatrix(matrix);
    m_writer.WriteElement(run);
    if (Rect box; run->GetBBox(box)) drawn.Unite(box);
  }
  m_writer.WriteElement(m_builder.CreateTextEnd());
  return drawn;
}

// --- The end

void Appearance::Cover(const Rect& box) {
  // An infinite or NaN extent would spoil the annotation's rectangle for good.
  if (!std::isfinite(box.x2 - box.x1) || !std::isfinite(box.y2 - box.y1)) return;
  if (!m_covered) m_covered = box;
  m_covered->Unite(box);
}

bool Appearance::OutgrowsRect() const { return m_covered && !m_annot.GetRect().ContainsRect(*m_covered); }

void Appearance::Install(const char* state_name) {
  if (OutgrowsRect()) m_annot.ExpandRect(*m_covered);
  // Read after the rectangle has grown, so that the box of the stream covers the whole drawing.
  const Rect box = m_annot.GetRect();
  SDF::Obj* const stream = m_writer.End();
  // The drawing is in page coordinates, and a matrix left in a reused stream would move it.
  stream->Erase(SDF::e_Matrix);
  m_annot.SetAppearance(Annot::AddDefaultApp(stream, box), Annot::e_normal, state_name);
}

}  // namespace flx::PDF::Annots
