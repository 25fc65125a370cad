/*
 * Checks the lookups that go from a family name to a free substitute, to a kind of letter and to a
 * root family. They are plain functions of the name and share no state, so the cases can stand in
 * any order.
 */
#include "FontSupport/FontFamilies.h"

#include <gtest/gtest.h>

namespace flx::FontSupport {

TEST(FontFamilies, AreKnownByName) {
  // Whole names count, in upper or lower case: CAMBRIA is found, but neither "Aria" nor "Calibri
  // Light" gets a substitute. An empty kind means that all three questions are answered with no.
  const struct {
    const char* family;
    const char* free_family;
    // s for serif, n for sans, f for fixed width.
    std::string kind;
  } cases[] = {
      {"Arial Narrow", "Liberation Sans", "n"},
      {"Calibri", "Open Sans", "n"},
      {"Calibri Light", "", ""},
      {"CAMBRIA", "Caladea", "s"},
      {"Georgia", "TeXGyreTermes", "s"},
      {"Comic Sans MS", "Comic Neue", ""},
      {"Wingdings", "OpenSymbol", ""},
      {"Aria", "", ""},
      {"MS Sans Serif", "", "n"},
      {"Liberation Sans", "", "n"},
      {"DejaVu Serif", "", "s"},
      {"Courier New", "", "f"},
      {"", "", ""},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(FindFreeFamily(c.family), c.free_family) << c.family;
    EXPECT_EQ(IsSerifFamily(c.family), c.kind == "s") << c.family;
    EXPECT_EQ(IsSansFamily(c.family), c.kind == "n") << c.family;
    EXPECT_EQ(IsFixedWidthFamily(c.family), c.kind == "f") << c.family;
  }
}

TEST(FontFamilies, TellWhetherChineseTextHasSerifs) {
  for (const char* const family :
       {"宋体", "@SimSun", "仿宋_GB2312", "楷体", "ＭＳ 明朝", "新細明體", "標楷體", "바탕", "궁서체",
        "Yu Mincho", "Times New Roman", "Noto Serif CJK SC"})
    EXPECT_TRUE(HasEastAsianSerifs(family)) << family;
  // An empty name counts as having no serifs.
  for (const char* const family : {"黑体", "微软雅黑", "ＭＳ ゴシック", "微軟正黑體", "굴림", "돋움",
                                   "맑은 고딕", "SimHei", "Noto Sans CJK SC", "Arial", ""})
    EXPECT_FALSE(HasEastAsianSerifs(family)) << family;
}

TEST(FontFamilies, HaveRoots) {
  // The root comes back in its usual spelling, whatever the case of the request. A family without
  // a known root is its own root.
  EXPECT_EQ(FindRootFamily("calibri light"), "Calibri");
  EXPECT_EQ(FindRootFamily("Cambria Math"), "Cambria");
  EXPECT_EQ(FindRootFamily("Arial Black"), "Arial Black");
}

}  // namespace flx::FontSupport
