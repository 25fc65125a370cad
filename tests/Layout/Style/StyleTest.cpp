/*
 * Checks what text and paragraph styles keep, compare and calculate, without laying out a page.
 * Each table of cases runs through one loop that compares a changed style or a returned value with
 * what is expected. Line heights are set in points and come out of GetLineHeight in units of a
 * fortieth of a point, so 10 points are 400. The last test covers the manager, which hands out
 * references to the styles it creates.
 */
#include <gtest/gtest.h>

#include "Layout/Base/LayoutException.h"
#include "Layout/Style/SimpleStyleManager.h"

namespace flx::Layout {
namespace {

TEST(TextStyle, KeepsItsFontWhenTheNameIsEmpty) {
  SimpleTextStyle style;
  EXPECT_EQ(style.GetFontFace(), "");
  EXPECT_TRUE(SimpleTextStyle(style).IsEqual(style));
  // An empty name is ignored, so a face once set can't be cleared this way. The check reads a
  // copy, which has to carry the name too.
  style.SetFontFace(std::string("Times New Roman")).SetFontFace("");
  EXPECT_EQ(SimpleTextStyle(style).GetFontFace(), "Times New Roman");
}

TEST(TextStyle, ComparesEachProperty) {
  const struct {
    const char* name;
    void (*change)(SimpleTextStyle&);
    bool is_equal = false;
  } cases[] = {
      {"nothing", [](SimpleTextStyle&) {}, true},
      {"same name", [](SimpleTextStyle& style) { style.SetFontFace("Courier").SetFontFace("Arial"); }, true},
      {"face", [](SimpleTextStyle& style) { style.SetFontFace("Courier"); }},
      {"size", [](SimpleTextStyle& style) { style.SetPointSize(12.5); }},
      {"flag", [](SimpleTextStyle& style) { style.SetContextualAlternates(true); }},
      {"border's offset", [](SimpleTextStyle& style) { style.MutableTextBorder().SetOffset(1); }},
      {"background", [](SimpleTextStyle& style) { style.SetTextBackgroundColor(1); }},
  };
  SimpleTextStyle original;
  original.SetFontFace("Arial");
  for (const auto& c : cases) {
    SimpleTextStyle style = original;
    c.change(style);
    EXPECT_EQ(style.IsEqual(original), c.is_equal) << c.name;
  }
}

// Fonts of 800 above and 200 below the baseline.
TEST(TextStyle, RaisesTheLine) {
  // In the first four numbers of a shape, the second is the room above the baseline and the fourth
  // the room below. The gap goes below, 200 + 50 = 250, and so does what a multiplier adds: 1.5 *
  // 1000 leaves 500 more, 200 + 500 = 700. An exact 10 points are 400, split like the font into
  // 320 and 80.
  const struct {
    const char* name;
    void (*change)(SimpleParagraphStyle&);
    LineMetrics metrics;
    Shape line, expected;
  } cases[] = {
      {"single", [](SimpleParagraphStyle&) {}, {800, 200, 50}, {}, {{0, 800, 0, 250}, {}}},
      {"one and a half",
       [](SimpleParagraphStyle& style) { style.SetLineHeightMultiplier(1.5); },
       {800, 200},
       {},
       {{0, 800, 0, 700}, {}}},
      {"at least, but less than the font",
       [](SimpleParagraphStyle& style) { style.SetLineHeightAtLeast(10); },
       {400, 80},
       {},
       {{0, 384, 0, 96}, {}}},
      {"exactly",
       [](SimpleParagraphStyle& style) { style.SetLineHeightExact(10); },
       {800, 200},
       {},
       {{0, 320, 0, 80}, {}}},
      {"something taller is there",
       [](SimpleParagraphStyle& style) { style.SetLineHeightExact(10); },
       {800, 200},
       {{0, 500, 0, 0}, {}},
       {{0, 500, 0, 80}, {}}},
      {"takes room from the margin",
       [](SimpleParagraphStyle&) {},
       {800, 200},
       {{0, 700, 0, 0}, {0, 300, 0, 0}},
       {{0, 800, 0, 200}, {0, 200, 0, 0}}},
      {"never without a height",
       [](SimpleParagraphStyle& style) { style.SetLineHeightExact(0); },
       {800, 200},
       {},
       {{0, 1, 0, 0}, {}}},
  };
  for (const auto& c : cases) {
    SimpleParagraphStyle paragraph;
    c.change(paragraph);
    // GetLineHeight changes the shape it gets, so it works on a copy. What is already taller
    // stays, and what is missing above comes out of the margin: 700 grows to 800 while the margin
    // falls from 300 to 200.
    Shape line = c.line;
    SimpleTextStyle::GetLineHeight(paragraph, c.metrics, eDownDir, line);
    EXPECT_EQ(line, c.expected) << c.name;
  }
  SimpleParagraphStyle paragraph;
  paragraph.SetLineHeightMode(static_cast<LineHeightMode>(4));
  Shape line;
  EXPECT_THROW(SimpleTextStyle::GetLineHeight(paragraph, {}, eDownDir, line), LayoutAssertException);
}

TEST(ParagraphStyle, SharesOneLineHeight) {
  SimpleParagraphStyle style;
  EXPECT_EQ(style.GetLineHeightMode(), eLineHeightMultiplier);
  style.SetLineHeightAtLeast(14);
  EXPECT_EQ(style.GetLineHeightMode(), eLineHeightAtLeast);
  // The minimum and the exact height are one number, and the mode tells how to read it.
  EXPECT_DOUBLE_EQ(style.GetLineHeightExact(), 14);
  style.SetLineHeightExact(15);
  EXPECT_EQ(style.GetLineHeightMode(), eLineHeightExact);
}

TEST(ParagraphStyle, FindsTheNextTabStop) {
  SimpleParagraphStyle style;
  const struct {
    // The next stop lies strictly behind the position. Regular stops are multiples of 1440, also
    // below zero. Stops that were set hide the regular ones before them, so -1500 leads to 720,
    // and behind the last one, 2160, the regular 2880 follows.
    std::int32_t position, regular, set;
  } cases[] = {{0, 1440, 720}, {720, 1440, 2160},   {1440, 2880, 2160}, {2160, 2880, 2880},
               {-100, 0, 720}, {-1500, -1440, 720}, {-1440, 0, 720}};
  for (const auto& c : cases) EXPECT_EQ(style.NextTabStop(c.position).position, c.regular) << c.position;

  style.AddTabStop({2160, eTabLeft, "."});
  style.AddTabStop({720, eTabRight, "-"});
  // A second stop at 2160 changes the alignment of the first but leaves its fill string.
  style.AddTabStop({2160, eTabCenter, "_"});
  for (const auto& c : cases) EXPECT_EQ(style.NextTabStop(c.position).position, c.set) << c.position;
  ASSERT_EQ(style.GetTabStops().size(), 2u);
  EXPECT_EQ(style.GetTabStops()[1].alignment, eTabCenter);
  EXPECT_EQ(style.GetTabStops()[1].fill_string, ".");

  // With no regular distance, nothing follows the last stop, and the position comes back
  // unchanged.
  style.SetDefaultTabStop(0);
  EXPECT_EQ(style.NextTabStop(3000).position, 3000);
}

TEST(StyleManager, CopiesBases) {
  SimpleStyleManager manager;
  EXPECT_EQ(manager.GetDefaultParagraphStyle().TextStyle().GetFontFace(), "Arial");
  EXPECT_DOUBLE_EQ(manager.GetDefaultParagraphStyle().TextStyle().GetPointSize(), 11);
  auto& first = manager.CreateParagraphStyle(manager.GetDefaultParagraphStyle()).SetStartIndent(5);
  auto& second = manager.CreateParagraphStyle(first);
  // Styles stay where they are.
  for (int i = 0; i < 1000; ++i) manager.CreateParagraphStyle();
  second.SetStartIndent(7);
  EXPECT_EQ(first.GetStartIndent(), 5);
  EXPECT_EQ(second.GetStartIndent(), 7);
  // Copies what first was based on, not first's own values, so neither 5 nor 7 is left.
  second.CopyBaseFrom(first);
  EXPECT_EQ(second.GetStartIndent(), 0);
  EXPECT_EQ(second.TextStyle().GetFontFace(), "Arial");
}

}  // namespace
}  // namespace flx::Layout
