/*
 * Pins how a cache key becomes a file name and how folder and name join.
 */
#include "BitmapCache/CacheEntryNames.h"

#include <gtest/gtest.h>

namespace flx::Common {
namespace {

TEST(CacheEntryNames, AreSafeAndShort) {
  const struct {
    std::u16string key, name;
  } cases[] = {
      {u"C:\\docs\\a.pdf", u"C_docs_a_pdf"},
      {u"../a_ ?ä", u"_a__\u00C3\u00A4"},
      {u"a\r\nb\x7F", u"a_b_"},
      {std::u16string(u"a\0b", 3), u"a"},
      {std::u16string(100, 'a'), std::u16string(100, 'a')},
      {std::u16string(101, 'a'), u"727EBAA4880F555C"},
  };
  // A run of refused characters gives one underscore, and ä becomes its two UTF-8 bytes as
  // separate characters.
  for (const auto& c : cases) EXPECT_EQ(GetEntryFileName(UString(c.key)), UString(c.name));
  EXPECT_EQ(GetEntryPath(UString(u"/cache"), UString(u"abc")), UString(u"/cache/abc.png"));
}

}  // namespace
}  // namespace flx::Common
