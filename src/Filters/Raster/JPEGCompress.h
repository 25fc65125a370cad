#pragma once

namespace flx::Filters {
class Filter;
class FilterReader;
}  // namespace flx::Filters

namespace flx::Filters::JPEG {

// Writes rows of 8-bit pixels as a JPEG image. Each row takes row_stride bytes from the input. The colour
// kind is 0 for gray, 1 for RGB or 2 for CMYK. The quality goes from 1 to 100; a negative one takes the
// library's. A resolution of 0 isn't written.
void JPEGCompress(Filter& out, FilterReader& in, int height, int width, int row_stride, int color_kind,
                  int quality = -1, double dpi = 0, bool progressive = false);

}  // namespace flx::Filters::JPEG
