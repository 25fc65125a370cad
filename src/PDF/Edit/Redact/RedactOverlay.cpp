/*
 * Draws what a page shows once it is redacted: colour over regions, borders, overlay texts and
 * marks where content went. Painter wraps one ElementWriter, which its constructor opens on the
 * page and End closes, so all drawing has to come between the two. Negative regions come first,
 * since they leave themselves as the clip and so cut the positive boxes that follow. DrawBoxes
 * does without Painter and wraps the content stream of a form in operators of its own.
 */
#include "PDF/Edit/Redact/RedactOverlay.h"

#include <algorithm>
#include <memory>
#include <string>

#include "Filters/Codecs/Flate.h"
#include "Filters/FilterReader.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/Read/ContentWalker.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Content/Read/FontInfoCache.h"
#include "PDF/Content/Write/ContentOutput.h"
#include "PDF/Content/Write/ElementWriter.h"
#include "PDF/Edit/Redact/RedactionGeometry.h"
#include "PDF/Pages/Page.h"
#include "SDF/Obj.h"

namespace flx::PDF {

using Appearance = Redactor::Appearance;
using Redaction = Redactor::Redaction;

namespace {

constexpr double s_frame_margin = 100, s_text_margin = 2, s_border_width = 0.8;

class Painter {
public:
  Painter(const Page& page, ElementWriter::ContentPlacement placement, const Appearance& appearance)
      : m_page(page), m_appearance(appearance), m_font(appearance.m_font) {
    m_writer.Begin(page, placement, false);
  }
  void End() { m_writer.End(); }

  void Fill(const Rect& box, const ColorPt& color) { WritePath(CreateRect(box), &color, false, false); }
  void DrawNegatives(const PageRedactions& redactions);
  void DrawPositive(const Rect& box, const UString& text);

private:
  Element* CreateRect(const Rect& box) {
    return m_builder.CreateRect(box.x1, box.y1, box.x2 - box.x1, box.y2 - box.y1);
  }
  Element* CreatePath(const ElementPath& path) {
    return path.types.empty() ? nullptr : m_builder.CreatePath(path.points, path.types);
  }
  void WritePath(Element* path, const ColorPt* fill, bool clip, bool border);
  void DrawBand(const Redaction& negative, const ElementPath& outside);

  bool Shows(const UString& text) const { return m_appearance.m_use_overlay_text && !text.IsEmpty(); }
  Element& CreateRun(ElementBuilder& builder, const UString& text, double size);
  Rect Measure(const UString& text, double size, bool by_outlines);
  double FitFontSize(const Rect& box, const UString& text);
  void DrawText(const Rect& box, const UString& text, int vert_alignment, bool has_backing);

  const Page& m_page;
  const Appearance& m_appearance;
  Font m_font;
  ElementWriter m_writer;
  ElementBuilder m_builder;
};

void SetFillColor(Element& element, const ColorPt& color) {
  element.GetGState()->SetFillColorSpace(ColorSpace::CreateDeviceRGB());
  element.GetGState()->SetFillColor(color);
}

// Null stands for a path without segments and draws nothing. PDF paints a path before its clip
// takes effect, so a border keeps its full width, half of it outside the box.
void Painter::WritePath(Element* path, const ColorPt* fill, bool clip, bool border) {
  if (!path) return;
  path->SetPathFill(fill != nullptr);
  path->SetPathClip(clip);
  path->SetPathStroke(border);
  if (fill) SetFillColor(*path, *fill);
  if (border) {
    path->GetGState()->SetStrokeColorSpace(ColorSpace::CreateDeviceRGB());
    path->GetGState()->SetStrokeColor(ColorPt(0, 0, 0));
    path->GetGState()->SetLineWidth(s_border_width);
  }
  m_writer.WriteElement(path);
}

// Leaves the negative regions as the clip.
void Painter::DrawNegatives(const PageRedactions& redactions) {
  // The kept boxes are cut out of a frame larger than the page: a crop box from 0 to 612 gives a
  // frame from -100 to 712. The rest takes the negative colour.
  const std::vector<Rect> kept = GetRects(redactions.m_negatives);
  Rect frame = m_page.GetBox(Page::e_crop);
  frame.Normalize();
  frame.Inflate(s_frame_margin);
  const ElementPath outside = UniteRedactionRects(SubtractRects({frame}, kept));
  WritePath(CreatePath(outside), &m_appearance.m_negative_color, false, false);
  if (m_appearance.m_mark_removed) {
    const ElementPath marks = UniteRedactionRects(SubtractRects(redactions.m_removed, kept));
    WritePath(CreatePath(marks), &m_appearance.m_removed_color, false, false);
  }
  for (const Redaction& negative : redactions.m_negatives) {
    if (Shows(negative.m_text)) DrawBand(negative, outside);
  }
  // No group surrounds this clip, so it holds for all that is written later. The bands lie outside
  // the kept regions and would vanish if they came after it.
  WritePath(CreatePath(UniteRedactionRects(kept)), nullptr, true, m_appearance.m_border);
}

// The text of a negative region stands above or below it.
void Painter::DrawBand(const Redaction& negative, const ElementPath& outside) {
  const Rect& box = negative.m_bbox;
  // With a largest font size of 12 the band is 16 high. At a box from 100 to 200 it covers 200 to
  // 216 for an alignment above zero, otherwise 84 to 100.
  const double height = m_appearance.m_max_font_size + 2 * s_text_margin;
  const int side = std::clamp(m_appearance.m_vert_alignment, -1, 1);
  const double bottom = side > 0 ? box.y2 : box.y1 - height;
  const Rect band(box.x1, bottom, box.x2, bottom + height);
  m_writer.WriteElement(m_builder.CreateGroupBegin());
  // The two clips intersect: the text stays within its band and off every kept region, not just
  // its own. The group ends both.
  WritePath(CreatePath(outside), nullptr, true, false);
  WritePath(CreateRect(band), nullptr, true, false);
  // The alignment is reversed so that the text stands next to its region: at the bottom of a band
  // above it, at the top of one below.
  DrawText(band, negative.m_text, -side, true);
  m_writer.WriteElement(m_builder.CreateGroupEnd());
}

void Painter::DrawPositive(const Rect& box, const UString& text) {
  m_writer.WriteElement(m_builder.CreateGroupBegin());
  WritePath(CreateRect(box), &m_appearance.m_positive_color, true, m_appearance.m_border);
  if (Shows(text)) DrawText(box, text, m_appearance.m_vert_alignment, false);
  m_writer.WriteElement(m_builder.CreateGroupEnd());
}

// --- Text

Element& Painter::CreateRun(ElementBuilder& builder, const UString& text, double size) {
  // The substitute stays in m_font, so that measuring and drawing use the same font. Only a Type0
  // font gets the text in Unicode; for others it is converted to ASCII.
  if (!m_font || !m_font.GetSDFObj())
    m_font = Font::CreateFromName(*m_page.GetSDFObj()->GetDoc(), "Arial Unicode MS");
  return m_font.GetType() == Font::e_Type0 ? *builder.CreateUnicodeTextRun(text.Units(), m_font, size)
                                           : *builder.CreateTextRun(text.ConvertToAscii(), m_font, size);
}

Rect Painter::Measure(const UString& text, double size, bool by_outlines) {
  ElementBuilder builder;
  const Element& run = CreateRun(builder, text, size);
  Rect box;
  by_outlines ? GetTextBBox(run, box) : run.GetBBox(box);
  return box;
}

// Halves the range until it is no wider than 0.1. From 4 to 24 it tries 14, then 19 if that fits
// or 9 if not, and is done after 8 rounds. A text too large at all sizes ends near the minimum.
double Painter::FitFontSize(const Rect& box, const UString& text) {
  double low = std::min(m_appearance.m_min_font_size, m_appearance.m_max_font_size);
  double high = std::max(m_appearance.m_min_font_size, m_appearance.m_max_font_size);
  const Rect unit = Measure(text, 1, false);
  double size = high;
  for (int round = 0; high - low > 0.1 && round < 1000; ++round) {
    size = (low + high) / 2;
    const bool fits = size * (unit.y2 - unit.y1) < box.y2 - box.y1 - 2 * s_text_margin &&
                      size * (unit.x2 - unit.x1) < box.x2 - box.x1 - 2 * s_text_margin;
    (fits ? low : high) = size;
  }
  return size;
}

void Painter::DrawText(const Rect& box, const UString& text, int vert_alignment, bool has_backing) {
  const double size = FitFontSize(box, text);
  // Both boxes are relative to the start of the baseline, so y1 may be negative. With a box top of
  // 200 and a run.y2 of 9, y becomes 189.
  const Rect run = Measure(text, size, vert_alignment == 0), line = Measure(text, size, false);
  const double y = vert_alignment > 0   ? box.y2 - run.y2 - s_text_margin
                   : vert_alignment < 0 ? box.y1 - run.y1 + s_text_margin
                                        : box.y1 + (box.y2 - box.y1 - (run.y2 - run.y1)) / 2;
  // The offset for right alignment. A line of 60 in a box of 100 leaves 38, so the offsets are 2
  // for left, 19 for centre and 38 for right.
  const double room = box.x2 - box.x1 - (line.x2 - line.x1) - s_text_margin;
  const int horiz_alignment = m_appearance.m_horiz_alignment;
  const double x = box.x1 + (horiz_alignment < 0 ? s_text_margin : horiz_alignment > 0 ? room : room / 2);
  const Common::Matrix2D place(1, 0, 0, 1, x, y);

  // The backing goes first to lie beneath the text, and before the text object, since PDF allows
  // no paths within one.
  if (has_backing) Fill(line.Transform(place), ColorPt(1, 1, 1));
  m_writer.WriteElement(m_builder.CreateTextBegin());
  Element& element = CreateRun(m_builder, text, size);
  element.SetTextMatrix(place);
  SetFillColor(element, m_appearance.m_text_color);
  m_writer.WriteElement(&element);
  m_writer.WriteElement(m_builder.CreateTextEnd());
}

class RemovedContentMarker final : ContentWalker {
public:
  RemovedContentMarker(Painter& painter, const ColorPt& color) : m_painter(painter), m_color(color) {}
  void MarkRemovedContent(const Page& page) {
    ElementReader reader;
    reader.Begin(page);
    Walk(reader, page.GetBox(Page::e_crop), 1 << 22);
  }

private:
  void Visit(const Element& element) override {
    // Paths are left out: one that fills the background would mark the whole page.
    if (Rect box; element.GetType() != Element::e_path && element.GetBBox(box)) m_painter.Fill(box, m_color);
  }

  Painter& m_painter;
  const ColorPt& m_color;
};

}  // namespace

std::vector<Rect> GetRects(std::span<const Redaction> redactions) {
  std::vector<Rect> rects;
  for (const Redaction& redaction : redactions) rects.push_back(redaction.m_bbox);
  return rects;
}

void DrawOverlay(const Page& page, const PageRedactions& redactions, const Appearance& appearance) {
  Painter painter(page, ElementWriter::e_over, appearance);
  if (!redactions.m_negatives.empty()) painter.DrawNegatives(redactions);
  for (const Redaction& positive : redactions.m_positives) {
    if (redactions.m_negatives.empty()) painter.DrawPositive(positive.m_bbox, positive.m_text);
    // A positive region is drawn once for each negative one it meets, with its text fitted anew to
    // the common part. Where it meets none, nothing is drawn.
    for (const Redaction& negative : redactions.m_negatives) {
      if (Rect box; box.IntersectRect(positive.m_bbox, negative.m_bbox))
        painter.DrawPositive(box, positive.m_text);
    }
  }
  painter.End();
}

void DrawBoxes(SDF::Obj& form, std::span<const Rect> regions, const ColorPt& color) {
  ContentOutput content;
  // The pair of q and Q undoes what the old content does to matrix and clip, which would otherwise
  // move or cut the boxes. The line break keeps Q apart from the last token.
  content.WriteOperator("q");
  const auto old_content = form.GetDecodedStream();
  Filters::FilterReader reader(*old_content);
  content.GetWriter().WriteFilter(reader);
  content.WriteOperator("\nQ");
  content.WriteOperator("q");
  content.WriteOperator({color[0], color[1], color[2]}, "rg");
  for (const Rect& region : regions)
    content.WriteOperator({region.x1, region.y1, region.x2 - region.x1, region.y2 - region.y1}, "re");
  content.WriteOperator("f");
  content.WriteOperator("Q");
  form.SetStreamData(content.GetData(), std::make_unique<Filters::FlateEncode>(nullptr));
}

void DrawRemovedPage(const Page& page, const Appearance& appearance) {
  Painter painter(page, ElementWriter::e_replace, appearance);
  painter.Fill(page.GetBox(Page::e_crop), appearance.m_negative_color);
  if (appearance.m_mark_removed)
    RemovedContentMarker(painter, appearance.m_removed_color).MarkRemovedContent(page);
  painter.End();
}

}  // namespace flx::PDF
