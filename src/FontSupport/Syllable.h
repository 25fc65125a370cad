#pragma once
#include <compare>
#include <cstdint>
#include <string>
#include <vector>

namespace flx {

// Letters whose glyphs don't stand in the order of the text, or don't stand for a letter each. Documents show
// them as one glyph, which has the text.
struct Syllable {
  // Lengths are in the units of the font, with y growing upwards.
  struct Part {
    std::uint32_t glyph_index = 0;
    std::int32_t x = 0, y = 0;
    auto operator<=>(const Part&) const = default;
  };

  std::u32string text;
  std::vector<Part> parts;
  std::int32_t advance = 0;
  auto operator<=>(const Syllable&) const = default;
};

}  // namespace flx
