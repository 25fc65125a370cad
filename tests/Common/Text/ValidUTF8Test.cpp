#include "Common/Text/ValidUTF8.h"

#include <gtest/gtest.h>

namespace flx {
namespace {

TEST(ValidUTF8, ReplacesWhatIsNoCharacter) {
  const struct {
    const char* name;
    std::string input, output;
  } cases[] = {
      {"empty", "", ""},
      {"one to four bytes", "a\xC3\xA4\xE2\x82\xAC\xF0\x9F\x98\x80", "a\xC3\xA4\xE2\x82\xAC\xF0\x9F\x98\x80"},
      {"first and last of each length",
       "\x7F\xC2\x80\xDF\xBF\xE0\xA0\x80\xEF\xBF\xBF\xF0\x90\x80\x80\xF4\x8F\xBF\xBF",
       "\x7F\xC2\x80\xDF\xBF\xE0\xA0\x80\xEF\xBF\xBF\xF0\x90\x80\x80\xF4\x8F\xBF\xBF"},
      {"Latin 1", "a\xE4z", "a\xEF\xBF\xBDz"},
      {"cut short", "a\xE2\x82", "a\xEF\xBF\xBD\xEF\xBF\xBD"},
      {"overlong", "\xC0\xAF", "\xEF\xBF\xBD\xEF\xBF\xBD"},
      {"surrogate", "\xED\xA0\x80z", "\xEF\xBF\xBD\xEF\xBF\xBD\xEF\xBF\xBDz"},
      {"beyond Unicode", "\xF4\x90\x80\x80", "\xEF\xBF\xBD\xEF\xBF\xBD\xEF\xBF\xBD\xEF\xBF\xBD"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(ToValidUTF8(c.input), c.output) << c.name;
    EXPECT_EQ(IsValidUTF8(c.input), c.input == c.output) << c.name;
  }
}

}  // namespace
}  // namespace flx
