#pragma once
#include <cstdint>
#include <vector>

#include "Common/Pixels/PixPtr.h"

// Reductions of depth through Leptonica. Rows of a result are whole 32-bit words, with their bytes in the
// order of the pixels; it is null when the conversion fails. The input is changed meanwhile and put back.
namespace flx::Img {

// One bit a pixel, set for white; without dithering, gray from 127 on is white. The stride is a multiple
// of 4.
Common::PixPtr GrayToBinaryPix(std::uint8_t* gray, int width, int height, int stride, bool dither);
// Without dithering, for any stride. Pads the rows if it has to.
Common::PixPtr GrayToBinaryPixPadded(std::vector<std::uint8_t>& gray, int width, int height, int stride);
// From red, green, blue and a byte that is ignored, to 8 bits a pixel and a colour map.
Common::PixPtr ColorToPalettePix(std::uint8_t* pixels, int width, int height, int stride, bool dither);
// Red, green and blue of each entry of the colour map, if there is one.
std::vector<std::uint8_t> GetPalette(Pix& pix);

}  // namespace flx::Img
