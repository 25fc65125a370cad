/*
 * Walks the pixels once from the start and writes each result into the buffer that it reads. This
 * works since no row of a result is longer than its source row, so the write position never passes
 * the read position. The two luminosity functions share one loop, which looks up the alphas in a
 * table made beforehand: the transfer function runs at most 256 times, not once a pixel.
 */
#include "PDF/Image/Draw/RasterRows.h"

#include <algorithm>
#include <array>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "PDF/Function/Function.h"

namespace flx::PDF {

namespace {

// What each luminosity becomes.
std::array<std::uint8_t, 256> MakeTransferTable(const Function* transfer) {
  std::array<std::uint8_t, 256> table;
  for (std::size_t i = 0; i < table.size(); ++i) table[i] = static_cast<std::uint8_t>(i);
  if (!transfer || !*transfer) return table;
  // The function of a damaged file may have more inputs and outputs than one.
  std::vector<double> in(static_cast<std::size_t>(std::max(transfer->GetInputCardinality(), 1)));
  std::vector<double> out(static_cast<std::size_t>(std::max(transfer->GetOutputCardinality(), 1)));
  // Each entry still holds its own index here, which is the input of the function.
  for (std::uint8_t& value : table) {
    in[0] = value / 255.0;
    transfer->Eval(in.data(), out.data());
    value = Common::SaturatedInteger<std::uint8_t>(out[0] * 255 + 0.5);
  }
  return table;
}

// The result has pixel_size bytes for each pixel, the alpha last.
void LuminosityToAlphaRows(std::vector<std::uint8_t>& pixels, std::size_t width, std::size_t height,
                           std::size_t stride, const Function* transfer, std::size_t pixel_size) {
  // The height is compared with 0 first, because the size is divided by it.
  FLX_CHECK(height == 0 || (stride >= width * 4 && pixels.size() / height >= stride), "Bad raster size");
  const std::array<std::uint8_t, 256> table = MakeTransferTable(transfer);
  std::uint8_t* out = pixels.data();
  for (std::size_t y = 0; y < height; ++y) {
    const std::uint8_t* in = pixels.data() + y * stride;
    for (std::size_t x = 0; x < width; ++x, in += 4, out += pixel_size) {
      // The weights add up to 256, so white stays 255.
      const int luminosity = (77 * in[2] + 150 * in[1] + 29 * in[0]) >> 8;
      // The alpha is taken before the pixel is cleared, because both pointers may be at the same
      // bytes. Without the test for 0, a function that maps 0 to 1 would make empty pixels opaque.
      const std::uint8_t alpha = in[3] == 0 ? 0 : table[static_cast<std::size_t>(luminosity)];
      std::fill_n(out, pixel_size - 1, std::uint8_t{0});
      out[pixel_size - 1] = alpha;
    }
  }
  pixels.resize(width * height * pixel_size);
}

}  // namespace

void LuminosityToGrayAlphaRows(std::vector<std::uint8_t>& pixels, std::size_t width, std::size_t height,
                               std::size_t stride, const Function* transfer) {
  LuminosityToAlphaRows(pixels, width, height, stride, transfer, 2);
}

void LuminosityToRGBAlphaRows(std::vector<std::uint8_t>& pixels, std::size_t width, std::size_t height,
                              std::size_t stride, const Function* transfer) {
  LuminosityToAlphaRows(pixels, width, height, stride, transfer, 4);
}

void BGRAToRGBRows(std::uint8_t* pixels, std::size_t width, std::size_t height) {
  // 5 pixels take 15 bytes, rounded up to 16. The padding isn't written.
  const std::size_t row_size = (3 * width + 3) / 4 * 4;
  for (std::size_t y = 0; y < height; ++y) {
    const std::uint8_t* in = pixels + y * width * 4;
    std::uint8_t* out = pixels + y * row_size;
    for (std::size_t x = 0; x < width; ++x, in += 4, out += 3) {
      // The first pixel is written over its own source, so all three bytes are read before.
      const std::uint8_t blue = in[0], green = in[1], red = in[2];
      out[0] = red;
      out[1] = green;
      out[2] = blue;
    }
  }
}

void UnpremultiplyBGRAToRGBA(std::uint8_t* pixels, std::size_t height, std::size_t row_size) {
  for (std::size_t y = 0; y < height; ++y) {
    for (std::size_t x = 0; x < row_size / 4; ++x) {
      std::uint8_t* const pixel = pixels + y * row_size + 4 * x;
      const int alpha = pixel[3];
      std::swap(pixel[0], pixel[2]);
      if (alpha == 255) continue;
      // Rounds down: 64 at alpha 128 gives 127. A colour above its alpha is capped at 255.
      for (int i = 0; i < 3; ++i) pixel[i] = alpha == 0 ? 0 : std::min(255, pixel[i] * 255 / alpha);
    }
  }
}

}  // namespace flx::PDF
