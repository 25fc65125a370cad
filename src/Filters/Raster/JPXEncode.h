#pragma once
#include <memory>

namespace flx::Filters {
class Filter;
class FilterReader;
}  // namespace flx::Filters

namespace flx::Filters::JPX {

// Writes rows of 8-bit pixels as a lossless JP2 file into a new memory filter. Each row takes row_stride
// bytes from the input. The colour kind is 0 for gray, 1 for gray with alpha, 2 for RGB, 3 for RGB with alpha
// or 4 for CMYK.
void JPXCompress(std::unique_ptr<Filter>& out, FilterReader& in, int width, int height, int row_stride,
                 int color_kind, int reserved, int component_count);

}  // namespace flx::Filters::JPX
