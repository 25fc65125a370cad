/*
 * Checks how Color reads the colour notations of XPS, writes them back and converts them to sRGB.
 * Parts flattens a colour to alpha and components, so one comparison covers both. The conversion
 * test puts ICC profiles into a package as parts, because a ContextColor names its profile by a
 * path that is looked up there.
 */
#include "XPS/Elements/Color.h"

#include <gtest/gtest.h>

#include "CMS/BuiltInProfiles.h"
#include "XPS/PackageWriterContext.h"
#include "XPS/XPSTestTools.h"

namespace flx::xps {
namespace {

// Alpha and components, as the alpha and three numbers of a colour.
std::vector<double> Parts(const Color& color) {
  std::vector<double> parts = {color.m_alpha};
  parts.insert(parts.end(), color.m_components.Data(), color.m_components.Data() + color.m_component_count);
  return parts;
}

TEST(XPSColor, ReadsAndWrites) {
  // Text in no known notation gives opaque white, and sc# numbers are held within 0 to 1, so
  // 2,-1,0.5 becomes 1,0,0.5. Three sc# numbers leave alpha at 1; of four, the first is alpha. A
  // profile path is resolved against the page: ../p.icc seen from /Pages/1.fpage is /p.icc.
  const struct {
    const char* text;
    std::vector<double> parts;
    const char* written;
  } cases[] = {
      {"#FF0000", {1, 1, 0, 0}, "\"#FF0000\""},
      {"#33ff0000", {0.2, 1, 0, 0}, "\"#33FF0000\""},
      {"#F00", {1, 1, 1, 1}, "\"#FFFFFF\""},
      {"#GG0000", {1, 1, 1, 1}, "\"#FFFFFF\""},
      {"red", {1, 1, 1, 1}, "\"#FFFFFF\""},
      {"sc#0.5,0.25,1", {1, 0.5, 0.25, 1}, "\"sc#0.5,0.25,1\""},
      {"sc#0.5, 1, 0, 0", {0.5, 1, 0, 0}, "\"sc#0.5,1,0,0\""},
      {"sc#2,-1,0.5", {1, 1, 0, 0.5}, "\"sc#1,0,0.5\""},
      {"ContextColor ../p.icc 0.5, 0.2,0.3,0.4,0.6",
       {0.5, 0.2, 0.3, 0.4, 0.6},
       "\"ContextColor /p.icc 0.5,0.2,0.3,0.4,0.6\""},
      {"ContextColor /p.icc", {1}, "\"\""},
  };
  PackageWriterContext context;
  for (const auto& c : cases) {
    const Color color(c.text, "/Pages/1.fpage");
    EXPECT_EQ(Parts(color), c.parts) << c.text;
    EXPECT_EQ(Written([&](auto& output) { color.WriteColor(context, output); }), c.written);
  }
  EXPECT_EQ(FailureOf([] { Color("sc#1,2,3,4,5", "/"); }), "Color string: wrong pattern");
  // The opacity is multiplied into alpha: 0.5 * 255 = 127.5, written as 7F, which is 127.
  EXPECT_EQ(Written([&](auto& output) { Color("#FF0000", "/").WriteColor(context, output, 0.5); }),
            "\"#7FFF0000\"");
}

TEST(XPSColor, ConvertsToSRGB) {
  const auto cmyk = CMS::GetBuiltInCMYKProfile();
  const auto srgb = CMS::GetBuiltInSRGBProfile();
  TestPackage package({{"cmyk.icc", {cmyk.begin(), cmyk.end()}},
                       {"srgb.icc", {srgb.begin(), srgb.end()}},
                       {"bad.icc", "bad"}});
  // Expected values are on a scale of 0 to 255. 0.0021 lies on the straight part of the sRGB
  // curve: 0.0021 * 12.92 * 255 is about 6.9, hence 7.
  const struct {
    const char* text;
    int red, green, blue, tolerance;
  } cases[] = {
      {"#102030", 16, 32, 48, 0},
      {"sc#1,0.015,0", 255, 33, 0, 0},  // by the standard's curve
      {"sc#0.2140411,0.0021,0", 127, 7, 0, 1},
      {"ContextColor /srgb.icc 1,0.2,0.4,0.6", 51, 102, 153, 2},
      {"ContextColor /cmyk.icc 1,0,0,0,0", 255, 255, 255, 3},
      {"ContextColor /cmyk.icc 1", 255, 255, 255, 3},  // what is missing is 0
  };
  for (const auto& c : cases) {
    const Color color = Color(c.text, "/").ConvertToRGB(&*package);
    EXPECT_EQ(color.m_kind, Color::e_srgb);
    // The extra 0.5 allows for the expected values being whole numbers.
    EXPECT_NEAR(color.m_components[0] * 255, c.red, c.tolerance + 0.5) << c.text;
    EXPECT_NEAR(color.m_components[1] * 255, c.green, c.tolerance + 0.5) << c.text;
    EXPECT_NEAR(color.m_components[2] * 255, c.blue, c.tolerance + 0.5) << c.text;
  }
  const auto convert = [&](const char* text) {
    return FailureOf([&] { Color(text, "/").ConvertToRGB(&*package); });
  };
  EXPECT_EQ(convert("ContextColor /no.icc 1,1"), "ICC profile: /no.icc was not found.");
  EXPECT_EQ(convert("ContextColor /bad.icc 1,1"), "Failed to open input icc profile");
}

}  // namespace
}  // namespace flx::xps
