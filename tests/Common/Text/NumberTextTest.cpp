/*
 * Runs a table of number formatters that share one signature, so a row is just a function, an
 * input and the expected text. Several rows sit at the edge of a format's range, where the result
 * falls back to plain digits.
 */
#include "Common/Text/NumberText.h"

#include <gtest/gtest.h>

namespace flx::Common {

TEST(NumberText, WritesNumbersAsEachFormatDoes) {
  // ToDecimal reads the number as signed, so 0xFFFFFFFF is -1. Letters repeat instead of counting
  // in base 26: 28 is two past Z, hence BB. The ordinals of 13 and 111 take "th" despite their
  // last digits. ToIdeographicCounting writes 105 digit by digit, while the Thousand variant names
  // the places, with one zero for a gap and none at the end.
  const struct {
    std::string (*format)(std::uint32_t);
    std::uint32_t number;
    const char* text;
  } cases[] = {
      {ToDecimal, 7, "7"},
      {ToDecimal, 0xFFFFFFFF, "-1"},
      {ToRomanUpper, 1994, "MCMXCIV"},
      {ToRomanLower, 4000, "mmmm"},
      {ToRomanLower, 0, ""},
      {ToRomanUpper, 4000000000, "4000000000"},
      {ToUpperLetters, 26, "Z"},
      {ToUpperLetters, 28, "BB"},
      {ToLowerLetters, 0, ""},
      {ToLowerLetters, 32768, "32768"},
      {ToOrdinal, 1, "1st"},
      {ToOrdinal, 22, "22nd"},
      {ToOrdinal, 13, "13th"},
      {ToOrdinal, 111, "111th"},
      {ToOrdinal, 1023, "1023rd"},
      {ToCardinalText, 15, "Fifteen"},
      {ToCardinalText, 21, "Twenty-one"},
      {ToCardinalText, 101, "One hundred one"},
      {ToCardinalText, 1000, "One thousand"},
      {ToCardinalText, 19999, "Nineteen thousand nine hundred ninety-nine"},
      {ToCardinalText, 20000, "20000"},
      {ToOrdinalText, 12, "Twelfth"},
      {ToOrdinalText, 20, "Twentieth"},
      {ToOrdinalText, 21, "Twenty-first"},
      {ToOrdinalText, 100, "One hundredth"},
      {ToOrdinalText, 1000, "One thousandth"},
      {ToOrdinalText, 2003, "Two thousand third"},
      {ToOrdinalText, 0, "0th"},
      {ToIdeographicCounting, 10, "十"},
      {ToIdeographicCounting, 19, "十九"},
      {ToIdeographicCounting, 40, "四十"},
      {ToIdeographicCounting, 105, "一○五"},
      {ToIdeographicCounting, 2020, "二○二○"},
      {ToIdeographicCounting, 10000, "10000"},
      {ToIdeographicCountingThousand, 10, "十"},
      {ToIdeographicCountingThousand, 110, "一百一十"},
      {ToIdeographicCountingThousand, 305, "三百〇五"},
      {ToIdeographicCountingThousand, 1010, "一千〇一十"},
      {ToIdeographicCountingThousand, 1200, "一千二百"},
      {ToIdeographicCountingThousand, 2001, "二千〇一"},
      {ToIdeographicCountingThousand, 2301, "二千三百〇一"},
  };
  for (const auto& c : cases) EXPECT_EQ(c.format(c.number), c.text) << c.number;
}

}  // namespace flx::Common
