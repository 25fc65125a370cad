#pragma once
#include <cstdint>
#include <span>

namespace flx::Filters {
class FilterReader;
class FilterWriter;
}  // namespace flx::Filters

namespace flx::Filters::TIF {

// Writes rows of pixels as a TIFF file with one image. The output must be seekable. Each row takes row_stride
// bytes from the input. The colour kind is 0 for gray, 1 for gray with alpha, 2 for RGB, 3 for RGB with
// alpha, 4 for CMYK or 5 for a palette of up to 256 RGB triples. A resolution of 0 is unknown.
void TIFFCompress(FilterWriter& out, FilterReader& in, std::uint32_t height, std::uint32_t width,
                  int row_stride, std::uint32_t color_kind, std::uint32_t bits_per_component,
                  std::span<const std::uint8_t> palette = {}, double dpi = 0);

}  // namespace flx::Filters::TIF
