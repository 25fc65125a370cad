/*
 * Checks the conversions between doubles and decimal text and the search for a decimal exponent.
 * Tables pair numbers with the exact text expected, including rounding, values out of range and
 * buffers one character too short. Reading yields both the number found and whether the whole text
 * was used.
 */
#include "Filters/NumberText.h"

#include <cmath>
#include <limits>
#include <string>

#include <gtest/gtest.h>

namespace flx::Filters {

TEST(NumberText, Writes) {
  // Fractions keep six significant digits: 1234567.5 becomes 1234570.0, where a whole number such
  // as 12 gets no point. -2^51 = -2251799813685248 is still written exactly, 2^51 - 1 is already
  // rounded. What is too large, too small or not finite becomes "0.0".
  const struct {
    double value;
    const char* text;
  } cases[] = {
      {0.5, "0.5"},
      {-1.25, "-1.25"},
      {12.0, "12"},
      {-0.0, "0"},
      {2.0000001, "2.0"},
      {3.14159265, "3.14159"},
      {123.456789, "123.457"},
      {99999.95, "100000.0"},
      {1234567.5, "1234570.0"},
      {0.000123456789, "0.000123457"},
      {1.5e-7, "0.00000015"},
      {-2.5e20, "-250000000000000000000.0"},
      {1e41, "0.0"},
      {1e-39, "0.0"},
      {std::numeric_limits<double>::infinity(), "0.0"},
      {std::numeric_limits<double>::quiet_NaN(), "0.0"},
      {-2251799813685248.0, "-2251799813685248"},
      {2251799813685246.0, "2251799813685246"},
      {2251799813685247.0, "2251800000000000.0"},
  };
  for (const auto& c : cases) {
    char buffer[64];
    const char* const text = NumberToText(c.value, buffer, sizeof buffer);
    ASSERT_TRUE(text) << c.text;
    EXPECT_STREQ(text, c.text);
  }
}

TEST(NumberText, NeedsRoom) {
  const struct {
    double value;
    int too_short;
  } cases[] = {{-1.25, 5}, {0.0125, 6}, {1234567.5, 9}, {1234, 4}, {1e41, 3}};
  // Each too_short equals the length of the text, as 5 for "-1.25", which leaves no place for the
  // closing null.
  for (const auto& c : cases) {
    char buffer[16];
    EXPECT_FALSE(NumberToText(c.value, buffer, c.too_short)) << c.value;
    EXPECT_TRUE(NumberToText(c.value, buffer, c.too_short + 1)) << c.value;
  }
}

TEST(NumberText, FindsTheExponent) {
  for (int exponent = -303; exponent <= 303; ++exponent) {
    const double power = Pow10(exponent);
    EXPECT_EQ(DecimalExponent(power), exponent);
    // The next double below 1000 has the exponent 2, so an error of a single step shows.
    EXPECT_EQ(DecimalExponent(std::nextafter(power, 0)), exponent - 1);
  }
  EXPECT_EQ(DecimalExponent(0), -304);
  EXPECT_EQ(DecimalExponent(std::numeric_limits<double>::denorm_min()), -304);
}

TEST(NumberText, Reads) {
  const struct {
    std::string text;
    double value;
    bool whole_text;
  } cases[] = {
      {"0", 0, true},
      {"-12.5", -12.5, true},
      {"+-5", 5, true},
      {"--5", -5, true},
      {"1.-5", 1.5, true},
      {".25", 0.25, true},
      {"4.", 4, true},
      {"12a", 12, false},
      {"1e3", 1, false},
      {"4294967296", 4294967296.0, true},
      {std::string(38, '0'), 0, true},
      {std::string(39, '0'), 0, false},
  };
  for (const auto& c : cases) {
    // No case expects -1, so a value that isn't set is noticed. The first sign decides and later
    // ones are skipped: "+-5" is 5.
    double value = -1;
    EXPECT_EQ(TextToNumber(c.text.c_str(), value), c.whole_text) << c.text;
    EXPECT_DOUBLE_EQ(value, c.value) << c.text;
  }
}

}  // namespace flx::Filters
