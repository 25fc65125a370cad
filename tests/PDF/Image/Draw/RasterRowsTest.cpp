/*
 * Checks the conversion of four-byte pixels, blue first, into rows with other channels. The
 * functions overwrite their input, and the luminosity ones also cut the vector down to the packed
 * result, so tests work on copies.
 */
#include "PDF/Image/Draw/RasterRows.h"

#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "PDF/Function/Function.h"
#include "PDF/SmallDoc.h"

namespace flx::PDF {
namespace {

using Bytes = std::vector<std::uint8_t>;

// Two rows of white, red and a transparent pixel, each padded by one pixel.
const Bytes s_picture = {255, 255, 255, 255, 0, 0, 255, 9, 255, 255, 255, 0, 77, 77, 77, 77,
                         255, 255, 255, 255, 0, 0, 255, 9, 255, 255, 255, 0, 77, 77, 77, 77};

// White gives 255 and red 76, not scaled by its alpha of 9, but alpha 0 gives 0 even on white.
TEST(RasterRows, LuminosityBecomesAlpha) {
  Bytes gray = s_picture, rgb = s_picture;
  LuminosityToGrayAlphaRows(gray, 3, 2, 16, nullptr);
  EXPECT_EQ(gray, Bytes({0, 255, 0, 76, 0, 0, 0, 255, 0, 76, 0, 0}));
  LuminosityToRGBAlphaRows(rgb, 3, 1, 16, nullptr);
  EXPECT_EQ(rgb, Bytes({0, 0, 0, 255, 0, 0, 0, 76, 0, 0, 0, 0}));
  LuminosityToRGBAlphaRows(rgb, 3, 0, 16, nullptr);
  EXPECT_EQ(rgb, Bytes());
}

// The function is 1 - x, so 76 turns into 179, while the transparent pixel stays 0 instead of
// becoming 255.
TEST(RasterRows, TransferFunctionMapsLuminosity) {
  SmallDoc doc("<< /FunctionType 2 /Domain [0 1] /N 1 /C0 [1] /C1 [0] >>");
  const Function invert(doc.GetObj());
  Bytes gray = s_picture;
  LuminosityToGrayAlphaRows(gray, 3, 1, 16, &invert);
  EXPECT_EQ(gray, Bytes({0, 0, 0, 179, 0, 0}));
}

TEST(RasterRows, RefusesRowsOutsideTheBuffer) {
  // Four pixels of four bytes need 16 bytes.
  Bytes pixels(15);
  EXPECT_THROW(LuminosityToGrayAlphaRows(pixels, 4, 1, 16, nullptr), Common::Exception);
}

TEST(RasterRows, DropsAlpha) {
  Bytes pixels;
  for (std::uint8_t i = 0; i < 10; ++i) {
    for (const int channel : {3, 2, 1, 9}) pixels.push_back(static_cast<std::uint8_t>(10 * i + channel));
  }
  BGRAToRGBRows(pixels.data(), 5, 2);
  EXPECT_EQ(Bytes(pixels.begin(), pixels.begin() + 15),
            Bytes({1, 2, 3, 11, 12, 13, 21, 22, 23, 31, 32, 33, 41, 42, 43}));
  // Five pixels fill 15 bytes, but rows start at multiples of four, here 16.
  EXPECT_EQ(Bytes(pixels.begin() + 16, pixels.begin() + 22), Bytes({51, 52, 53, 61, 62, 63}));
}

}  // namespace
}  // namespace flx::PDF
