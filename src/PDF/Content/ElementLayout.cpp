/*
 * Works out where each character of a string goes and where the text position ends, and tells
 * whether an element clips or paints. LayoutTextRun resets the layout, applies the element's own
 * adjustment and then feeds the codes to a Typesetter, which writes straight into the caller's
 * layout. Composite fonts take a path of their own, as their codes vary in length. `layout.end` is
 * the running text position, so a glyph has to be placed before its advance is added.
 */
#include "PDF/Content/ElementLayout.h"

#include <algorithm>

#include "PDF/Content/Element.h"

namespace flx::PDF {

namespace {

// Sets one glyph after the other, by the rules of ISO 32000-1, 9.4.4.
class Typesetter {
public:
  // Folds the font size into the glyph scale: 0.001 at size 12 gives 0.012, so a width of 500
  // becomes 6 units. The horizontal scale comes as a percentage.
  Typesetter(const GState& state, double glyph_scale, TextLayout& layout)
      : m_glyph_scale(glyph_scale * state.GetFontSize()),
        m_horizontal_scale(state.GetHorizontalScale() / 100),
        m_char_spacing(state.GetCharSpacing()),
        m_word_spacing(state.GetWordSpacing()),
        m_rise(state.GetTextRise()),
        m_layout(layout) {}

  // The horizontal scale covers the spacing too. Width 500 at size 12 with a character spacing of
  // 1 and a scale of 50 % advances by (6 + 1) * 0.5 = 3.5.
  void AddHorizontal(double width, bool is_space) {
    Place(0, m_rise);
    const double advance = GetAdvance(width, is_space) * m_horizontal_scale;
    m_layout.end.x += advance;
    m_layout.length += advance;
  }
  // The origin is given in glyph space and gets subtracted: (250, 880) at size 10 moves the glyph
  // by -2.5 and -8.8. The horizontal scale narrows the sideways shift but leaves the advance along
  // y alone.
  void AddVertical(double height, Common::Point origin, bool is_space) {
    Place(-origin.x * m_glyph_scale * m_horizontal_scale, m_rise - origin.y * m_glyph_scale);
    const double advance = GetAdvance(height, is_space);
    m_layout.end.y += advance;
    m_layout.length += advance;
  }

private:
  void Place(double dx, double dy) {
    m_layout.positions.push_back(m_layout.end.x + dx);
    m_layout.positions.push_back(m_layout.end.y + dy);
  }
  double GetAdvance(double extent, bool is_space) const {
    return extent * m_glyph_scale + m_char_spacing + (is_space ? m_word_spacing : 0);
  }

  const double m_glyph_scale, m_horizontal_scale, m_char_spacing, m_word_spacing, m_rise;
  TextLayout& m_layout;
};

void LayoutCompositeText(const Font& font, std::span<const std::uint8_t> text, Typesetter& typesetter,
                         std::vector<std::uint32_t>& code_lengths) {
  const Font descendant = font.GetDescendant();
  const bool is_horizontal = font.IsHorizontalMode();
  while (!text.empty()) {
    const int left = static_cast<int>(std::min<std::size_t>(text.size(), 4));
    std::uint32_t code = 0, cid = 0;
    // At least 1, so that the loop ends, and at most `left`, so that subspan stays within the
    // text, whatever the font answers.
    const int length = std::clamp(font.MapToCID(text.data(), left, code, cid), 1, left);
    // Word spacing belongs to the single byte 32; a longer code of the same value gets none.
    const bool is_space = code == ' ' && length == 1;
    code_lengths.push_back(length);
    if (is_horizontal) {
      typesetter.AddHorizontal(descendant.GetWidth(cid), is_space);
    } else {
      Common::Point origin;
      const double height = descendant.GetVerticalAdvance(cid, origin.x, origin.y);
      typesetter.AddVertical(height, origin, is_space);
    }
    text = text.subspan(length);
  }
}

}  // namespace

Common::Point GetAdjustmentScale(const GState& state) {
  // The adjustment is in thousandths of the font size: 100 at size 12 is 1.2 units, or 0.6 along x
  // at a horizontal scale of 50 %.
  const double scale = state.GetFontSize() * 0.001;
  if (!state.GetFont().IsHorizontalMode()) return {0, scale};
  return {scale * state.GetHorizontalScale() / 100, 0};
}

void LayoutTextRun(const Element& element, Common::Point start, TextLayout& layout) {
  layout.Clear();
  layout.end = start;
  const GState& state = *element.GetGState();
  const Font& font = state.GetFont();
  const Font::Type type = font.GetType();
  // Comes before the first glyph, so it shifts the whole string, yet it doesn't count in
  // `layout.length`.
  if (const double adjustment = element.GetPosAdjustment(); adjustment != 0)
    ApplyPosAdjustment(layout.end, adjustment, GetAdjustmentScale(state));

  // Widths of a Type 3 font are in its own glyph space, so its matrix takes the place of the usual
  // thousandth.
  Typesetter typesetter(state, type == Font::e_Type3 ? font.GetType3FontMatrix().m_a : 0.001, layout);
  const std::span<const std::uint8_t> text = element.GetTextBytes();
  if (type == Font::e_Type0) return LayoutCompositeText(font, text, typesetter, layout.code_lengths);
  for (const std::uint8_t code : text) typesetter.AddHorizontal(font.GetWidth(code), code == ' ');
}

bool IsClippingElement(const Element& element) {
  if (element.GetType() == Element::e_text) return IsClippingMode(element.GetGState()->GetTextRenderMode());
  return element.GetType() == Element::e_path && element.IsClippingPath();
}

bool IsPaintingElement(const Element& element) {
  const Element::Type type = element.GetType();
  if (type == Element::e_path || type == Element::e_text) return element.IsStroked() || element.IsFilled();
  // Goes by the order of the enumerators: a type inserted between e_image and e_form would count
  // as painting.
  return type >= Element::e_image && type <= Element::e_form;
}

}  // namespace flx::PDF
