#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <utility>

#include "FontSupport/TextShaper.h"
#include "Layout/Style/SimpleTextStyle.h"
#include "Layout/ToPDF/FlowPen.h"

namespace flx::PDF {
class ElementBuilder;
class ElementWriterImpl;
class FlowFont;
class FlowToPDFFontFactory;

// Writes glyphs at their places, as few and long strings.
class FlowTextWriter {
public:
  FlowTextWriter(ElementBuilder& builder, ElementWriterImpl& writer, FlowToPDFFontFactory& fonts)
      : m_builder(builder), m_writer(writer), m_fonts(fonts) {}

  // Both last until the last glyphs that they are for.
  void SetTextStyle(const Layout::SimpleTextStyle* style) { mp_style = style; }
  void SetFontFace(FT::FreeTypeFace* face) { mp_face = face; }
  // Throws "Bad font" before the first face.
  void AddGlyphs(std::span<const ShapedGlyph> glyphs, const FlowPen& pen);
  // Needed before anything but text.
  void EndText();
  // The text object that is open goes with its page.
  void DropText() { m_look = {}; }

  // Of the glyphs since the last call.
  std::uint32_t TakeFailedCount() { return std::exchange(m_failed_count, 0); }

private:
  // What a text object was last told. Without a font there is none.
  struct Look {
    const FlowFont* font = nullptr;
    double size = 0;
    Layout::ARGB color = 0;
    bool operator==(const Look&) const = default;
  };
  // A row of glyphs on one baseline, in layout units from the pen.
  struct Line {
    std::int32_t y = 0;
    // Where the next glyph comes to stand by itself.
    double end = 0;
    // From thousandths of the font size.
    double unit = 0;
  };

  void SetLook(FlowFont& font, double size, Layout::ARGB color);
  void WriteGlyph(FlowFont& font, std::span<const ShapedGlyph> glyph, Line& line);
  void ShowCodes();

  ElementBuilder& m_builder;
  ElementWriterImpl& m_writer;
  FlowToPDFFontFactory& m_fonts;

  const Layout::SimpleTextStyle* mp_style = nullptr;
  FT::FreeTypeFace* mp_face = nullptr;
  Look m_look;
  // The string that waits, and the number before it.
  std::string m_codes;
  double m_adjustment = 0;
  std::uint32_t m_failed_count = 0;
};

}  // namespace flx::PDF
