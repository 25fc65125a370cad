#pragma once
#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace flx::PDF {
struct GlyphOutline;
}

namespace flx::PDF::Fnt {

// Builds a CID-keyed font program in the Compact Font Format from outlines, without hints or subroutines.
class CFFWriter {
public:
  // The factor from the units of the outlines to thousandths of the font size.
  explicit CFFWriter(double scale = 1) : m_scale(scale) {}

  // The advance is in the units of the outline, whose curves are cubic. There must be a glyph for CID 0.
  void AddGlyph(std::uint16_t cid, double advance, const GlyphOutline& outline);
  std::vector<std::uint8_t> Write(const std::string& font_name, const std::string& family_name) const;

private:
  double m_scale;
  // By CID.
  std::map<std::uint16_t, std::vector<std::uint8_t>> m_charstrings;
  // Around all points and the origin.
  double m_min_x = 0, m_min_y = 0, m_max_x = 0, m_max_y = 0;
};

}  // namespace flx::PDF::Fnt
