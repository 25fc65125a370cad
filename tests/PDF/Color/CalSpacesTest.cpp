/*
 * Checks the conversion of CalGray, CalRGB and Lab colors to RGB, gray and CMYK, both for single
 * colors and for rows of bytes. Each test builds the color space from its PDF text and compares
 * the results within a small tolerance where rounding matters. Without color management the
 * results come from formulas; one test installs a global color management module and removes it
 * again.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "CMS/CMSBase.h"
#include "Common/Exception.h"
#include "PDF/Color/Conversions.h"
#include "PDF/SmallDoc.h"

namespace flx::PDF {
namespace {

using testing::DoubleNear;
using testing::Pointwise;

TEST(CalSpaces, ConvertSingleColorsToRGB) {
  const struct {
    const char* space;
    Numbers color, rgb;
  } cases[] = {
      {"[/CalGray << /WhitePoint [0.95 1 1.09] >>]", {0.25}, {0.5, 0.5, 0.5}},
      {"[/CalGray << /WhitePoint [0.9 1 0.7] >>]", {1}, {1, 1, 1}},
      {"[/CalGray << /WhitePoint [0.95 1 1.09] /Gamma 2.2 >>]", {0.5}, {0.4665, 0.4665, 0.4665}},
      {"[/CalGray << /WhitePoint [0.95 1 1.09] >>]", {7}, {1, 1, 1}},
      {"[/CalRGB << /WhitePoint [0.9505 1 1.089] /Gamma [2.2 2.2 2.2] /Matrix [0.4124 0.2126 0.0193 0.3576 "
       "0.7152 0.1192 0.1805 0.0722 0.9505] >>]",
       {1, 0, 0.5},
       {1, 0, 0.4665}},
      {"[/Lab << /WhitePoint [0.9642 1 0.8249] >>]", {100, 0, 0}, {1, 1, 1}},
      {"[/Lab << /WhitePoint [0.9642 1 0.8249] >>]", {0, 0, 0}, {0, 0, 0}},
      // f((50 + 16) / 116) = 0.18419, whose root is the display value.
      {"[/Lab << /WhitePoint [0.9642 1 0.8249] >>]", {50, 0, 0}, {0.42917, 0.42917, 0.42917}},
  };
  for (const auto& c : cases) {
    SmallDoc doc(c.space);
    EXPECT_THAT(ToRGB(ColorSpace(doc.GetObj()), c.color), Pointwise(DoubleNear(2e-4), c.rgb)) << c.space;
  }
}

TEST(CalSpaces, ConvertToGrayAndCMYK) {
  SmallDoc doc;
  doc.Add(2, "[/CalRGB << /WhitePoint [0.95 1 1.09] >>]");
  doc.Add(3, "[/CalGray << /WhitePoint [0.95 1 1.09] >>]");
  doc.Add(4, "[/Lab << /WhitePoint [0.95 1 1.09] >>]");
  const ColorSpace rgb(doc.GetObj(2)), gray(doc.GetObj(3)), lab(doc.GetObj(4));
  EXPECT_EQ(ToGray(rgb, {2, 2, 2}), 1);
  EXPECT_EQ(ToGray(rgb, {1, 1, 1}), 0.9999999999999999);
  // For CalRGB the components are weighted as they are, without the display curve, and only the
  // sum is cut to 1: twice the red weight of 0.299 is 0.598.
  EXPECT_EQ(ToGray(rgb, {2, 0, 0}), 0.598);
  EXPECT_NEAR(ToGray(gray, {0.25}), 0.5, 1e-9);
  EXPECT_NEAR(ToGray(lab, {50, 0, 0}), 0.42917, 2e-4);
  // Gray goes into black alone, as 1 - 0.5.
  EXPECT_THAT(ToCMYK(gray, {0.25}), Pointwise(DoubleNear(1e-9), Numbers({0, 0, 0, 0.5})));
  EXPECT_THAT(ToCMYK(lab, {0, 0, 0}), Pointwise(DoubleNear(1e-9), Numbers({0, 0, 0, 1})));
}

TEST(CalSpaces, ConvertRows) {
  SmallDoc doc;
  doc.Add(2, "[/CalRGB << /WhitePoint [0.95 1 1.09] /Gamma [2 2 2] >>]");
  doc.Add(3, "[/CalGray << /WhitePoint [0.95 1 1.09] /Gamma 2 >>]");
  doc.Add(4, "[/Lab << /WhitePoint [0.95 1 1.09] /Range [-128 127 -128 127] >>]");
  const ColorSpace rgb(doc.GetObj(2)), gray(doc.GetObj(3)), lab(doc.GetObj(4));
  EXPECT_EQ(RowToRGB(rgb, {255, 7, 9}), Bytes({255, 7, 9})) << "unchanged";
  // The gamma and the curve of the display undo each other, but for the cut of the fraction.
  EXPECT_THAT(RowToRGB(gray, {0, 100}), Pointwise(DoubleNear(1), Bytes({0, 0, 0, 100, 100, 100})));
  // Black is the complement of the gray byte: 255 - 100 = 155.
  EXPECT_THAT(RowToCMYK(gray, {0, 100}), Pointwise(DoubleNear(1), Bytes({0, 0, 0, 255, 0, 0, 0, 155})));
  // Bytes are spread over the range of each component. With -128 to 127, byte 128 means 0, so
  // these two pixels are neutral black and white.
  EXPECT_THAT(RowToRGB(lab, {0, 128, 128, 255, 128, 128}),
              Pointwise(DoubleNear(1), Bytes({0, 0, 0, 255, 255, 255})));
}

TEST(Lab, CutsColorsToTheRange) {
  SmallDoc doc;
  doc.Add(2, "[/Lab << /WhitePoint [0.95 1 1.09] /Range [-10 20 -30 40] >>]");
  const ColorSpace lab(doc.GetObj());
  EXPECT_EQ(ToRGB(lab, {50, 150, -99}), ToRGB(lab, {50, 20, -30}));
  Numbers low, range;
  // The second list holds extents, not upper limits: from -10 to 20 gives 30, and from -30 to 40
  // gives 70.
  lab.InitComponentRanges(low, range);
  EXPECT_EQ(low, Numbers({0, -10, -30}));
  EXPECT_EQ(range, Numbers({100, 30, 70}));
}

// A Lab space settles on profile or formula at its first conversion and keeps to it. So by_formula
// has to be used before Install, and with_profile only after it. The two are easy to tell apart:
// the formula gives about 109 of 255 for this lightness, the profile 119.
TEST(Lab, UsesAProfileWhenFirstUsedWithColorManagement) {
  SmallDoc doc;
  doc.Add(2, "[/Lab << /WhitePoint [0.9642 1 0.8249] >>]");
  doc.Add(3, "[/Lab << /WhitePoint [0.9642 1 0.8249] >>]");
  const ColorSpace with_profile(doc.GetObj(2)), by_formula(doc.GetObj(3));
  const Numbers gray = ToRGB(by_formula, {50, 0, 0});
  CMS::CMSBase::Install(CMS::CMSBase::Create());
  EXPECT_EQ(ToRGB(by_formula, {50, 0, 0}), gray);
  // 119 is the sRGB value of this lightness.
  EXPECT_THAT(ToRGB(with_profile, {50, 0, 0}), Pointwise(DoubleNear(1.5 / 255), Numbers(3, 119 / 255.0)));
  EXPECT_THAT(RowToRGB(with_profile, {255, 128, 128}), Pointwise(DoubleNear(1), Bytes(3, 255)));
  EXPECT_NEAR(ToGray(with_profile, {100, 0, 0}), 1, 0.01);
  EXPECT_THAT(ToCMYK(with_profile, {100, 0, 0}), Pointwise(DoubleNear(0.01), Numbers(4, 0.0)));
  // The module is global, so it is removed before other tests run. The space that already uses a
  // profile must go on giving the same color.
  CMS::CMSBase::Install(nullptr);
  EXPECT_THAT(ToRGB(with_profile, {50, 0, 0}), Pointwise(DoubleNear(1.5 / 255), Numbers(3, 119 / 255.0)));
}

// Odd numbers in well-formed entries are accepted, and the results must still lie between 0 and 1.
// Missing or too short entries make the constructor throw.
TEST(CalSpacesHostile, GiveNumbersForAnyParameters) {
  for (const char* const space :
       {"[/CalGray << /WhitePoint [0 0 0] /Gamma -1 >>]",
        "[/CalRGB << /WhitePoint [0 0 0] /Gamma [0 -5 9] >>]",
        "[/Lab << /WhitePoint [0 0 0] /Range [5 5 9 -9] >>]", "[/Lab << /WhitePoint [-1 -1 -1] >>]"}) {
    SmallDoc doc(space);
    const ColorSpace color_space(doc.GetObj());
    for (const double component : {0.0, 1.0, -1e300, 1e300}) {
      for (const double channel : ToRGB(color_space, Numbers(3, component))) {
        // Written so that NaN fails as well, since each comparison with it is false.
        EXPECT_TRUE(channel >= 0 && channel <= 1) << space << " " << component;
      }
    }
    // The row has no expected values; it only has to be converted without an exception or a crash.
    RowToRGB(color_space, Bytes(300, 77));
  }
  for (const char* const space : {"/CalRGB", "[/CalGray << >>]", "[/Lab << /WhitePoint [1] >>]",
                                  "[/CalRGB << /WhitePoint [1 1 1] /Matrix [1] >>]"}) {
    SmallDoc doc(space);
    EXPECT_THROW(ColorSpace color_space(doc.GetObj()), Common::Exception) << space;
  }
}

}  // namespace
}  // namespace flx::PDF
