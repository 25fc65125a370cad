#pragma once
#include <cstdint>
#include <span>

namespace flx::Filters {
class FilterReader;
class FilterWriter;
}  // namespace flx::Filters

namespace flx::Filters::PNG {

// Writes rows of pixels as a PNG file. Each row takes row_stride bytes from the input. The colour mode is 0
// for gray, 1 for gray with alpha, 2 for RGB, 3 for RGB with alpha or 4 for a palette of RGB triples, whose
// entries may have an alpha each. A resolution of 0 is unknown.
void PNGCompress(FilterWriter& out, FilterReader& in, int height, int width, int row_stride, int color_mode,
                 int bit_depth, std::span<const std::uint8_t> palette = {}, double dpi = 0,
                 std::span<const std::uint8_t> transparency = {});

// Fills the palette and transparency table of a 1-bit image that shows one colour, in entry 1 or 0, on
// nothing. The colour is an RGB triple, black when null. As gray, the entry is white and as opaque as the
// colour is bright.
void MakeTwoColorPalette(std::span<std::uint8_t, 2> transparency, std::span<std::uint8_t, 6> palette,
                         const std::uint8_t* color, bool use_entry_1, bool as_gray);

}  // namespace flx::Filters::PNG
