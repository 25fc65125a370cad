#pragma once
#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "PDF/Font/Creation/CFFWriter.h"

namespace flx::CFF {

// Builds a font file from outlines alone, for programs that don't take the fonts of a document as they are.
// Each character has one glyph, so there are no hints, kerning or ligatures.
class OpenTypeCreator {
public:
  // What the outlines and advances are given in. Outlines with more segments than the limit lose their
  // smallest contours.
  explicit OpenTypeCreator(int units_per_em, std::size_t segment_limit = SIZE_MAX);

  // The unit that outlines in these units are scaled to: programs refuse unusual ones.
  static int GetUnitsPerEm(int source_units_per_em);

  // Glyphs get the numbers from 1 on; 0 is that for missing characters. The UTF-16 unit leads to the glyph; 0
  // for none. The outline has cubic curves, and y points down.
  void AddGlyph(char16_t unit, double advance, const PDF::GlyphOutline& outline);
  std::vector<std::uint8_t> WriteFont(const std::string& full_name, const std::string& family_name) const;

private:
  using Bytes = std::vector<std::uint8_t>;

  bool IsFixedPitch() const;
  Bytes MakeHead() const;
  Bytes MakeHhea() const;
  Bytes MakeOS2() const;
  Bytes MakeCmap() const;
  Bytes MakePost() const;
  Bytes MakeHmtx() const;

  int m_units_per_em;
  double m_scale;
  std::size_t m_segment_limit;
  PDF::Fnt::CFFWriter m_program;
  std::map<char16_t, std::uint16_t> m_characters;
  std::vector<std::uint16_t> m_widths;
  // Around all points and the origin, with y up.
  double m_min_x = 0, m_min_y = 0, m_max_x = 0, m_max_y = 0;
};

}  // namespace flx::CFF
