#include "Layout/Style/SimpleTextStyle.h"

namespace flx::Layout {

static_assert(sizeof(SimpleTextStyle) <= 64, "every run of text has one");

SimpleTextStyle& SimpleTextStyle::SetFontFace(std::string_view face) {
  if (!face.empty() && face != GetFontFace()) mp_font_face = std::make_shared<const std::string>(face);
  return *this;
}

bool SimpleTextStyle::IsEqual(const SimpleTextStyle& other) const {
  return m_size == other.m_size && m_flags == other.m_flags && m_spacing_adjust == other.m_spacing_adjust &&
         m_stroke_color == other.m_stroke_color && m_color == other.m_color &&
         m_stroke_width == other.m_stroke_width && m_pua_mapping == other.m_pua_mapping &&
         m_border == other.m_border && m_border.GetOffset() == other.m_border.GetOffset() &&
         m_background_color == other.m_background_color &&
         (mp_font_face == other.mp_font_face || GetFontFace() == other.GetFontFace());
}

}  // namespace flx::Layout
