#pragma once
#include <cstdint>
#include <string_view>
#include <vector>

#include "Common/Text/UString.h"
#include "XPS/Elements/Element.h"
#include "XPS/Values.h"

namespace flx::xps {
class XPSFont;

// An entry of Indices. Lengths are in hundredths of the em.
struct GlyphIndex {
  bool has_index = false;
  bool has_advance = false;
  // A cluster: so many UTF-16 units of the text stand for so many glyphs.
  std::uint16_t code_units = 1;
  std::uint16_t glyph_count = 1;
  std::uint16_t glyph_index = 0;
  double advance = 0;
  double u_offset = 0;  // along the baseline
  double v_offset = 0;  // across it

  bool operator==(const GlyphIndex&) const = default;
};

std::vector<GlyphIndex> ParseIndices(std::string_view text);

// A run of text in one font. Custom glyphs of web packages are drawn by the elements up to a Type3End.
class Glyphs final : public Element {
public:
  enum GlyphType : int { e_xps_glyphs = 0, e_custom_glyphs = 1 };
  enum StyleSimulations : int { e_no_simulation, e_italic, e_bold, e_bold_italic };

  explicit Glyphs(GlyphType type = e_xps_glyphs) : m_glyph_type(type) {}
  // Keeps font, size and origin.
  void Clear();
  // Reads the parser's current element.
  void parse(XPSXMLParser& reader, MarkupContext& context);

  ElementType GetType() const override { return e_glyphs; }
  std::unique_ptr<Element> Clone() const override { return std::make_unique<Glyphs>(*this); }
  void Write(PackageWriterContext& context, Filters::FilterWriter& output) const override;

  // Null when there is none.
  const Brush* GetFill() const { return m_fill.get(); }
  void SetFill(std::shared_ptr<const Brush> fill) { m_fill = std::move(fill); }
  const UString& GetText() const { return m_text; }
  void SetText(UString text) { m_text = std::move(text); }
  const std::vector<GlyphIndex>& GetIndices() const { return m_indices; }
  void SetIndices(std::vector<GlyphIndex> indices) { m_indices = std::move(indices); }

  // The font's part, and after a "#" the number of the face in it.
  const std::string& GetFontUri() const { return m_font_uri; }
  void SetFontUri(std::string uri) { m_font_uri = std::move(uri); }
  double GetFontRenderingEmSize() const { return m_em_size; }
  void SetFontRenderingEmSize(double size) { m_em_size = size; }
  const Point& GetFontOrigin() const { return m_origin; }
  void SetFontOrigin(const Point& origin) { m_origin = origin; }
  StyleSimulations GetStyleSimulations() const { return m_style; }
  void SetStyleSimulations(StyleSimulations style) { m_style = style; }
  const UString& GetDeviceFontName() const { return m_device_font_name; }
  void SetDeviceFontName(UString name) { m_device_font_name = std::move(name); }

  // An odd level runs from right to left.
  int GetBidiLevel() const { return m_bidi_level; }
  void SetBidiLevel(int level) { m_bidi_level = level; }
  bool IsSideways() const { return m_is_sideways; }
  void SetSideways(bool is_sideways) { m_is_sideways = is_sideways; }

private:
  void ParseTextAttribute(std::string_view name, const char* value);
  // Gives each glyph of a sideways or right-to-left run its offsets from the origin.
  void PlaceGlyphs(const XPSFont& font);
  void WriteRun(PackageWriterContext& context, Filters::FilterWriter& output) const;

  GlyphType m_glyph_type;
  int m_bidi_level = 0;
  bool m_is_sideways = false;
  StyleSimulations m_style = e_no_simulation;
  double m_em_size = 0;
  Point m_origin;
  std::string m_font_uri = "/";
  std::string m_caret_stops;
  UString m_device_font_name;
  UString m_text;
  std::vector<GlyphIndex> m_indices;
  std::shared_ptr<const Brush> m_fill;
};

}  // namespace flx::xps
