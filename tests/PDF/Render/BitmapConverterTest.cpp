/*
 * Converts small gray and color buffers to Leptonica images and compares single pixels, reading
 * the rows' bytes straight from the image through Row.
 */
#include "PDF/Render/BitmapConverter.h"

#include <gmock/gmock.h>
#include <leptonica/allheaders.h>

namespace flx::Img {
namespace {

using Bytes = std::vector<std::uint8_t>;

const std::uint8_t* Row(const Common::PixPtr& pix, int y) {
  return reinterpret_cast<const std::uint8_t*>(pixGetData(pix.get()) + y * pixGetWpl(pix.get()));
}

TEST(BitmapConverter, ThresholdsGrayAndPadsRows) {
  Bytes gray = {126, 127, 0, 255, 255, 255, 0, 0, 0, 1};
  const Common::PixPtr pix = GrayToBinaryPixPadded(gray, 5, 2, 5);
  ASSERT_TRUE(pix);
  // The cut lies between 126 and 127, so 126 127 0 255 255 gives the bits 01011.
  EXPECT_EQ(Row(pix, 0)[0] >> 3, 0b01011);
  EXPECT_EQ(Row(pix, 1)[0] >> 3, 0b10000);
  // Padding happens in the buffer itself, which grows from 10 to 16 bytes as each row of 5 gets 3
  // zeros. The call without padding refuses a stride of 5.
  EXPECT_EQ(gray, Bytes({126, 127, 0, 255, 255, 0, 0, 0, 255, 0, 0, 0, 1, 0, 0, 0}));
  EXPECT_FALSE(GrayToBinaryPix(gray.data(), 5, 2, 5, false));
}

TEST(BitmapConverter, DithersGray) {
  Bytes gray(64 * 8, 128);
  const Common::PixPtr pix = GrayToBinaryPix(gray.data(), 64, 8, 64, true);
  int white = 0;
  pixCountPixels(pix.get(), &white, nullptr);
  // A gray of 128 sets about half of the 512 pixels.
  EXPECT_NEAR(white, 256, 20);
}

TEST(BitmapConverter, GivesEightBitsAlsoForFewColors) {
  Bytes pixels = {255, 0, 0, 9, 0, 0, 255, 9};
  const Bytes before = pixels;
  const Common::PixPtr pix = ColorToPalettePix(pixels.data(), 2, 1, 8, false);
  ASSERT_EQ(pixGetDepth(pix.get()), 8);
  for (const int x : {0, 1}) {
    int red, green, blue;
    pixcmapGetColor(pixGetColormap(pix.get()), Row(pix, 0)[x], &red, &green, &blue);
    EXPECT_THAT(std::vector({red, green, blue}), testing::ElementsAreArray(&before[4 * x], 3));
  }
  EXPECT_EQ(pixels, before);
}

}  // namespace
}  // namespace flx::Img
