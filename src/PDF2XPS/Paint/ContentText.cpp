// Text, as glyphs where viewers can show them so, and else as outlines.
#include <algorithm>
#include <cmath>

#include "Common/Geometry/PointMath.h"
#include "Common/Numbers.h"
#include "PDF/Content/Element.h"
#include "PDF2XPS/Paint/ContentState.h"
#include "PDF2XPS/TextListener.h"
#include "XPS/Elements/Brush.h"

namespace flx::pdf2xps {
namespace {

using Common::Matrix2D;
using Common::Point;
using PDF::Element;
using PDF::GState;

// The outlines of a text, in the space of its CTM.
PDF::GlyphOutline GetTextOutline(const Element& text) {
  const GState& state = *text.GetGState();
  const PDF::Font& font = state.GetFont();
  // A glyph 500 units wide in an em of 1000 is 6 wide at size 12. The lower bound of 1 prevents a
  // division by zero.
  const double scale = state.GetFontSize() / std::max<int>(1, font.GetUnitsPerEm());
  const Matrix2D from_glyph(scale * state.GetHorizontalScale() / 100, 0, 0, -scale, 0, 0);
  PDF::GlyphOutline result, glyph;
  for (PDF::CharIterator it = text.GetCharIterator(); it.HasNext(); ++it) {
    if (!font.GetGlyphPath(it->char_code, glyph, true)) continue;
    // Read from the right: the glyph is scaled and turned upright, moved to its place in the text,
    // and then put through the text matrix. The CTM is left to the callers.
    glyph.Transform(text.GetTextMatrix() * Matrix2D(1, 0, 0, 1, it->x, it->y) * from_glyph);
    result.operators.insert(result.operators.end(), glyph.operators.begin(), glyph.operators.end());
    result.points.insert(result.points.end(), glyph.points.begin(), glyph.points.end());
  }
  return result;
}

}  // namespace

// Plain fills become glyphs. Strokes, patterns and the like become outlines, with blank glyphs
// beside them for selection. Clipping text is also collected in the level, whether or not it is
// painted.
void ContentWriter::ProcessText(Element& text, Level& level) {
  const GState& state = *text.GetGState();
  if (!state.GetFont() || !text.GetCharIterator().HasNext()) return;
  const GState::TextRenderingMode mode = state.GetTextRenderMode();
  if (state.GetFont().GetType() == PDF::Font::e_Type3) {
    if (mode == GState::e_clip_text || !IsVisible(text, level.layer)) return;
    if (mode != GState::e_invisible_text) ProcessType3Text(text, level.layer);
    if (RemovesGlyphs(text)) return TellListener(text, 0);
    // Readers can't select drawings, so there is a copy of blank glyphs.
    return PaintGlyphs(text, level.layer, nullptr);
  }

  const bool is_visible = IsVisible(text, level.layer);
  const bool fills = PDF::IsFillingMode(mode), strokes = PDF::IsStrokingMode(mode);
  const bool has_glyphs = !RemovesGlyphs(text);
  // A translucent fill that also has a stroke isn't plain, because both must reach PaintSolidShape
  // as one shape to get their common opacity.
  const bool is_plain = has_glyphs && fills && !IsPatternSpace(state.GetFillColorSpace()) &&
                        !IsUnseen(state.GetFillColorSpace()) && state.GetFillOpacity() > 0 &&
                        !(strokes && state.GetFillOpacity() < 1);
  // Clipping stands outside the test for visibility, since hidden text still clips what follows.
  const bool needs_outline = (is_visible && (strokes || (fills && !is_plain))) || PDF::IsClippingMode(mode);
  const PDF::GlyphOutline outline = needs_outline ? GetTextOutline(text) : PDF::GlyphOutline();
  if (is_visible) {
    std::shared_ptr<const xps::Brush> fill;
    if (is_plain) {
      // Only plain glyphs need this here, as PaintShape does it for outlines.
      CheckBlending(text, level.layer);
      fill = MakeSolidBrush(ToRGB(state.GetFillColorSpace(), state.GetFillColor()),
                            Common::Clip(state.GetFillOpacity(), 0, 1));
    }
    if (has_glyphs)
      PaintGlyphs(text, level.layer, std::move(fill));
    else
      TellListener(text, 0);
    if ((strokes || (fills && !is_plain)) && !outline.points.empty())
      PaintShape(text, {{outline.operators, outline.points}, fills && !is_plain, strokes, true}, level.layer);
  }
  if (!PDF::IsClippingMode(mode)) return;
  if (!level.text_clip) level.text_clip = std::make_unique<TextClip>();
  PDF::GlyphOutline& clip = level.text_clip->outline;
  // Only the points added now are mapped. Earlier texts went through their own CTM already and
  // must not be mapped again.
  const std::size_t start = clip.points.size();
  clip.operators.insert(clip.operators.end(), outline.operators.begin(), outline.operators.end());
  clip.points.insert(clip.points.end(), outline.points.begin(), outline.points.end());
  for (std::size_t i = start; i + 1 < clip.points.size(); i += 2)
    text.GetCTM().Map(clip.points[i], clip.points[i + 1]);
}

// Whether the text may only be outlines: some viewers can't place glyphs that are turned, slanted or
// stretched.
bool ContentWriter::RemovesGlyphs(const Element& text) const {
  if (!m_conversion.context.m_settings.m_removes_rotated_text) return false;
  const Matrix2D matrix = m_page.to_view * m_to_page * text.GetCTM() * text.GetTextMatrix() *
                          Matrix2D(text.GetGState()->GetHorizontalScale() / 100, 0, 0, 1, 0, 0);
  // KeepsShapes lets evenly scaled turns through, so the second test catches them: a quarter turn
  // has m_a = 0 and m_b = 1 and is removed. A half turn has m_b = 0 and keeps its glyphs.
  return !KeepsShapes(matrix) || std::fabs(matrix.m_b) > 1e-5 * std::fabs(matrix.m_a);
}

// Adds glyphs to the pending run, which may go on from an earlier text and stays open afterwards.
// A null fill asks for blank glyphs.
void ContentWriter::PaintGlyphs(Element& text, const LayerPtr& layer,
                                std::shared_ptr<const xps::Brush> fill) {
  const GState& state = *text.GetGState();
  const double size = state.GetFontSize() * FontPart::GetEmSize(state.GetFont());
  const Matrix2D to_layer = text.GetCTM() * text.GetTextMatrix();
  GlyphRun::Style style;
  style.em_matrix = to_layer * Matrix2D(size * state.GetHorizontalScale() / 100, 0, 0, size, 0, 0);
  // The position goes to the run with each glyph. Left in here, it would make the style differ
  // from text to text.
  style.em_matrix.m_h = style.em_matrix.m_v = 0;
  const double area = GetDeterminant(style.em_matrix);
  // Written so that a NaN fails as well. Glyphs squeezed to a line or a point have nothing to
  // show.
  if (!(std::fabs(area) > 1e-10) || !std::isfinite(area)) return;
  style.layer = PrepareLayer(text, layer);
  if (!style.layer) return;
  style.is_invisible = !fill;
  if (fill) style.blend_mode = GetBlendName(state);
  // One transparent brush serves all blank text, so that its styles have the same fill.
  if (!fill && !m_invisible_brush)
    m_invisible_brush = std::make_shared<xps::SolidColorBrush>(xps::Color::ColorFromRGB(0, 0, 0, 0));
  style.fill = fill ? std::move(fill) : m_invisible_brush;
  style.is_vertical = !state.GetFont().IsHorizontalMode();
  std::size_t glyph_count = 0;
  for (PDF::CharIterator it = text.GetCharIterator(); it.HasNext(); ++it) {
    // Looked up for each character, since the part may change within a text, and the style's font
    // with it.
    const FontParts::Entry entry = m_conversion.fonts.Find(state.GetFont(), it->char_code);
    // Characters without a record are neither written nor counted, so the listener may hear of
    // fewer glyphs than the text has characters.
    if (!entry.record) continue;
    ++glyph_count;
    m_page.part_names.insert(entry.part->GetPartName());
    style.font = entry.part;
    const Point place = to_layer * Point{it->x, it->y};
    // When the run can't take the glyph, it is ended and the same glyph starts the next one.
    if (m_run.Append(style, *entry.record, place)) continue;
    EndRun();
    m_run.Append(style, *entry.record, place);
  }
  TellListener(text, glyph_count);
  ++m_page.element_count;
}

void ContentWriter::TellListener(const Element& text, std::size_t glyph_count) const {
  if (m_conversion.text_listener && m_sink.IsPage())
    m_conversion.text_listener->OnText(text, glyph_count, m_to_page.IsIdentity());
}

}  // namespace flx::pdf2xps
