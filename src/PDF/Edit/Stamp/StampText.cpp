/*
 * Lays out a stamp's text once, at size 1, and reuses that layout for whatever size is asked for.
 * The constructor splits the text, measures the lines, refuses a text that would show nothing, and
 * then derives the indents and the turned box, each step needing the one before. CreateForm
 * multiplies the same numbers by the real size, so the form agrees with what GetBox gives for it.
 */
#include "PDF/Edit/Stamp/StampText.h"

#include <algorithm>

#include "Common/Exception.h"
#include "FontSupport/Bidi.h"
#include "PDF/Annots/Drawing/TextInBox.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/Write/ElementWriter.h"
#include "SDF/Obj.h"

namespace flx::PDF::stamper {

using Common::Matrix2D;

namespace {

// For whoever edits the text: the lines here are moved one by one.
constexpr double s_leading = 15;

double GetWidth(const Rect& box) { return box.x2 - box.x1; }

}  // namespace

StampText::StampText(const UString& text, const Font& font, Stamper::TextAlignment alignment,
                     const Matrix2D& rotation)
    : m_font(font), m_rotation(rotation) {
  for (const std::u16string_view line : SplitTextLines(text.Units()))
    m_lines.push_back({FontSupport::ToShownLine(line)});
  MeasureLines();
  // False for a text without lines too, so the code below can rely on m_lines[0]. Checked before
  // the glyphs, to tell an empty text from one that no font covers.
  const bool has_area = std::any_of(m_lines.begin(), m_lines.end(), [](const Line& line) {
    return GetWidth(line.box) > 0 && line.box.y2 > line.box.y1;
  });
  FLX_CHECK(has_area, "The text of the stamp is empty");
  FLX_CHECK(IsVisible(), "No installed font has the text of the stamp");
  AlignLines(alignment);
  m_box = UniteLines();
}

void StampText::MeasureLines() {
  ElementBuilder builder;
  for (Line& line : m_lines) {
    builder.CreateTextBegin(m_font, 1);
    // A run without a box counts as blank, with a width of 0.
    if (!builder.CreateUnicodeTextRun(line.text)->GetBBox(line.box)) line.box = {};
    builder.CreateTextEnd();
  }
}

bool StampText::IsVisible() const {
  ElementBuilder builder;
  builder.CreateTextBegin(m_font, 1);
  return std::any_of(m_lines.begin(), m_lines.end(), [&](const Line& line) {
    for (CharIterator itr = builder.CreateUnicodeTextRun(line.text)->GetCharIterator(); itr.HasNext(); ++itr)
      if (m_font.IsVisible(itr->char_code)) return true;
    return false;
  });
}

void StampText::AlignLines(Stamper::TextAlignment alignment) {
  double max_width = 0;
  for (const Line& line : m_lines) max_width = std::max(max_width, GetWidth(line.box));
  const double share = alignment == Stamper::e_align_left     ? 0
                       : alignment == Stamper::e_align_center ? 0.5
                                                              : 1;
  // Centred widths of 4 and 10 give indents of (10 - 4) * 0.5 = 3 and 0; aligned right, 6 and 0.
  for (Line& line : m_lines) line.indent = (max_width - GetWidth(line.box)) * share;
}

Rect StampText::UniteLines() const {
  const auto place = [&](std::size_t i) {
    // The shift applies before the rotation, so the lines stay parallel however the text is
    // turned.
    const Matrix2D shift(1, 0, 0, 1, m_lines[i].indent, -s_line_spacing * static_cast<double>(i));
    return m_lines[i].box.Transform(m_rotation * shift);
  };
  // The first line counts even when it is blank.
  Rect box = place(0);
  for (std::size_t i = 1; i < m_lines.size(); ++i) {
    if (GetWidth(m_lines[i].box) > 0) box.Unite(place(i));
  }
  return box;
}

SDF::Obj& StampText::CreateForm(SDF::SDFDoc& doc, double size, const ColorPt& rgb) const {
  ElementBuilder builder;
  ElementWriter writer;
  writer.Begin(doc);
  writer.WriteElement(builder.CreateTextBegin(m_font, size));
  for (std::size_t i = 0; i < m_lines.size(); ++i) {
    if (i > 0) {
      // A new line starts relative to the one before, so only the difference counts: indents of 3
      // and 0 at size 12 move the start by -36.
      const double dx = m_lines[i].indent - m_lines[i - 1].indent;
      writer.WriteElement(builder.CreateTextNewLine(dx * size, -s_line_spacing * size));
    }
    Element* const run = builder.CreateUnicodeTextRun(m_lines[i].text);
    // Later runs need no matrix, as the line moves follow the turned axes of this one. The indent
    // is multiplied by the size here because the font size doesn't act on the matrix's shift.
    if (i == 0) run->SetTextMatrix(m_rotation * Matrix2D(1, 0, 0, 1, m_lines[0].indent * size, 0));
    GState& state = *run->GetGState();
    state.SetLeading(s_leading);
    for (const GState::Side side : {GState::e_stroke, GState::e_fill}) {
      state.SetColorSpace(side, ColorSpace::CreateDeviceRGB());
      state.SetColor(side, rgb);
    }
    writer.WriteElement(run);
  }
  writer.WriteElement(builder.CreateTextEnd());
  SDF::Obj& form = *writer.End();
  form.PutName(SDF::e_Subtype, SDF::e_Form);
  return form;
}

}  // namespace flx::PDF::stamper
