#include "FontSupport/FontFamilies.h"

#include <gtest/gtest.h>

namespace flx::FontSupport {

TEST(FontFamilies, AreKnownByName) {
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

TEST(FontFamilies, HaveRoots) {
  EXPECT_EQ(FindRootFamily("calibri light"), "Calibri");
  EXPECT_EQ(FindRootFamily("Cambria Math"), "Cambria");
  EXPECT_EQ(FindRootFamily("Arial Black"), "Arial Black");
}

}  // namespace flx::FontSupport
