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
  EXPECT_EQ(CheckedInteger<std::int64_t>(9223372036854775808.0), std::nullopt);
}

TEST(Numbers, SaturatedIntegerNeverLeavesTheRange) {
  EXPECT_EQ(SaturatedInteger<int>(-2.9), -2);
  EXPECT_EQ(SaturatedInteger<int>(1e30), 2147483647);
  EXPECT_EQ(SaturatedInteger<int>(-HUGE_VAL), -2147483648);
  EXPECT_EQ(SaturatedInteger<int>(std::nan("")), 0);
  EXPECT_EQ(SaturatedInteger<unsigned>(-1.0), 0U);
}

TEST(Numbers, ToByteTruncatesAndCuts) {
  EXPECT_EQ(ToByte(0.5), 127);
  EXPECT_EQ(ToByte(1.2), 255);
  EXPECT_EQ(ToByte(-0.1), 0);
}

}  // namespace
}  // namespace flx::Common
