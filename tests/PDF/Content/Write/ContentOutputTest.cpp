/*
 * Pins how a double turns into operand text: a table covers large and odd values, and a random
 * sweep holds the others to Filters::NumberToText.
 */
#include "PDF/Content/Write/ContentOutput.h"

#include <cmath>
#include <random>

#include <gtest/gtest.h>

#include "Filters/NumberText.h"

namespace flx::PDF {
namespace {

std::string ToText(double number) {
  ContentOutput output;
  output.WriteOperand(number);
  const std::span<const std::uint8_t> text = output.GetData();
  // One separator byte follows the operand and is cut off here.
  return {text.begin(), text.end() - 1};
}

TEST(ContentOutput, KeepsThreeDecimalsOfLargeNumbers) {
  const struct {
    double number;
    const char* text;
  } cases[] = {{171074.72, "171074.72"},
               {-1234567.8, "-1234567.8"},
               {10000.12351, "10000.124"},
               {19999.9999, "20000.0"},
               {9999.123, "9999.12"},
               {1e15, "1000000000000000"},
               {-0.0, "0"},
               {NAN, "0.0"}};
  for (const auto& c : cases) EXPECT_EQ(ToText(c.number), c.text);
}

TEST(ContentOutput, WritesOtherNumbersAsObjectsDo) {
  std::mt19937 random;
  for (int i = 0; i < 100000; ++i) {
    const double number = (static_cast<int>(random() % 20000000) - 10000000) %
                          static_cast<int>(std::pow(10, 1 + i % 7)) / std::pow(10, i % 6) *
                          (1 + i % 5 * 1e-15);
    // From 10000 on, ContentOutput keeps three decimals, as the table shows with 10000.12351
    // giving 10000.124, so the sweep compares only smaller numbers.
    if (std::fabs(number) >= 10000) continue;
    char buffer[64];
    ASSERT_EQ(ToText(number), Filters::NumberToText(number, buffer, sizeof buffer));
  }
}

}  // namespace
}  // namespace flx::PDF
