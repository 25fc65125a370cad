/*
 * Checks conversions from double to integers and bytes, and comparisons that allow for rounding,
 * at the edges of the ranges and with NaN.
 */
#include "Common/Numbers.h"

#include <gtest/gtest.h>

#include <cmath>

namespace flx::Common {
namespace {

TEST(Numbers, CheckedIntegerRefusesWhatDoesNotFit) {
  EXPECT_EQ(CheckedInteger<std::uint32_t>(4294967295.0), 4294967295U);
  EXPECT_EQ(CheckedInteger<std::int64_t>(-9223372036854775808.0), std::numeric_limits<std::int64_t>::min());
  for (const double value : {4294967296.0, -1.0, 0.5, std::nan(""), HUGE_VAL}) {
    EXPECT_EQ(CheckedInteger<std::uint32_t>(value), std::nullopt) << value;
  }
  // The highest int64 becomes 2^63 when converted to double, so a plain "not above the maximum"
  // test would let this value through.
  EXPECT_EQ(CheckedInteger<std::int64_t>(9223372036854775808.0), std::nullopt);
}

TEST(Numbers, SaturatedIntegerNeverLeavesTheRange) {
  EXPECT_EQ(SaturatedInteger<int>(-2.9), -2);
  EXPECT_EQ(SaturatedInteger<int>(1e30), 2147483647);
  EXPECT_EQ(SaturatedInteger<int>(-HUGE_VAL), -2147483648);
  // NaN has no nearest end of the range and becomes 0.
  EXPECT_EQ(SaturatedInteger<int>(std::nan("")), 0);
  EXPECT_EQ(SaturatedInteger<unsigned>(-1.0), 0U);
}

TEST(Numbers, ToByteTruncatesAndCuts) {
  // 0.5 * 255 is 127.5, and the fraction is dropped.
  EXPECT_EQ(ToByte(0.5), 127);
  EXPECT_EQ(ToByte(1.2), 255);
  EXPECT_EQ(ToByte(-0.1), 0);
}

TEST(Numbers, RoundsHalvesAwayFromZero) {
  const struct {
    double value;
    std::int32_t rounded;
  } cases[] = {{2.5, 3}, {-2.5, -3}, {0.49, 0}, {-0.5, -1}, {1e12, INT32_MAX}, {std::nan(""), 0}};
  for (const auto& c : cases) EXPECT_EQ(Round(c.value), c.rounded) << c.value;
}

TEST(Numbers, ComparesWithinRoundingErrors) {
  // The tolerance grows with the operands, so 1e-300 does not equal 0, while 5e-324 must still
  // equal itself. Two false results do not mean that the values are equal: they also occur when a
  // is greater, or with NaN.
  const struct {
    double a, b;
    bool almost_equal, less;
  } cases[] = {
      {1, 1 + DBL_EPSILON, true, false}, {0.1 + 0.2, 0.3, true, false}, {1, 1.001, false, true},
      {1.001, 1, false, false},          {0, -0.0, true, false},        {1e-300, 0, false, false},
      {5e-324, 5e-324, true, false},     {1e300, 1e300, true, false},   {std::nan(""), 1, false, false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(AlmostEqual(c.a, c.b), c.almost_equal) << c.a << " and " << c.b;
    EXPECT_EQ(DefinitelyLessThan(c.a, c.b), c.less) << c.a << " and " << c.b;
  }
}

}  // namespace
}  // namespace flx::Common
