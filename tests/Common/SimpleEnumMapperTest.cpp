/*
 * Checks the translation between enum values and names through the tables that the EnumNames
 * specialisations supply. The specialisations stand in flx itself, since an unnamed namespace
 * doesn't enclose the template, and ahead of the tests that would instantiate them.
 */
#include "Common/SimpleEnumMapper.h"

#include <gtest/gtest.h>

#include <stdexcept>

namespace flx {
namespace {

enum class Icon { e_note, e_key, e_help, e_unknown };
enum class Gapped { e_zero, e_one, e_three = 3 };
enum class Nameless { e_one };

}  // namespace

template <>
std::span<const EnumName> EnumNames<Icon>() {
  // Unsorted, and with 1 listed twice: "Key" and "Lock" both read as 1, but 1 is written as "Key",
  // the earlier entry.
  static constexpr EnumName names[] = {{3, "Unknown"}, {0, "Note"}, {2, "Help"}, {1, "Key"}, {1, "Lock"}};
  return names;
}

template <>
std::span<const EnumName> EnumNames<Gapped>() {
  static constexpr EnumName names[] = {{0, "Zero"}, {1, "One"}, {3, "Three"}, {0, "One"}};
  return names;
}

template <>
std::span<const EnumName> EnumNames<Nameless>() {
  return {};
}

namespace {

TEST(SimpleEnumMapper, TranslatesBothWays) {
  using Icons = SimpleEnumMapper<Icon>;
  EXPECT_EQ(Icons::GetType("Help"), Icon::e_help);
  EXPECT_EQ(Icons::GetType("Lock"), Icon::e_key);
  EXPECT_EQ(Icons::GetType("Helper"), Icon::e_unknown);
  EXPECT_STREQ(Icons::GetName(Icon::e_key), "Key");
  EXPECT_STREQ(Icons::GetName(static_cast<Icon>(4)), "Unknown");
  EXPECT_STREQ(Icons::GetName(static_cast<Icon>(-1)), "Unknown");
}

TEST(SimpleEnumMapper, AllowsGaps) {
  using Numbers = SimpleEnumMapper<Gapped>;
  EXPECT_EQ(Numbers::GetType("One"), Gapped::e_one);
  // An unlisted name gives the highest value of the table, here 3.
  EXPECT_EQ(Numbers::GetType("Two"), Gapped::e_three);
  EXPECT_STREQ(Numbers::GetName(Gapped::e_three), "Three");
  // The table has no "Unknown", so the mapper supplies this name itself.
  EXPECT_STREQ(Numbers::GetName(static_cast<Gapped>(2)), "Unknown");
}

TEST(SimpleEnumMapper, RefusesAnEmptyTable) {
  EXPECT_THROW(SimpleEnumMapper<Nameless>::GetType("One"), std::logic_error);
  const SimpleEnumMapperImpl mapper;
  EXPECT_THROW(mapper.GetType("One"), std::logic_error);
  EXPECT_THROW(mapper.GetName(0), std::logic_error);
}

}  // namespace
}  // namespace flx
