#include "OOXML/Schema/ValueParsers.h"

#include <gtest/gtest.h>

#include <vector>

namespace flx::OOXML {
namespace {

TEST(ValueParsers, ReadsSwitches) {
  for (const char* text : {"1", "true", "True", "on", "On", " 1\n"}) EXPECT_EQ(ParseOnOff(text), 1) << text;
  for (const char* text : {"0", "false", "False", "off", "Off"}) EXPECT_EQ(ParseOnOff(text), 0) << text;
  for (const char* text : {"", "TRUE", "2", "yes"}) EXPECT_EQ(ParseOnOff(text), -1) << text;
}

TEST(ValueParsers, ReadsWholeNumbers) {
  const struct {
    const char* text;
    std::optional<std::int32_t> value;
  } cases[] = {
      {"42", 42},
      {" 42\t", 42},
      {"010", 10},
      {"08", 8},
      {"+5", 5},
      {"-360", -360},
      {"0x1F", 31},
      {"-0X10", -16},
      {"", 0},
      {"99999999999999999999999", 2147483647},
      {"-3000000000", INT32_MIN},
      {"1.5", std::nullopt},
      {"12pt", std::nullopt},
      {"-", std::nullopt},
      {"--1", std::nullopt},
      {"abc", std::nullopt},
  };
  for (const auto& c : cases) EXPECT_EQ(ParseDecimalNumber(c.text), c.value) << c.text;
}

TEST(ValueParsers, ReadsMeasures) {
  const struct {
    const char* text;
    std::optional<std::int64_t> twips;
  } cases[] = {
      {"12240", 12240},     {"612pt", 12240},      {"8.5in", 12240},        {"2.54cm", 1440},
      {"25.4mm", 1440},     {"6pc", 1440},         {"6pi", 1440},           {" 1.5 pt ", 30},
      {"275.99", 275},      {"-0.5in", -720},      {"50%", 2500},           {"+7", 7},
      {"", std::nullopt},   {"nan", std::nullopt}, {"1e999", std::nullopt}, {"12px", std::nullopt},
      {"pt", std::nullopt},
  };
  for (const auto& c : cases) EXPECT_EQ(ParseMeasure(c.text, 20, 50), c.twips) << c.text;
  EXPECT_EQ(ParseMeasure("50%", 20), std::nullopt);
  EXPECT_EQ(ParseMeasure("9e30pt", 20), INT64_MAX);
}

TEST(ValueParsers, ReadsHexadecimalNumbers) {
  EXPECT_EQ(ParseHexNumber("FF0000"), 0xFF0000U);
  EXPECT_EQ(ParseHexNumber("ffffffff"), 0xFFFFFFFFU);
  for (const char* text : {"auto", "", "0x10", "-1", "#FF0000"})
    EXPECT_EQ(ParseHexNumber(text), std::nullopt);

  const struct {
    const char* text;
    std::vector<std::uint8_t> bytes;
    bool is_valid;
  } cases[] = {
      {"0A1b", {10, 27}, true},
      {"0A1B2", {10, 27, 2}, false},
      {"0Ax1", {10, 0}, false},
      {"", {}, false},
  };
  for (const auto& c : cases) {
    std::vector<std::uint8_t> bytes(c.bytes.size());
    EXPECT_EQ(ParseHexBinary(c.text, bytes.data()), c.is_valid) << c.text;
    EXPECT_EQ(bytes, c.bytes) << c.text;
  }
}

}  // namespace
}  // namespace flx::OOXML
