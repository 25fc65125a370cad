/*
 * Shrinks small images whose pixels are easy to average by hand and compares the bytes. One filter
 * halves gray images, the other shrinks images of several components by a power of two. Both are
 * also given truncated data and odd sizes.
 */
#include "Filters/Bilevel/ImageHalfDownsample.h"

#include <gtest/gtest.h>

#include "Filters/CodecTestTools.h"

namespace flx::Filters {

TEST(ImageHalfDownsample, HalvesGrayImages) {
  ByteVector wide(2 * 17);
  // Two equal rows rising in steps of 10, so each result is the mean of two neighbours, such as 5
  // from 0 and 10; the 17th column is left without a partner.
  for (int x = 0; x < 17; ++x) wide[x] = wide[17 + x] = static_cast<std::uint8_t>(10 * x);
  const struct {
    const char* name;
    ByteVector input;
    // The stride is in bytes and may differ from the width: padding (99) is skipped, and pixels
    // beyond a short row count as 0. A negative height has the same number of rows as its absolute
    // value.
    int width, height, row_stride;
    // Means are cut, not rounded: 1 + 2 + 3 + 5 = 11 gives 2, and 9 + 9 + 20 + 20 = 58 gives 14.
    ByteVector output;
  } cases[] = {
      {"odd sizes repeat the last row and column", {1, 2, 9, 3, 5, 20, 7, 8, 200}, 3, 3, 3, {2, 14, 7, 200}},
      {"whole words and a rest", wide, 17, 2, 17, {5, 25, 45, 65, 85, 105, 125, 145, 160}},
      {"brightest", ByteVector(32, 255), 16, 2, 16, ByteVector(8, 255)},
      {"padded rows", {4, 8, 99, 99, 4, 8, 99, 99}, 2, 2, 4, {6}},
      {"bottom-up", {4, 8, 4, 8}, 2, -2, 2, {6}},
      {"rows are missing", {4, 8, 4, 8, 6, 6}, 2, 100, 2, {6, 6}},
      {"rows shorter than the image", {8, 8}, 4, 2, 1, {4, 0}},
      {"no data", {}, 4, 4, 4, {}},
      {"no width", {1, 2}, 0, 2, 1, {}},
  };
  for (const auto& c : cases) {
    ImageHalfDownsampleGrayscale filter(Source(c.input), c.width, c.height, c.row_stride);
    EXPECT_EQ(ReadAll(filter), c.output) << c.name;
  }
}

TEST(ImageHalfDownsample, ShrinksByPowersOfTwo) {
  // 5 x 5 pixels: red is the column, green the row, blue constant.
  ByteVector picture;
  for (std::uint8_t y = 0; y < 5; ++y)
    for (std::uint8_t x = 0; x < 5; ++x)
      picture.insert(picture.end(),
                     {static_cast<std::uint8_t>(10 * x), static_cast<std::uint8_t>(20 * y), 255});
  const struct {
    const char* name;
    ByteVector input;
    // The level is an exponent: 2 means blocks of 4 x 4. Red is then (0 + 10 + 20 + 30) / 4 = 15,
    // and the lone fifth column stays 40. Level 16 asks for blocks far larger than the image and
    // must still give one pixel.
    int components, width, height, level;
    ByteVector output;
  } cases[] = {
      {"by 4", picture, 3, 5, 5, 2, {15, 30, 255, 40, 30, 255, 15, 80, 255, 40, 80, 255}},
      {"by 2", {1, 2, 9, 3, 5, 20, 7, 8, 200}, 1, 3, 3, 1, {2, 14, 7, 200}},
      {"not at all", {1, 2, 3, 4}, 2, 1, 2, 0, {1, 2, 3, 4}},
      {"to one pixel", {1, 2, 3, 4}, 1, 2, 2, 16, {3}},
      {"rows are missing", {8, 8}, 1, 2, 100, 1, {8}},
      {"no data", {}, 1, 2, 2, 1, {}},
  };
  for (const auto& c : cases) {
    ImageHalfDownsample filter(Source(c.input), c.components, c.width, c.height, c.components * c.width,
                               c.level);
    EXPECT_EQ(ReadAll(filter), c.output) << c.name;
  }
}

TEST(ImageHalfDownsampleHostile, BoundsSizes) {
  // Components times width is about 2^62, far beyond 32 bits, so the filter has to refuse before
  // it computes a buffer size from it.
  ImageHalfDownsample filter(Source({1, 2, 3}), 0x7FFFFFFF, 0x7FFFFFFF, 5, 1, 3);
  EXPECT_EQ(filter.Size(), 0u);
}

}  // namespace flx::Filters
