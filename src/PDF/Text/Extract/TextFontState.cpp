/*
 * Works out, for one text element after the other, the font record, matrices and signs that place
 * its glyphs on the page and in the layout frame. `Update` has to succeed before a glyph is
 * placed, since the glyph methods read what it sets. Strings that differ only in position reuse
 * the axes and get new offsets.
 */
#include "PDF/Text/Extract/TextFontState.h"

#include <cmath>

#include "Common/Exception.h"
#include "Common/Geometry/PointMath.h"
#include "Common/Numbers.h"

namespace flx::PDF {

using Common::Point;

namespace {

// A Type 3 font may have any scale, so its typical glyph has to tell its size: that is about half as wide.
double GetType3SizeFactor(const Font& font) {
  // A typical width of 4 gives 8, one of 0.5 gives 1.
  const double typical = GetTypicalWidth(font);
  return typical > 0 && (typical < 0.15 || typical > 2) ? 2 * typical : 1;
}

// Gives 1 for 0, so that a coordinate multiplied with it isn't lost.
double Sign(double value) { return value < 0 ? -1 : 1; }

bool HaveSameAxes(const Common::Matrix2D& a, const Common::Matrix2D& b) {
  return a.m_a == b.m_a && a.m_b == b.m_b && a.m_c == b.m_c && a.m_d == b.m_d;
}

}  // namespace

PageFont::PageFont(const Font& used_font)
    : font(used_font),
      dict(font.GetSDFObj()),
      glyphs(FontInfoCache::Get(font)),
      is_horizontal(font.IsHorizontalMode()),
      is_type3(font.GetType() == Font::e_Type3),
      is_backwards(font.GetType3FontMatrix().m_a < 0),
      size_factor(is_type3 ? GetType3SizeFactor(font) : 1) {}

bool TextFontState::Update(const Element& text) {
  const GState& state = *text.GetGState();
  const Font& font = state.GetFont();
  if (!mp_font || mp_font->font.Get() != font.Get()) {
    // Run settings point to these records, which stay in place when the map grows. A font that
    // returns finds its old one, with the reach noted so far.
    mp_font = &m_fonts.try_emplace(font.GetSerial(), font).first->second;
    m_has_axes = false;
  }
  const double size = state.GetFontSize();
  const Point scale{size * state.GetHorizontalScale() / 100, size};
  const Common::Matrix2D matrix = text.GetCTM() * text.GetTextMatrix();
  // Has to compare before the old values are overwritten. Position is left out, as it is renewed
  // below.
  m_has_axes =
      m_has_axes && scale.x == m_scale.x && scale.y == m_scale.y && HaveSameAxes(matrix, m_text_to_page);
  m_scale = scale;
  m_text_to_page = matrix;
  if (!m_has_axes) m_has_axes = UpdateAxes();
  if (!m_has_axes) return false;

  const Point origin{matrix.m_h, matrix.m_v};
  m_run_to_page.m_h = origin.x;
  m_run_to_page.m_v = origin.y;
  m_run_to_layout.m_h = m_mirror * Dot(m_direction, origin);
  m_run_to_layout.m_v = Cross(m_direction, origin);
  UpdateColor(state);
  return true;
}

bool TextFontState::UpdateAxes() {
  const Point x_axis{m_text_to_page.m_a, m_text_to_page.m_b}, y_axis{m_text_to_page.m_c, m_text_to_page.m_d};
  const Point along = mp_font->is_horizontal ? x_axis : y_axis,
              across = mp_font->is_horizontal ? y_axis : x_axis;
  const double length = Length(along);
  m_effective_size = std::fabs(m_scale.y) * Length(y_axis);
  if (length == 0 || m_scale.x == 0 || !std::isfinite(length * m_scale.x * m_effective_size)) return false;

  // Vertical writing with a positive size goes down, against the y axis, hence the minus.
  const double pen_sign =
      mp_font->is_horizontal ? Sign(mp_font->is_backwards ? -m_scale.x : m_scale.x) : -Sign(m_scale.y);
  m_direction = Point{along.x / length, along.y / length} * pen_sign;
  m_rotation_class = GetRotationClass(m_direction);
  m_along_sign = pen_sign * m_mirror;
  // Puts "up" to the left of the pen. With axes (1, 0) and (0, -1) the cross product is -1, and up
  // becomes (0, 1).
  m_across_sign = Sign(Cross(m_direction, across));

  const Point up = across * m_across_sign;
  m_run_to_page = {m_along_sign * along.x, m_along_sign * along.y, up.x, up.y, 0, 0};
  m_run_to_layout = {length, 0, m_mirror * Dot(m_direction, up), Cross(m_direction, up), 0, 0};
  const double tolerance = 1e-9 * length;
  m_is_upright = mp_font->is_horizontal && m_direction.x > 0 && std::fabs(along.y) <= tolerance &&
                 std::fabs(across.x) <= tolerance && (mp_font->is_type3 || across.y * m_scale.y > 0);
  return true;
}

int TextFontState::GetRotationClass(Point direction) {
  // Slightly less than 50 / pi, so that a half turn gives class 49 and not 50.
  constexpr double classes_per_radian = 15.91549;
  // Rounding may take x just beyond 1, where the arc cosine is NaN. As y isn't looked at, up and
  // down share a class.
  return static_cast<int>(std::acos(std::clamp(direction.x, -1.0, 1.0)) * classes_per_radian);
}

void TextFontState::UpdateColor(const GState& state) {
  const ColorSpace& space = state.GetFillColorSpace();
  const ColorPt& color = state.GetFillColor();
  if (space.Get() == m_color_space.Get() && color == m_color) return;
  // Noted before the conversion, so a colour that fails isn't tried again for the next string and
  // stays black.
  m_color_space = space;
  m_color = color;
  m_rgb = {};
  try {
    if (space.GetType() == ColorSpace::e_pattern) return;
    ColorPt rgb;
    space.Convert2RGB(color, rgb);
    m_rgb = {Common::ToByte(rgb[0]), Common::ToByte(rgb[1]), Common::ToByte(rgb[2])};
  } catch (const Common::Exception&) {
    // The text matters more than its colour.
  }
}

Rect TextFontState::ComputeGlyphMetrics(const CharData& character) const {
  return ToTextSpace(character, GetNominalGlyphBox(mp_font->font, GetGlyph(character.char_code)));
}

}  // namespace flx::PDF
