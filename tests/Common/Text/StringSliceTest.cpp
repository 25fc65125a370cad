/*
 * Checks searching, comparing, number parsing and splitting on string views. Tables of inputs
 * drive most of it, with the edge cases among the rows: empty text, views cut out of longer text,
 * embedded zeros and input that is too long.
 */
#include "Common/Text/StringSlice.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace flx {
namespace {

constexpr std::size_t s_nowhere = std::string_view::npos;

TEST(StringSlice, Finds) {
  // "aaaaab" fails at 0 only on the fifth letter and has to resume at 1. An empty needle is never
  // found, not even at 0.
  const struct {
    std::string_view text, needle;
    std::size_t position;
  } cases[] = {{"aaaaab", "aaaab", 1}, {"xabcd", "abcd", 1}, {"xabc", "abcd", s_nowhere}, {"abc", "c", 2},
               {"abc", "", s_nowhere}, {"", "a", s_nowhere}, {"ab", "abc", s_nowhere},    {"abc", "abc", 0}};
  for (const auto& c : cases) EXPECT_EQ(StringSlice::Find(c.text, c.needle), c.position) << c.needle;
  // Cut out of a longer text, what follows doesn't count.
  EXPECT_EQ(StringSlice::Find(std::string_view("abcd").substr(0, 3), "cd"), s_nowhere);
}

TEST(StringSlice, IgnoresTheCaseOfAsciiLetters) {
  EXPECT_TRUE(StringSlice::EqualsNoCase("Bold", "BOLD"));
  // These two differ by 0x20, just as upper and lower case letters do, but aren't letters. The
  // next pair is the same beyond ASCII.
  EXPECT_FALSE(StringSlice::EqualsNoCase("[", "{"));
  EXPECT_FALSE(StringSlice::EqualsNoCase("\xC0", "\xE0"));
  EXPECT_FALSE(StringSlice::EqualsNoCase("Bold", "Bol"));
}

TEST(StringSlice, ReadsNumbers) {
  // A prefix selects the base, values out of range clamp to the nearest limit, and empty text
  // counts as 0. 32 characters are accepted and 33 refused, whatever they contain.
  const struct {
    std::string text;
    bool is_number;
    std::int32_t value;
  } integers[] = {{"0x10", true, 16},
                  {"010", true, 8},
                  {"-7", true, -7},
                  {"4294967297", true, 2147483647},
                  {"-99999999999999999999", true, -2147483647 - 1},
                  {"", true, 0},
                  {"12a", false, 99},
                  {std::string("1\0", 2), false, 99},
                  {std::string(31, ' ') + "5", true, 5},
                  {std::string(32, ' ') + "5", false, 99}};
  for (const auto& c : integers) {
    // Starts at 99 to show that a refused text leaves the value alone.
    std::int32_t value = 99;
    EXPECT_EQ(StringSlice::ToInt(c.text, value), c.is_number) << c.text;
    EXPECT_EQ(value, c.value) << c.text;
  }
  double value = 99;
  EXPECT_TRUE(StringSlice::ToDouble("1e3", value));
  EXPECT_EQ(value, 1000);
  EXPECT_FALSE(StringSlice::ToDouble("1,5", value));
  EXPECT_FALSE(StringSlice::ToDouble(std::string(65, '1'), value));
  EXPECT_EQ(value, 1000);
}

TEST(StringSplitter, WalksTheWords) {
  // A leading separator gives an empty word, a trailing one doesn't. With an empty separator the
  // text is one word.
  const struct {
    std::string_view text, separator;
    std::vector<std::string_view> words;
  } cases[] = {{"a,,b", ",", {"a", "b"}},    {",a", ",", {"", "a"}}, {"a,", ",", {"a"}}, {"", ",", {}},
               {"a, b, ", ", ", {"a", "b"}}, {"a b", "", {"a b"}}};
  for (const auto& c : cases) {
    std::vector<std::string_view> words;
    // Next has to succeed before Word is read, for the first word too.
    for (StringSplitter splitter(c.text, c.separator); splitter.Next();) words.push_back(splitter.Word());
    EXPECT_EQ(words, c.words) << c.text;
  }
}

}  // namespace
}  // namespace flx
