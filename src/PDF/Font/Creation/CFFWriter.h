#pragma once
#include <cstdint>
#include <set>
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

  // The first is glyph 0. The advance is in the units of the outline, whose curves are cubic.
  void AddGlyph(double advance, const GlyphOutline& outline);
  // The CIDs are those of the glyphs after the first. Leaves the writer without glyphs.
  std::vector<std::uint8_t> Write(const std::string& font_name, const std::string& family_name,
                                  const std::set<std::uint16_t>& cids);

private:
  double m_scale;
  std::vector<std::vector<std::uint8_t>> m_charstrings;
  // Around all points and the origin.
  double m_min_x = 0, m_min_y = 0, m_max_x = 0, m_max_y = 0;
};

}  // namespace flx::PDF::Fnt
