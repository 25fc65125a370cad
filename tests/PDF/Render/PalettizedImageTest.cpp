/*
 * Quantizes RGBA pixels to a palette and looks the indices up again, so that the result can be
 * compared with the input byte by byte. Images with few colours must come back exactly, while busy
 * ones may differ a little.
 */
#include "PDF/Render/PalettizedImage.h"

#include <gmock/gmock.h>

#include "Common/Exception.h"

namespace flx::PDF {
namespace {

using Bytes = std::vector<std::uint8_t>;

Bytes Expand(const PalettizedImage& image) {
  Bytes pixels;
  for (const std::uint8_t index : image.GetIndices()) {
    const auto [red, green, blue] = image.GetPalette().at(index);
    pixels.insert(pixels.end(), {red, green, blue, 255});
  }
  return pixels;
}

TEST(PalettizedImage, KeepsUpTo256Colors) {
  Bytes pixels;
  // The cast wraps at 256, so the 512 pixels hold 256 colours, each of them twice.
  for (int i = 0; i < 512; ++i) pixels.insert(pixels.end(), {static_cast<std::uint8_t>(i), 7, 0, 255});
  PalettizedImage image;
  image.Quantize(pixels.data(), 128, 4);
  EXPECT_EQ(Expand(image), pixels);
  EXPECT_THROW(image.Quantize(pixels.data(), 0, 4), Common::Exception);
}

TEST(PalettizedImage, KeepsFlatAreasBesideAPhoto) {
  Bytes pixels;
  for (int y = 0; y < 256; ++y) {
    for (int x = 0; x < 256; ++x) {
      const std::uint8_t flat = x < 128 ? 255 : 242, red = x, green = y, blue = (x + y) / 2;
      pixels.insert(pixels.end(), {y < 16 ? flat : red, y < 16 ? flat : green, y < 16 ? flat : blue, 255});
    }
  }
  PalettizedImage image;
  image.Quantize(pixels.data(), 256, 256);
  EXPECT_EQ(image.GetPalette().size(), 256U);
  const Bytes result = Expand(image);
  EXPECT_TRUE(std::equal(result.begin(), result.begin() + 16 * 256 * 4, pixels.begin()));
  double error = 0, bias = 0;
  for (std::size_t i = 0; i < pixels.size(); ++i) {
    error += std::abs(result[i] - pixels[i]);
    // Signed, so that errors in both directions cancel. If each colour byte below the flat rows
    // were 1 too low, the error would be only 0.70 and pass, but the bias of -0.70 would fail.
    bias += result[i] - pixels[i];
  }
  EXPECT_LT(error / pixels.size(), 5);
  EXPECT_NEAR(bias / pixels.size(), 0, 0.1);
}

}  // namespace
}  // namespace flx::PDF
