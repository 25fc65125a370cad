/*
 * Checks device gray, RGB and CMYK conversions against exact formula results, for single colours
 * and for byte rows. MixInks recomputes CMYK to RGB rows the plain way and serves as the reference
 * for random pixels. The last test installs the global colour engine and shows which conversions
 * it takes over; the exact values elsewhere hold only without it, so it is removed again.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "CMS/CMSBase.h"
#include "PDF/Color/Conversions.h"

namespace flx::PDF {
namespace {

using testing::DoubleNear;
using testing::Pointwise;

TEST(DeviceSpaces, ConvertToGray) {
  const ColorSpace& rgb = ColorSpace::CreateDeviceRGB();
  const ColorSpace& cmyk = ColorSpace::CreateDeviceCMYK();
  EXPECT_EQ(ToGray(ColorSpace::CreateDeviceGray(), {0.25}), 0.25);
  EXPECT_EQ(ToGray(rgb, {0, 0, 0}), 0);
  EXPECT_EQ(ToGray(rgb, {1, 1, 1}), 0.9999999999999999);
  // Cyan takes 0.299 * 0.5 = 0.1495 and black takes 0.2 from 1, which leaves 0.6505.
  EXPECT_DOUBLE_EQ(ToGray(cmyk, {0.5, 0, 0, 0.2}), 0.6505);
  EXPECT_EQ(ToGray(cmyk, {0, 0, 0, 1}), 0);
  // Three full inks leave a tiny rest instead of 0, the counterpart of white falling just short of
  // 1 above.
  EXPECT_GT(ToGray(cmyk, {1, 1, 1, 0}), 0);
  EXPECT_LT(ToGray(cmyk, {1, 1, 1, 0}), 1e-15);

  std::uint8_t gray = 7;
  const std::uint8_t white[] = {255, 255, 255};
  rgb.Convert2Gray(white, &gray);
  // Agrees with the single colour: 255 times a value just below 1 is cut to 254, not rounded up.
  EXPECT_EQ(gray, 254);
}

TEST(DeviceSpaces, ConvertSingleColors) {
  const ColorSpace& gray = ColorSpace::CreateDeviceGray();
  const ColorSpace& rgb = ColorSpace::CreateDeviceRGB();
  const ColorSpace& cmyk = ColorSpace::CreateDeviceCMYK();
  EXPECT_EQ(ToRGB(gray, {0.25}), Numbers({0.25, 0.25, 0.25}));
  EXPECT_EQ(ToCMYK(gray, {0.25}), Numbers({0, 0, 0, 0.75}));
  EXPECT_THAT(ToCMYK(rgb, {0.2, 0.5, 1.3}), Pointwise(DoubleNear(1e-15), {0.8, 0.5, 0.0, 0.0}));
  // The inks start as 0.8, 0.5 and 0.4; the smallest, 0.4, becomes black and is taken off the
  // others, leaving 0.4, 0.1 and 0.
  EXPECT_THAT(ToCMYK(rgb, {0.2, 0.5, 0.6}), Pointwise(DoubleNear(1e-15), {0.4, 0.1, 0.0, 0.4}));
  EXPECT_EQ(ToRGB(cmyk, {0, 0, 0, 0}), Numbers({1, 1, 1}));
  EXPECT_EQ(ToRGB(cmyk, {0, 0, 0, 1}), Numbers({0.1373, 0.1216, 0.1255}));
  EXPECT_EQ(ToRGB(cmyk, {1, 1, 1, 1}), Numbers({0, 0, 0}));
  // Half yellow lies midway between white (1, 1, 1) and full yellow (1, 0.949, 0).
  EXPECT_EQ(ToRGB(cmyk, {0, 0, 0.5, 0}), Numbers({1, (1 + 0.949) / 2, 0.5}));
  EXPECT_EQ(ToRGB(cmyk, {-1, 0, 0, 0})[0], 1) << "clamped";
}

TEST(DeviceSpaces, ConvertRows) {
  const ColorSpace& gray = ColorSpace::CreateDeviceGray();
  const ColorSpace& rgb = ColorSpace::CreateDeviceRGB();
  EXPECT_EQ(RowToRGB(gray, {7, 255}), Bytes({7, 7, 7, 255, 255, 255}));
  EXPECT_EQ(RowToCMYK(gray, {0, 250}), Bytes({0, 0, 0, 255, 0, 0, 0, 5}));
  EXPECT_EQ(RowToRGB(rgb, {1, 2, 3, 4}), Bytes({1, 2, 3})) << "an unfinished pixel";
  EXPECT_EQ(RowToCMYK(rgb, {255, 255, 255, 0, 0, 0, 255, 0, 0}),
            Bytes({0, 0, 0, 0, 0, 0, 0, 255, 0, 255, 255, 0}));
}

TEST(DeviceSpaces, SeparateRowsLikeSingleColors) {
  const ColorSpace& rgb = ColorSpace::CreateDeviceRGB();
  Bytes pixels, expected;
  // The high byte, the low byte and a seventh of i vary at different speeds, which gives 13,108
  // varied pixels.
  for (int i = 0; i < 256 * 256; i += 5) {
    const Bytes pixel = {static_cast<std::uint8_t>(i >> 8), static_cast<std::uint8_t>(i),
                         static_cast<std::uint8_t>(i / 7)};
    pixels.insert(pixels.end(), pixel.begin(), pixel.end());
    for (const double ink : ToCMYK(rgb, {pixel[0] / 255.0, pixel[1] / 255.0, pixel[2] / 255.0})) {
      // The cast cuts off, so where ink * 255 falls just short of a whole number the row
      // conversion has to be one lower as well.
      expected.push_back(static_cast<std::uint8_t>(ink * 255));
    }
  }
  EXPECT_TRUE(RowToCMYK(rgb, pixels) == expected);
}

// The rounded product of two bytes.
unsigned Mul(unsigned a, unsigned b) {
  // Divides by 255 with shifts: for 255 * 255, t is 65153, t >> 8 is 254, and 65407 >> 8 gives 255
  // again.
  const unsigned t = a * b + 128;
  return (t + (t >> 8)) >> 8;
}

// Pixel by pixel, without any of the tricks.
Bytes MixInks(const Bytes& cmyk) {
  // The RGB colour of each combination of full inks. The index has bit 8 for cyan, 4 for magenta,
  // 2 for yellow and 1 for black, so entry 6 is magenta with yellow, a red.
  static const unsigned corners[16][3] = {{255, 255, 255}, {35, 31, 32}, {255, 242, 0}, {28, 26, 0},
                                          {236, 0, 140},   {36, 0, 0},   {237, 28, 36}, {34, 0, 0},
                                          {0, 173, 239},   {0, 15, 36},  {0, 166, 80},  {0, 19, 0},
                                          {46, 49, 146},   {0, 0, 2},    {54, 54, 57},  {0, 0, 0}};
  Bytes rgb;
  for (std::size_t pixel = 0; pixel + 4 <= cmyk.size(); pixel += 4) {
    unsigned sums[3] = {};
    for (unsigned corner = 0; corner < 16; ++corner) {
      // An ink that the corner contains counts with its value, one that it lacks with the rest up
      // to 255. Pure black thus gives weight 255 to corner 1 and 0 to the others.
      const auto factor = [&](unsigned ink) {
        const unsigned value = cmyk[pixel + ink];
        return corner & (8U >> ink) ? value : 255 - value;
      };
      // Each Mul rounds, so multiplying in another order could change a result by one and break
      // the exact comparison.
      const unsigned weight = Mul(Mul(Mul(factor(0), factor(1)), factor(2)), factor(3));
      for (int i = 0; i < 3; ++i) sums[i] += corner == 0 ? weight : Mul(weight, corners[corner][i]);
    }
    // Rounded weights may add up to more than 255, which the cast alone would wrap to a dark
    // value.
    for (const unsigned sum : sums) rgb.push_back(static_cast<std::uint8_t>(std::min(sum, 255U)));
  }
  return rgb;
}

TEST(DeviceSpaces, MixInksInRows) {
  const ColorSpace& cmyk = ColorSpace::CreateDeviceCMYK();
  EXPECT_EQ(RowToRGB(cmyk, {0, 0, 0, 0, 0, 0, 0, 255, 255, 255, 255, 255}),
            Bytes({255, 255, 255, 35, 31, 32, 0, 0, 0}));
  // The 3 extra bytes are an unfinished pixel, which must produce no output.
  Bytes pixels(4 * 100'001 + 3);
  std::mt19937 random(1);
  std::generate(pixels.begin(), pixels.end(), [&] { return static_cast<std::uint8_t>(random() >> 8); });
  const Bytes expected = MixInks(pixels);
  EXPECT_TRUE(RowToRGB(cmyk, pixels) == expected);
  // Overwrites its own input, which works because 3 bytes are written for 4 read. The reference
  // has to be computed before this, and only its length is compared, since the output is shorter
  // than the buffer.
  cmyk.Convert2RGB(pixels, pixels.data());
  EXPECT_TRUE(std::equal(expected.begin(), expected.end(), pixels.begin())) << "in place";
}

TEST(DeviceSpaces, InitialColorsAreBlack) {
  ColorPt color(5, 5, 5, 5);
  ColorSpace::CreateDeviceGray().InitColor(color);
  EXPECT_EQ(color[0], 0);
  ColorSpace::CreateDeviceCMYK().InitColor(color);
  EXPECT_EQ(color, ColorPt(0, 0, 0, 1));
  Numbers low, range;
  ColorSpace::CreateDeviceCMYK().InitComponentRanges(low, range);
  EXPECT_EQ(low, Numbers(4, 0.0));
  EXPECT_EQ(range, Numbers(4, 1.0));
}

TEST(DeviceSpaces, UseTheEngineWhileColorManagementIsOn) {
  const ColorSpace& gray = ColorSpace::CreateDeviceGray();
  const ColorSpace& rgb = ColorSpace::CreateDeviceRGB();
  const ColorSpace& cmyk = ColorSpace::CreateDeviceCMYK();
  const Bytes magenta = {0, 255, 0, 0};
  // Taken before an engine is installed, as the same call goes through the engine later.
  const Bytes by_formula = RowToRGB(cmyk, magenta);
  // With expected true, an engine must be present and the != lines must differ from the formula;
  // with false, they must match it exactly. The last two lines hold either way.
  const auto compare = [&](bool expected) {
    const CMS::CMSBase* const engine = CMS::g_cms_engine;
    EXPECT_EQ(engine != nullptr, expected);
    EXPECT_EQ(RowToCMYK(rgb, {255, 0, 0}) != Bytes({0, 255, 255, 0}), expected);
    EXPECT_EQ(ToCMYK(rgb, {1, 0, 0}) != Numbers({0, 1, 1, 0}), expected);
    EXPECT_EQ(ToRGB(cmyk, {0, 1, 0, 0}) != Numbers({0.9255, 0, 0.549}), expected);
    EXPECT_EQ(ToCMYK(gray, {0.5}) != Numbers({0, 0, 0, 0.5}), expected);
    EXPECT_EQ(RowToCMYK(gray, {0}), Bytes({0, 0, 0, 255})) << "always by formula";
    EXPECT_EQ(ToGray(rgb, {1, 0, 0}), 0.299) << "always by formula";
  };
  compare(false);
  CMS::CMSBase::Install(CMS::CMSBase::Create());
  compare(true);
  EXPECT_THAT(RowToRGB(cmyk, magenta), Pointwise(DoubleNear(2), by_formula)) << "the built-in profile agrees";
  CMS::CMSBase::Install(nullptr);
  // The device spaces return to the formulas once the engine is gone.
  compare(false);
}

}  // namespace
}  // namespace flx::PDF
