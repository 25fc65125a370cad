/*
 * Checks which lines a box border draws, where they begin and end, and that the background goes to
 * a stream of its own. The borders are drawn onto PageRecorder pages, whose recorded lines are
 * compared with the expected points.
 */
#include "Layout/Style/SimpleBoxBorder.h"

#include <gtest/gtest.h>

#include "Layout/PageRecorder.h"

namespace flx::Layout {
namespace {

TEST(SimpleBoxBorder, DrawsWhatCanBeSeen) {
  constexpr ARGB red = 0xFFFF0000;
  const struct {
    const char* name;
    PerSide<std::int32_t> thicknesses;
    ARGB lower_color, background;
    // From the left end of the upper line to the lower end of the right one.
    std::size_t line_count;
    // The box reaches 10 to the left, 100 up, 200 to the right and 30 down, with y growing
    // downwards. Sides drawn one by one share the corners: at a thickness of 40 the upper line
    // starts at -10 - 20 = -30, and the right one ends at 30 - 20 = 10.
    Point from, to;
  } cases[] = {
      {"nothing", {}, s_black, 0, 0, {}, {}},
      {"a rectangle", {40, 40, 40, 40}, s_black, 0, 4, {-10, -100}, {200, 30}},
      {"sides of their own, with the corners", {41, 40, 41, 40}, s_black, 0, 4, {-31, -100}, {200, 10}},
      {"one colour differs", {40, 40, 40, 40}, red, 0, 4, {-30, -100}, {200, 10}},
      {"two sides", {0, 20, 20, 0}, s_black, 0, 2, {-10, -100}, {200, 30}},
  };
  for (const auto& c : cases) {
    SimpleBoxBorder borders;
    borders.SetColor(s_black);
    borders.SetColor(eDownDir, c.lower_color);
    borders.SetBackground(c.background);
    for (const Direction side : s_all_sides) borders.SetThickness(side, c.thicknesses[side]);

    // Which checks that the pen returns.
    PageRecorder recorder;
    recorder.BeginPage(1000, 1000);
    borders.Draw({10, 100, 200, 30}, recorder, recorder);
    recorder.EndPage();
    const auto& lines = recorder.pages[0].lines;
    ASSERT_EQ(lines.size(), c.line_count) << c.name;
    if (lines.empty()) continue;
    EXPECT_EQ(lines[0].from, c.from) << c.name;
    EXPECT_EQ(lines[1].to, c.to) << c.name;
  }
}

TEST(SimpleBoxBorder, BackgroundReachesToTheMiddleOfTheBorders) {
  SimpleBoxBorder borders;
  borders.SetOffset(5);
  borders.SetBackground(s_black);
  PageRecorder front, behind;
  for (PageRecorder* recorder : {&front, &behind}) recorder->BeginPage(1000, 1000);
  borders.Draw({0, 100, 200, 0}, front, behind);
  for (PageRecorder* recorder : {&front, &behind}) recorder->EndPage();
  EXPECT_TRUE(front.pages[0].lines.empty());
  ASSERT_EQ(behind.pages[0].lines.size(), 4u);
  // The offset of 5 widens the box on each side, so the left edge goes from 0 to -5 and the upper
  // one from -100 to -105.
  EXPECT_EQ(behind.pages[0].lines[0].from, (Point{-5, -105}));
  EXPECT_EQ(behind.pages[0].lines[1].to, (Point{205, 5}));
}

}  // namespace
}  // namespace flx::Layout
