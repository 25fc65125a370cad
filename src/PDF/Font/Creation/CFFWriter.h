#pragma once
#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace flx::PDF {
struct GlyphOutline;
}

namespace flx::PDF::Fnt {

// Builds a font program in the Compact Font Format from outlines, without hints or subroutines.
class CFFWriter {
public:
  // The factor from the units of the outlines to thousandths of the font size.
  explicit CFFWriter(double scale = 1) : m_scale(scale) {}

  // The advance is in the units of the outline, whose curves are cubic. There must be a glyph for CID 0.
  void AddGlyph(std::uint16_t cid, double advance, const GlyphOutline& outline);
  // A CID-keyed program, as documents embed it.
  std::vector<std::uint8_t> Write(const std::string& font_name, const std::string& family_name) const;
  // A program for a font file, whose glyphs go by their names. The CIDs must be those from 0 on. What the
  // outlines were scaled to are so many units for the font size.
  std::vector<std::uint8_t> WriteNameKeyed(const std::string& font_name, const std::string& family_name,
                                           int units_per_em) const;

private:
  double m_scale;
  // By CID.
  std::map<std::uint16_t, std::vector<std::uint8_t>> m_charstrings;
  // Around all points and the origin.
  double m_min_x = 0, m_min_y = 0, m_max_x = 0, m_max_y = 0;
};

}  // namespace flx::PDF::Fnt
