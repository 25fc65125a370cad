#pragma once
#include <algorithm>
#include <array>
#include <cstdint>
#include <limits>
#include <memory>
#include <unordered_map>

#include "PDF/Content/Element.h"
#include "PDF/Content/Read/FontInfoCache.h"

namespace flx::PDF {

// A font, and what one page has shown of it.
struct PageFont {
  explicit PageFont(const Font& used_font);
  void NoteGlyph(const GlyphInfo& glyph) {
    low = std::min(low, is_horizontal ? glyph.cell.y1 : glyph.cell.x1 - glyph.pen_x);
    high = std::max(high, is_horizontal ? glyph.cell.y2 : glyph.cell.x2 - glyph.pen_x);
    has_outlines |= glyph.has_outline;
  }

  const Font font;
  SDF::Obj* const dict;
  const std::shared_ptr<FontInfoCache> glyphs;
  const bool is_horizontal, is_type3;
  // Whether its glyphs advance against the x axis.
  const bool is_backwards;
  // Of the size that its glyphs really have to the stated one.
  const double size_factor;
  // How far its glyphs reach to both sides of the pen, for a size of 1.
  double low = std::numeric_limits<double>::infinity(), high = -low;
  bool has_outlines = false;
};

// The font and geometry of one text element after the other. Beside text space and page space it knows two
// more:
// - Run space is text space, turned and mirrored so that the text is read along x, and lines follow
// downwards.
// - The layout frame is page space, turned so that this holds there too. For right-to-left text it is
// mirrored.
class TextFontState {
public:
  explicit TextFontState(bool right_to_left = false) : m_mirror(right_to_left ? -1 : 1) {}
  // False when the element's matrix or size leaves nothing of the text. Throws "Bad font".
  bool Update(const Element& text);

  // It lives as long as this state.
  PageFont& GetFont() const { return *mp_font; }
  const GlyphInfo& GetGlyph(std::uint32_t code) const {
    return mp_font->glyphs->GetGlyphMetrics(mp_font->font, code);
  }
  // In text space, by the font's advance, ascent and descent.
  Rect ComputeGlyphMetrics(const CharData& character) const;
  // From text space to page space.
  const Common::Matrix2D& GetTextToPage() const { return m_text_to_page; }

  // In run space: the glyph's cell, and the y that the pen moves along.
  Rect PlaceGlyph(const CharData& character, const GlyphInfo& glyph) const {
    const Rect box = ToTextSpace(character, glyph.cell);
    const Common::Point one = ToRunSpace(box.x1, box.y1), other = ToRunSpace(box.x2, box.y2);
    return {std::min(one.x, other.x), std::min(one.y, other.y), std::max(one.x, other.x),
            std::max(one.y, other.y)};
  }
  double GetPenY(const CharData& character, const GlyphInfo& glyph) const {
    return ToRunSpace(character.x + glyph.pen_x * m_scale.x, character.y).y;
  }
  // What the font's `low` and `high` are multiplied with for run space.
  double GetHeightScale() const { return ToRunSpace(m_scale.x, m_scale.y).y; }
  const Common::Matrix2D& GetRunToPage() const { return m_run_to_page; }
  const Common::Matrix2D& GetRunToLayout() const { return m_run_to_layout; }

  // Of the pen on the page, with length 1.
  Common::Point GetDirection() const { return m_direction; }
  // 0 to 49, for each 3.6 degrees that the pen's direction differs from the page's x axis.
  static int GetRotationClass(Common::Point direction);
  int GetRotationClass() const { return m_rotation_class; }
  // Whether the glyphs stand as the page's axes do, neither turned, slanted nor mirrored.
  bool IsUpright() const { return m_is_upright; }
  // The font size on the page.
  double GetEffectiveSize() const { return m_effective_size; }
  // Of the fill. Black for a pattern, and for a colour that can't be converted.
  const std::array<std::uint8_t, 3>& GetColor() const { return m_rgb; }

private:
  Rect ToTextSpace(const CharData& character, const Rect& box) const {
    return {character.x + box.x1 * m_scale.x, character.y + box.y1 * m_scale.y,
            character.x + box.x2 * m_scale.x, character.y + box.y2 * m_scale.y};
  }
  Common::Point ToRunSpace(double x, double y) const {
    return mp_font->is_horizontal ? Common::Point{m_along_sign * x, m_across_sign * y}
                                  : Common::Point{m_along_sign * y, m_across_sign * x};
  }
  bool UpdateAxes();
  void UpdateColor(const GState& state);

  const double m_mirror;
  // By their serial numbers.
  std::unordered_map<std::uint64_t, PageFont> m_fonts;
  PageFont* mp_font = nullptr;
  // From a font size of 1 to text space.
  Common::Point m_scale;
  Common::Matrix2D m_text_to_page;

  // What follows from the three above.
  bool m_has_axes = false;
  double m_along_sign = 1, m_across_sign = 1;
  Common::Point m_direction;
  Common::Matrix2D m_run_to_page, m_run_to_layout;
  int m_rotation_class = 0;
  bool m_is_upright = false;
  double m_effective_size = 0;

  ColorSpace m_color_space;
  ColorPt m_color;
  std::array<std::uint8_t, 3> m_rgb{};
};

}  // namespace flx::PDF
