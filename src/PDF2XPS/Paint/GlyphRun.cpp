#include "PDF2XPS/Paint/GlyphRun.h"

#include <cmath>

#include "Common/Geometry/PointMath.h"
#include "PDF2XPS/Package/FontParts.h"
#include "XPS/Elements/Brush.h"

namespace flx::pdf2xps {
namespace {

// In ems. Nobody sees less.
constexpr double s_em_tolerance = 0.001;
// The next column of a table isn't the same line of text.
constexpr double s_widest_gap = 10;
constexpr std::size_t s_longest_run = 5000;

// In hundredths of an em, with no more digits than are worth writing.
double ToHundredths(double ems) { return std::round(ems * 1e4) / 100; }

}  // namespace

bool GlyphRun::Style::Matches(const Style& other) const {
  const Common::Matrix2D &a = em_matrix, &b = other.em_matrix;
  const double tolerance = 1e-6 * (std::fabs(a.m_a) + std::fabs(a.m_b));
  const auto is_near = [=](double x, double y) { return std::fabs(x - y) <= tolerance; };
  return font == other.font && layer == other.layer && fill == other.fill && blend_mode == other.blend_mode &&
         is_vertical == other.is_vertical && is_near(a.m_a, b.m_a) && is_near(a.m_b, b.m_b) &&
         is_near(a.m_c, b.m_c) && is_near(a.m_d, b.m_d);
}

bool GlyphRun::Append(const Style& style, const CodeRecord& character, Common::Point place) {
  xps::GlyphIndex index;
  if (IsEmpty()) {
    m_style = style;
    m_origin = place;
    m_to_ems = style.em_matrix.Inverse();
    m_last = m_pen = 0;
  } else {
    if (!m_style.Matches(style) || m_indices.size() >= s_longest_run) return false;
    const Common::Point ems = m_to_ems * (place - m_origin);
    if (!style.is_vertical) {
      if (!PlaceOnLine(ems.x, ems.y)) return false;
    } else {
      index.u_offset = ToHundredths(ems.x);
      index.v_offset = ToHundredths(ems.y);
    }
  }
  index.has_index = character.needs_index;
  index.glyph_index = character.needs_index ? character.glyph : 0;
  index.code_units = static_cast<std::uint16_t>(character.text.size());
  // All offsets count from the origin then.
  index.has_advance = style.is_vertical;
  m_indices.push_back(index);
  m_text += character.text;
  m_last = m_pen;
  if (!style.is_vertical) m_pen += character.width;
  return true;
}

// Viewers add up the advances, so that of the last character is changed where the sum would be off.
bool GlyphRun::PlaceOnLine(double x, double y) {
  if (std::fabs(y) > s_em_tolerance || x < m_last || x > m_pen + s_widest_gap) return false;
  if (std::fabs(x - m_pen) <= s_em_tolerance) return true;
  xps::GlyphIndex& last = m_indices.back();
  last.has_advance = true;
  last.advance = ToHundredths(x - m_last);
  m_pen = m_last + last.advance / 100;
  return true;
}

void GlyphRun::Write(ElementSink& sink) {
  if (IsEmpty()) return;
  xps::Glyphs glyphs;
  glyphs.SetFontUri(m_style.font->GetPartName());
  glyphs.SetFontRenderingEmSize(1);
  const Common::Matrix2D& m = m_style.em_matrix;
  // Glyphs stand on a y axis that points down.
  glyphs.SetRenderTransform(m.m_a, m.m_b, -m.m_c, -m.m_d, m_origin.x, m_origin.y);
  glyphs.SetFill(m_style.fill);
  glyphs.SetBlendMode(std::string(m_style.blend_mode));
  glyphs.SetText(UString(std::move(m_text)));
  glyphs.SetIndices(std::move(m_indices));
  m_indices.clear();
  m_text.clear();
  sink.Write(glyphs, m_style.layer);
}

}  // namespace flx::pdf2xps
