/*
 * Writes shaped glyphs as PDF text. AddGlyphs sets font, size and colour, then WriteGlyph gathers
 * codes in m_codes until a gap or another height makes ShowCodes write them. The text object stays
 * open from one call to the next, and EndText has to close it before a path can be drawn.
 */
#include "Layout/ToPDF/FlowTextWriter.h"

#include <cmath>

#include "Common/Exception.h"
#include "Common/Geometry/Matrix2D.h"
#include "Layout/Fonts/LayoutFonts.h"
#include "Layout/ToPDF/FlowColor.h"
#include "Layout/ToPDF/FlowToPDFFontFactory.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/Write/ElementWriterImpl.h"

namespace flx::PDF {

void FlowTextWriter::AddGlyphs(std::span<const ShapedGlyph> glyphs, const FlowPen& pen) {
  if (glyphs.empty()) return;
  if (!mp_face)
    throw Common::Exception("mp_impl", __LINE__, __FILE__, "flx::PDF::Font::IsEmbedded", "Bad font");
  static const Layout::SimpleTextStyle default_style;
  const Layout::SimpleTextStyle& style = mp_style ? *mp_style : default_style;
  FlowFont& font = m_fonts.GetFaceFont(*mp_face);
  const auto [width, height] = Layout::ActualPointSize(style, *mp_face);
  // The height is in 64ths of a point: 768 gives size 12 if the font's scale is 1. In the ratio
  // below, the 64 cancels out.
  const double size = height / 64.0 * font.GetScaleY();
  const double scale_x = width * font.GetScaleX() / (height * font.GetScaleY());
  SetLook(font, size, style.GetColor());

  // A thousandth of the font size in layout units, 40 to a point. Size 12 without stretching gives
  // 0.48.
  Line line = {.unit = size * scale_x / 1000 * 40};
  bool has_line = false;
  while (!glyphs.empty()) {
    std::size_t count = 1;
    while (count < glyphs.size() && glyphs[count].glyph_index == 0 && glyphs[count].byte_count == 0) ++count;
    const std::span<const ShapedGlyph> glyph = glyphs.first(count);
    glyphs = glyphs.subspan(count);
    // The width of a skipped glyph isn't added to line.end, so the next glyph sees it as a gap.
    if (IsIgnorable(glyph[0].code_point)) continue;
    if (!has_line || glyph[0].y != line.y) {
      // What waits belongs to the old place and has to be written before the matrix changes.
      ShowCodes();
      const Common::Point start = pen.GetPoint({glyph[0].x, glyph[0].y});
      m_writer.GetOutput().WriteOperator(Common::Matrix2D(scale_x, 0, 0, 1, start.x, start.y), "Tm");
      line.y = glyph[0].y;
      line.end = glyph[0].x;
      has_line = true;
    }
    WriteGlyph(font, glyph, line);
  }
  // Nothing may wait beyond this call, as the next one can change the font that the codes belong
  // to.
  ShowCodes();
}

void FlowTextWriter::WriteGlyph(FlowFont& font, std::span<const ShapedGlyph> glyph, Line& line) {
  // The places are whole units, so smaller distances mean nothing.
  constexpr double tolerance = 1;
  const double gap = glyph[0].x - line.end;
  if (std::abs(gap) > tolerance) {
    // Writes the earlier codes with their own adjustment before a new one is set.
    ShowCodes();
    // PDF subtracts the adjustment, so a gap to the right is negative. With a unit of 0.48, a gap
    // of 10 gives -21, which moves 10.08. The line below records this real distance, so rounding
    // errors don't add up.
    m_adjustment = std::round(-gap / line.unit);
    line.end -= m_adjustment * line.unit;
  }
  line.end += font.Encode(glyph, m_codes, m_failed_count) * line.unit;
}

void FlowTextWriter::ShowCodes() {
  if (m_codes.empty()) return;
  m_writer.GetOutput().ShowText({reinterpret_cast<const std::uint8_t*>(m_codes.data()), m_codes.size()},
                                m_adjustment);
  m_codes.clear();
  m_adjustment = 0;
}

// Each line of a paragraph brings its style and face again.
void FlowTextWriter::SetLook(FlowFont& font, double size, Layout::ARGB color) {
  const Look look = {&font, size, color};
  if (look == m_look) return;
  Element* const begin = m_builder.CreateTextBegin(font.GetFont(), size);
  SetColor(*begin->GetGState(), GState::e_fill, color);
  // A font in m_look means that a text object is open. Another can't begin inside it, so only the
  // changes of state are written.
  if (m_look.font) {
    m_writer.WriteGStateChanges(begin);
  } else {
    m_writer.WriteElement(begin);
  }
  m_look = look;
}

void FlowTextWriter::EndText() {
  if (m_look.font) m_writer.WriteElement(m_builder.CreateTextEnd());
  // Makes the next glyphs open a new text object, even if they look the same.
  m_look = {};
}

}  // namespace flx::PDF
