/*
 * Checks that dates are read from strings in loose forms and written back in one form. Reading
 * stops at the first part that doesn't fit and keeps defaults for the rest.
 */
#include "SDF/Date.h"

#include <gtest/gtest.h>

#include <string>
#include <string_view>

#include "SDF/Obj.h"

namespace flx::PDF {
namespace {

std::string Text(const SDF::Str& string) {
  return {reinterpret_cast<const char*>(string.GetBuffer()), string.Size()};
}

TEST(Date, ReadsAndWritesBack) {
  const struct {
    const char *input, *output;
  } cases[] = {
      {"D:2023", "D:20230101000000Z"},
      {"2023", "D:20230101000000Z"},
      {"d2023", "D:20230101000000Z"},
      {"D:20240229123456+05'30'", "D:20240229123456+05'30'"},
      {"D:20240229123456-08'00", "D:20240229123456-08'00'"},
      {"D:20240229123456z", "D:20240229123456Z00'00'"},
      {"D:20240229123456+05", "D:20240229123456+00'00'"},
      {"D:2023X6", "D:20230101000000Z"},
      {"D:2023067", "D:20230601000000Z"},
  };
  for (const auto& c : cases) {
    SDF::Str string(c.input);
    Date date(&string);
    ASSERT_TRUE(date.Update());
    EXPECT_EQ(Text(string), c.output) << c.input;
  }
}

TEST(Date, TakesTheCurrentTimeWhenThereIsNoYear) {
  // Three digits don't make a year either, so the current time is taken.
  for (const char* input : {"", "D:", "D:199", "yesterday"}) {
    SDF::Str string(input);
    Date date(&string);
    EXPECT_GE(date.m_year, 2024) << input;
    EXPECT_EQ(date.m_UT, 'Z') << input;
  }
}

TEST(Date, NeedsAStringToUpdate) {
  Date date(2024, 2, 29);
  date.Attach(nullptr);
  EXPECT_FALSE(date.Update());
  SDF::Str string("");
  EXPECT_TRUE(date.Update(&string));
  EXPECT_EQ(Text(string), "D:20240229000000Z");
}

TEST(DateHostile, WritesWhateverBytesGave) {
  SDF::Str string("D:9\xFF\xFF\xFF\x39\xFF\x39\xFF\xFF\xFF\xFF\xFF\xFF\xFF+\xFF\xFF'\xFF\xFF");
  Date date(&string);
  EXPECT_TRUE(date.Update());
  // Only the prefix is compared, as the input has no sensible date.
  EXPECT_EQ(Text(string).substr(0, 2), "D:");
}

}  // namespace
}  // namespace flx::PDF
