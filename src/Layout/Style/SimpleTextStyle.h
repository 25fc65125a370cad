#pragma once
#include <memory>
#include <string>
#include <string_view>

#include "Layout/Style/SimpleBorder.h"

namespace flx {
class KeyValueSerializerBase;
}
namespace flx::FontSupport {
enum class EastAsianLanguage : std::uint8_t;
}

namespace flx::Layout {
class SimpleParagraphStyle;

// How far the text of a font reaches from the baseline, in layout units.
struct LineMetrics {
  // For the height of lines.
  std::int32_t ascent = 0, descent = 0, line_gap = 0;
  // As the face itself gives them, for the place that glyphs cover.
  std::int32_t face_ascent = 0, face_descent = 0, face_line_gap = 0;
};

// The formatting of characters. A plain value, cheap to copy.
class SimpleTextStyle {
public:
  // The family's name. Empty in a new style, which means the one of the document's default style.
  std::string_view GetFontFace() const {
    return mp_font_face ? std::string_view(*mp_font_face) : std::string_view();
  }
  // An empty name changes nothing.
  SimpleTextStyle& SetFontFace(std::string_view face);

  // In points. 12 by default.
  double GetPointSize() const { return ToPoints(m_size); }
  SimpleTextStyle& SetPointSize(double points) { return m_size = ToLayoutUnits(points), *this; }

  bool GetBold() const { return Has(e_bold); }
  SimpleTextStyle& SetBold(bool on) { return Set(e_bold, on); }
  bool GetItalic() const { return Has(e_italic); }
  SimpleTextStyle& SetItalic(bool on) { return Set(e_italic, on); }
  bool GetUnderline() const { return Has(e_underline); }
  SimpleTextStyle& SetUnderline(bool on) { return Set(e_underline, on); }
  bool GetStrikeThrough() const { return Has(e_strike_through); }
  SimpleTextStyle& SetStrikeThrough(bool on) { return Set(e_strike_through, on); }
  bool GetAllCaps() const { return Has(e_all_caps); }
  SimpleTextStyle& SetAllCaps(bool on) { return Set(e_all_caps, on); }
  // Together with the other capitals, all letters are small ones.
  bool GetSmallCaps() const { return Has(e_small_caps); }
  SimpleTextStyle& SetSmallCaps(bool on) { return Set(e_small_caps, on); }
  bool GetSuperScript() const { return Has(e_super_script); }
  SimpleTextStyle& SetSuperScript(bool on) { return Set(e_super_script, on); }
  bool GetSubScript() const { return Has(e_sub_script); }
  SimpleTextStyle& SetSubScript(bool on) { return Set(e_sub_script, on); }

  // In which Chinese characters are shown. Unknown in a new style, which means the one of the document's
  // default style.
  FontSupport::EastAsianLanguage GetEastAsianLanguage() const {
    return static_cast<FontSupport::EastAsianLanguage>(m_east_asian_language);
  }
  SimpleTextStyle& SetEastAsianLanguage(FontSupport::EastAsianLanguage language) {
    return m_east_asian_language = static_cast<std::uint32_t>(language), *this;
  }

  // Whether Chinese characters and the like have serifs. Their font is another than that of the Latin
  // letters.
  bool GetEastAsianSerifs() const { return Has(e_east_asian_serifs); }
  SimpleTextStyle& SetEastAsianSerifs(bool on) { return Set(e_east_asian_serifs, on); }

  // Features of the font.
  bool GetKerning() const { return Has(e_kerning); }
  SimpleTextStyle& SetKerning(bool on) { return Set(e_kerning, on); }
  bool GetStandardLigatures() const { return Has(e_standard_ligatures); }
  SimpleTextStyle& SetStandardLigatures(bool on) { return Set(e_standard_ligatures, on); }
  bool GetContextualLigatures() const { return Has(e_contextual_ligatures); }
  SimpleTextStyle& SetContextualLigatures(bool on) { return Set(e_contextual_ligatures, on); }
  bool GetContextualAlternates() const { return Has(e_contextual_alternates); }
  SimpleTextStyle& SetContextualAlternates(bool on) { return Set(e_contextual_alternates, on); }
  bool GetHistoricalLigatures() const { return Has(e_historical_ligatures); }
  SimpleTextStyle& SetHistoricalLigatures(bool on) { return Set(e_historical_ligatures, on); }
  bool GetDiscretionaryLigatures() const { return Has(e_discretionary_ligatures); }
  SimpleTextStyle& SetDiscretionaryLigatures(bool on) { return Set(e_discretionary_ligatures, on); }

  // Added after each character, in layout units.
  std::int32_t GetSpacingAdjust() const { return m_spacing_adjust; }
  SimpleTextStyle& SetSpacingAdjust(std::int32_t spacing) {
    return m_spacing_adjust = CutLength(spacing), *this;
  }

  // How far the text stands above the baseline, in layout units. A negative one lowers it.
  std::int32_t GetRise() const { return m_rise; }
  SimpleTextStyle& SetRise(std::int32_t rise) { return m_rise = CutLength(rise), *this; }

  ARGB GetColor() const { return m_color; }
  SimpleTextStyle& SetColor(ARGB color) { return m_color = color, *this; }
  // The outline of the glyphs; its width is in layout units.
  ARGB GetStrokeColor() const { return m_stroke_color; }
  SimpleTextStyle& SetStrokeColor(ARGB color) { return m_stroke_color = color, *this; }
  std::int32_t GetStrokeWidth() const { return m_stroke_width; }
  SimpleTextStyle& SetStrokeWidth(std::int32_t width) { return m_stroke_width = CutLength(width), *this; }
  ARGB GetTextBackgroundColor() const { return m_background_color; }
  SimpleTextStyle& SetTextBackgroundColor(ARGB color) { return m_background_color = color, *this; }

  const SimpleBorder& GetTextBorder() const { return m_border; }
  SimpleBorder& MutableTextBorder() { return m_border; }
  SimpleTextStyle& SetTextBorder(const SimpleBorder& border) { return m_border = border, *this; }

  // How characters of the private use area are to be read. 1 by default.
  std::uint32_t GetExpectedPUAMapping() const { return m_pua_mapping; }
  SimpleTextStyle& SetExpectedPUAMapping(std::uint32_t mapping) { return m_pua_mapping = mapping, *this; }

  // Whether there is a background or a border to draw.
  bool HasDecoration() const { return IsVisible(m_background_color) || IsVisible(m_border.GetColor()); }

  // Raises the line's extents to what the paragraph's rule asks for text of this font. `stacking` is the
  // direction in which lines follow each other. What is larger already stays.
  static void GetLineHeight(const SimpleParagraphStyle& paragraph, const LineMetrics& metrics,
                            Direction stacking, Shape& line);

  bool IsEqual(const SimpleTextStyle& other) const;

  void Serialize(KeyValueSerializerBase& serializer) const;

private:
  enum Flag : std::uint32_t {
    e_bold = 1 << 0,
    e_italic = 1 << 1,
    e_underline = 1 << 2,
    e_strike_through = 1 << 3,
    e_all_caps = 1 << 4,
    e_small_caps = 1 << 5,
    e_super_script = 1 << 6,
    e_sub_script = 1 << 7,
    e_standard_ligatures = 1 << 8,
    e_kerning = 1 << 9,
    e_historical_ligatures = 1 << 10,
    e_contextual_ligatures = 1 << 11,
    e_discretionary_ligatures = 1 << 12,
    e_contextual_alternates = 1 << 13,
    e_east_asian_serifs = 1 << 14,
  };

  bool Has(Flag flag) const { return m_flags & flag; }
  SimpleTextStyle& Set(Flag flag, bool on) {
    m_flags = on ? m_flags | flag : m_flags & ~flag;
    return *this;
  }

  // Shared by all copies of the style.
  std::shared_ptr<const std::string> mp_font_face;
  SimpleBorder m_border;
  std::int32_t m_size = 480;
  std::int32_t m_spacing_adjust = 0;
  std::int32_t m_rise = 0;
  ARGB m_color = s_black;
  ARGB m_stroke_color = 0;
  std::int32_t m_stroke_width = 0;
  ARGB m_background_color = 0;
  std::uint32_t m_pua_mapping = 1;
  std::uint32_t m_flags : 24 = 0;
  std::uint32_t m_east_asian_language : 8 = 0;
};

}  // namespace flx::Layout
