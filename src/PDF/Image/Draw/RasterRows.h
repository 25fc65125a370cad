#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

namespace flx::PDF {
class Function;

// Repack pictures in place whose pixels are blue, green, red and alpha bytes.

// Black pixels whose alpha is the luminosity: a gray and an alpha byte each, or red, green, blue and alpha.
// Transparent pixels stay transparent. The transfer function, if any, maps the luminosity from 0 to 1. The
// stride is the size of a source row; the rows of the result lie close together.
void LuminosityToGrayAlphaRows(std::vector<std::uint8_t>& pixels, std::size_t width, std::size_t height,
                               std::size_t stride, const Function* transfer);
void LuminosityToRGBAlphaRows(std::vector<std::uint8_t>& pixels, std::size_t width, std::size_t height,
                              std::size_t stride, const Function* transfer);

// Red, green and blue bytes, in rows of a multiple of 4 bytes.
void BGRAToRGBRows(std::uint8_t* pixels, std::size_t width, std::size_t height);

// Red, green, blue and alpha bytes, with the colours no longer multiplied by the alpha.
void UnpremultiplyBGRAToRGBA(std::uint8_t* pixels, std::size_t height, std::size_t row_size);

}  // namespace flx::PDF
