/*
 * Pins down how numbers, lists, names and attribute texts pass between XPS markup and the types of
 * the library, in both directions. Most cases stand in tables that a loop runs through. The
 * writing functions need an output, so their cases go through Written, which hands back the bytes
 * as a string. The reading functions are tried on short and odd input too, because a value that is
 * missing has to end in a defined result.
 */
#include "XPS/Values.h"

#include <gtest/gtest.h>

#include <limits>

#include "Common/Geometry/Matrix2D.h"
#include "XPS/XPSTestTools.h"

namespace flx::xps {
namespace {

TEST(XPSValues, WritesNumbers) {
  const struct {
    double value;
    int decimals;
    const char* text;
  } cases[] = {
      {0.1234567, 5, "0.12346"},
      {2.0, 5, "2"},
      {1234567.891, 5, "1234567.9"},
      {-0.5, 5, "-0.5"},
      {0.05, 4, "0.05"},
      {-0.000001, 5, "0"},
      {0.00002, 5, "2e-05"},
      {816.3125, 5, "816.3125"},
      {120, 0, "120"},
      {1e20, 5, "1e+20"},
      {std::numeric_limits<double>::infinity(), 5, "0"},
      {std::numeric_limits<double>::quiet_NaN(), 5, "0"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Written([&](auto& output) { WriteNumber(output, c.value, c.decimals); }), c.text);
  }
}

TEST(XPSValues, ReadsListsWhateverSeparatesTheNumbers) {
  const struct {
    const char* text;
    Common::Matrix2D matrix;
  } cases[] = {
      {"2,0,0,2", {2, 0, 0, 2, 0, 0}},
      {" 1 2\t3\n4 , 5,6 ", {1, 2, 3, 4, 5, 6}},
      {"+1.5,-2,.5e1,4", {1.5, -2, 5, 4, 0, 0}},
      {"nan,inf,1e999,7", {0, 7, 0, 1, 0, 0}},  // words are passed over
      {"", {}},
  };
  for (const auto& c : cases) {
    // The nines would show any entry that ParseMatrix leaves unset. In "nan,inf,1e999,7" the two
    // words count for nothing, 1e999 overflows and gives 0, 7 comes second, and the missing
    // entries are 0, 1, 0, 0.
    Common::Matrix2D matrix(9, 9, 9, 9, 9, 9);
    ParseMatrix(matrix, c.text);
    EXPECT_EQ(matrix, c.matrix) << c.text;
  }

  // A missing width or height counts as 1, so "1,2" reaches from 1,2 to 2,3.
  PDF::Rect rect;
  ParseRect(rect, "1,2");
  EXPECT_TRUE(rect.IsEqual(PDF::Rect(1, 2, 2, 3)));
  // A point keeps the coordinate that the text lacks, here the 8.
  Point point{0, 8};
  ParsePoint(point, "3");
  EXPECT_EQ(point, (Point{3, 8}));
}

TEST(XPSValues, ReadsNamesAndReferences) {
  EXPECT_EQ(ParseLineCap("Triangle"), e_triangle_cap);
  EXPECT_EQ(ParseLineCap("round"), e_flat_cap);  // case counts
  EXPECT_EQ(ParseTileMode("FlipXY"), e_flip_xy);
  EXPECT_EQ(ParseSpreadMethod(nullptr), e_pad);

  EXPECT_EQ(GetStaticResourceKey("{StaticResource Brush1}"), "Brush1");
  // Blanks around the braces and the key fall away, but the one within the key stays.
  EXPECT_EQ(GetStaticResourceKey(" { StaticResource\t b 2 } "), "b 2");
  EXPECT_EQ(GetStaticResourceKey("#FF000000"), "");
  EXPECT_EQ(GetStaticResourceKey("{StaticResource}"), "");
}

TEST(XPSValues, WritesTextsThatAnyReaderTakes) {
  const auto attribute = [](std::string_view value) {
    return Written([&](auto& output) { WriteAttribute(output, "Name", value); });
  };
  EXPECT_EQ(attribute(""), "");
  EXPECT_EQ(attribute("a\"<b>&\r\n\tc"), " Name=\"a&quot;&lt;b&gt;&amp;&#xD;&#xA;&#x9;c\"");
  EXPECT_EQ(attribute("\xC3\xA9"), " Name=\"\xC3\xA9\"");
  // XML 1.0 has no way to write most control characters, not even as a reference, so a tab takes
  // their place.
  EXPECT_EQ(attribute("\x01"), " Name=\"&#x9;\"");
}

TEST(XPSValues, WritesRectsAsCornerAndSize) {
  EXPECT_EQ(Written([](auto& output) { WriteRect(output, PDF::Rect(10, 20, 5, 8)); }), "\"10,20,5,12\"");
}

}  // namespace
}  // namespace flx::xps
