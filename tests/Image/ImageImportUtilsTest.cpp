/*
 * Checks the helpers that bring decoded sample rows into a plain form: splitting off extra
 * samples, widening to 8 bits, dividing by alpha, inverting, converting numbers and swapping
 * bytes. A layout reads as width, height, bits per sample and samples per pixel. Helpers that
 * shorten a buffer in place return its new size, which the tests hand to resize before they
 * compare.
 */
#include "Image/ImageImportUtils.h"

#include <gtest/gtest.h>

#include "Common/Exception.h"

namespace flx::Img {
namespace {

using Bytes = std::vector<std::uint8_t>;

TEST(ImageImportUtils, SeparatesExtraSamples) {
  const struct {
    const char* name;
    SampleLayout layout;
    unsigned extra_count;
    // When set, the extra sample stands before the last one: the pixel 1 2 3 4 5 gives the colours
    // 1 2 3 5 and the plane 4.
    bool last_is_color;
    Bytes data, colors, plane;
  } cases[] = {
      {"RGBA", {2, 1, 8, 4}, 1, false, {1, 2, 3, 4, 5, 6, 7, 8}, {1, 2, 3, 5, 6, 7}, {4, 8}},
      {"alpha after a dropped channel",
       {1, 2, 8, 5},
       1,
       true,
       {1, 2, 3, 4, 5, 6, 7, 8, 9, 10},
       {1, 2, 3, 5, 6, 7, 8, 10},
       {4, 9}},
      {"16 bits", {1, 1, 16, 2}, 1, false, {1, 2, 3, 4}, {1, 2}, {3, 4}},
      // 1 and 2, 3 and 0, 2 and 1 | the same backwards; the planes are filled up with ones.
      {"2-bit gray and alpha",
       {3, 2, 2, 2},
       1,
       false,
       {0b01101100, 0b10010000, 0b10011100, 0b01100000},
       {0b01111000, 0b10110100},
       {0b10000111, 0b01001011}},
      {"1 bit, two extra", {3, 1, 1, 3}, 2, false, {0b10101011, 0b10000000}, {0b10100000}, {0b01101111}},
  };
  for (const auto& c : cases) {
    Bytes data = c.data, plane;
    data.resize(SeparateES(&plane, data, c.layout, c.extra_count, c.last_is_color));
    EXPECT_EQ(data, c.colors) << c.name;
    EXPECT_EQ(plane, c.plane) << c.name;
  }
  // Two pixels of four bytes need 8 bytes, so a buffer of 7 must throw instead of being read past
  // its end.
  Bytes data(7);
  EXPECT_THROW(SeparateES(nullptr, data, {2, 1, 8, 4}, 1, false), Common::Exception);
  Bytes extra;
  data = {1, 2, 3, 4, 5, 6};
  data.resize(SplitExtraSamples(extra, data, 8, 3, 1));
  EXPECT_EQ(data, (Bytes{1, 2, 4, 5}));
  EXPECT_EQ(extra, (Bytes{3, 6}));
}

TEST(ImageImportUtils, ExpandsSamples) {
  const struct {
    const char* name;
    SampleLayout layout;
    Bytes data, out;
  } cases[] = {
      {"1 bit", {3, 2, 1, 1}, {0b10100000, 0b01000000}, {255, 0, 255, 0, 255, 0}},
      {"3 bits, padded rows",
       {3, 2, 3, 1},
       {0b11100001, 0b11111111, 0b00000011, 0b10000000},
       {255, 0, 109, 0, 0, 255}},
      {"4 bits", {2, 1, 4, 1}, {0xF3}, {255, 51}},
      {"12 bits", {2, 1, 12, 1}, {0xAB, 0xCD, 0xEF}, {0xAB, 0xDE}},
      {"16 bits", {2, 1, 16, 1}, {0xAB, 0xCD, 0xEF, 0x01}, {0xAB, 0xEF}},
  };
  // Small samples are scaled by their largest value, so 3 of 7 becomes 3 * 255 / 7 = 109; above 8
  // bits the high byte is kept. Rows start on a byte, so the ones that pad the first 3-bit row
  // must not turn up as samples.
  for (const auto& c : cases) {
    Bytes out(c.out.size());
    ExpandSamplesTo8Bits(c.data, c.layout, out.data());
    EXPECT_EQ(out, c.out) << c.name;
  }
}

TEST(ImageImportUtils, UndoesPremultiplication) {
  // A colour becomes colour * 255 / alpha, rounded down and capped: 100 at alpha 128 gives 199,
  // and 200 at alpha 100 gives 510, hence 255. Alpha 0 yields white instead of a division by zero.
  Bytes pixels = {100, 50, 25, 128, 10, 20, 30, 0, 200, 0, 100, 100};
  UnpremultiplyInterleaved(pixels, {3, 1, 8, 4});
  EXPECT_EQ(pixels, (Bytes{199, 99, 49, 128, 255, 255, 255, 0, 255, 0, 255, 100}));
  Bytes nibbles = {0x48, 0x0F};
  UnpremultiplyInterleaved(nibbles, {2, 1, 4, 2});
  EXPECT_EQ(nibbles, (Bytes{0x78, 0x0F}));  // 4 * 15 / 8
  Bytes wide = {0x40, 0, 0x80, 0};
  UnpremultiplyInterleaved(wide, {1, 1, 16, 2});
  EXPECT_EQ(wide, (Bytes{0x7F, 0xFF, 0x80, 0}));
  Bytes colors = {100, 50, 25, 10, 20, 30};
  // The 4 counts the alpha although it lies in its own plane; the colours have three bytes a
  // pixel.
  UnpremultiplyWithAlphaPlane(colors, Bytes{128, 0}, 8, 4);
  EXPECT_EQ(colors, (Bytes{199, 99, 49, 255, 255, 255}));
}

TEST(ImageImportUtils, InvertsAllButTheAlpha) {
  Bytes pixels = {0, 200, 255, 1};
  InvertSamples(pixels, {2, 1, 8, 2}, true);
  EXPECT_EQ(pixels, (Bytes{255, 200, 0, 1}));
  Bytes bits = {0b01101100};
  // In pairs of bits, the grays 1 and 3 become 2 and 0 while the alphas 2 and 0 stay.
  InvertSamples(bits, {2, 1, 2, 2}, true);
  EXPECT_EQ(bits, (Bytes{0b10100000}));
}

TEST(ImageImportUtils, TurnsNumbersIntoBytes) {
  // 1, 0.5, 2 and -1.
  Bytes fixed = {0, 0x20, 0, 0x10, 0, 0x40, 0, 0xE0};
  // Little-endian with 13 fraction bits: 0x2000 is 1, and 0x1000 gives 127.5, cut to 127. Values
  // outside 0 to 1 are clamped.
  fixed.resize(FixedToBytes(fixed, 16));
  EXPECT_EQ(fixed, (Bytes{255, 127, 255, 0}));
  Bytes wide_fixed = {0, 0, 0, 1, 0, 0, 0x80, 0};
  wide_fixed.resize(FixedToBytes(wide_fixed, 32));
  EXPECT_EQ(wide_fixed, (Bytes{255, 127}));
  // 1, 0.5, infinity, 0 and -2.
  Bytes half = {0, 0x3C, 0, 0x38, 0, 0x7C, 0, 0, 0, 0xC0};
  half.resize(FloatToBytes(half, 16));
  EXPECT_EQ(half, (Bytes{255, 127, 255, 0, 0}));
  // 1, 0.5 and no number.
  Bytes single = {0, 0, 0x80, 0x3F, 0, 0, 0, 0x3F, 0, 0, 0xC0, 0x7F};
  single.resize(FloatToBytes(single, 32));
  EXPECT_EQ(single, (Bytes{255, 127, 0}));
  Bytes rgbe = {128, 64, 32, 129, 255, 0, 1, 200};
  // The fourth byte is a shared exponent: 128 * 2^(129 - 136) is 1, so 64 is 0.5 and gives 127.
  // Three bytes are left of every four.
  rgbe.resize(RGBEToBytes(rgbe));
  EXPECT_EQ(rgbe, (Bytes{255, 127, 63, 255, 0, 255}));
}

TEST(ImageImportUtils, SwapsSampleBytes) {
  Bytes data = {1, 2, 3, 4, 5};
  // The fifth byte fills no whole sample and stays in place.
  SwapSampleBytes(data, 16);
  EXPECT_EQ(data, (Bytes{2, 1, 4, 3, 5}));
  SwapSampleBytes(data, 32);
  EXPECT_EQ(data, (Bytes{3, 4, 1, 2, 5}));
  SwapSampleBytes(data, 8);
  EXPECT_EQ(data, (Bytes{3, 4, 1, 2, 5}));
}

}  // namespace
}  // namespace flx::Img
