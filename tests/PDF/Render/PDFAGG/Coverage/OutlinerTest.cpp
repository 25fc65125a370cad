/*
 * Fills and strokes paths in a window of 100 by 100 pixels and compares the covered area, or
 * single pixels, with values worked out by geometry. Fill and Stroke send a path through a fresh
 * Outliner into a fresh Rasterizer and read that into a CoverMap, so the cases share no state. The
 * later tests use endless dashes, huge sizes and numbers that are not finite, where the point is
 * that drawing ends and stays plausible.
 */
#include "PDF/Render/PDFAGG/Coverage/Outliner.h"

#include <numbers>

#include "PDF/Render/PDFAGG/Coverage/CoverMap.h"
#include "PDF/Render/PDFAGG/Coverage/Rasterizer.h"

namespace flx::PDF {
namespace {
using std::numbers::pi;

CoverMap Fill(const TestPath& path) {
  Rasterizer rasterizer;
  rasterizer.Reset({0, 0, 100, 100});
  Outliner().AddFill(path, {}, rasterizer);
  return {100, 100, rasterizer};
}

CoverMap Stroke(const TestPath& path, const StrokeStyle& style, const Common::Matrix2D& matrix = {}) {
  Rasterizer rasterizer;
  rasterizer.Reset({0, 0, 100, 100});
  Outliner().AddStroke(path, matrix, style, rasterizer);
  return {100, 100, rasterizer};
}

TEST(Outliner, Fills) {
  // The parabola rises to 30, half the height of its control point, and fills two thirds of its 60
  // by 30 box. After the closed rectangle of 100, the lines start again at its corner 50 50 and
  // add a triangle of 200. A curve with too few numbers is dropped, and what came before it stays.
  const struct {
    const char* name;
    TestPath path;
    double area;
  } cases[] = {
      {"circle", Circle(50, 50, 20), pi * 400},
      {"parabola", {{e_moveto, e_conicto}, {10, 10, 40, 70, 70, 10}}, 2.0 / 3 * 60 * 30},
      {"goes on from the start after a close",
       {{e_rect, e_lineto, e_lineto}, {50, 50, 10, 10, 30, 50, 50, 30}},
       300},
      {"no move", {{e_lineto, e_lineto, e_lineto}, {10, 10, 30, 10, 30, 30}}, 200},
      {"too few numbers", {{e_rect, e_cubicto}, {0, 0, 10, 10, 5}}, 100},
  };
  for (const auto& c : cases) EXPECT_NEAR(Fill(c.path).Area(), c.area, c.area / 200) << c.name;
}

TEST(Outliner, Strokes) {
  const TestPath line = Polyline({20, 50, 60, 50}), corner = Polyline({20, 20, 60, 20, 60, 60});
  const TestPath dot = Polyline({50, 50, 50, 50});
  // The two arms of the corner cover 400 each and share 25, which makes 775. A miter adds the
  // missing square of 25, a bevel half of it and a round join a quarter of a circle. A right angle
  // needs a miter limit of about 1.414, so 1.4 falls back to the bevel.
  const struct {
    const char* name;
    TestPath path;
    Pen pen;
    double area;
  } cases[] = {
      {"butt", line, {.width = 10}, 400},
      {"square", line, {.width = 10, .cap = LineCap::e_square}, 500},
      {"round", line, {.width = 10, .cap = LineCap::e_round}, 400 + 25 * pi},
      {"miter", corner, {.width = 10}, 800},
      {"miter over its limit", corner, {.width = 10, .miter_limit = 1.4}, 787.5},
      {"bevel", corner, {.width = 10, .join = LineJoin::e_bevel}, 787.5},
      {"round join", corner, {.width = 10, .join = LineJoin::e_round}, 775 + 25 * pi / 4},
      {"frame", {{e_rect}, {20, 20, 40, 40}}, {.width = 10}, 2500 - 900},
      {"frame without a hole", {{e_rect}, {40, 40, 6, 6}}, {.width = 10}, 256},
      {"ring", Circle(50, 50, 5), {.width = 2}, 20 * pi},
      {"dot", dot, {.width = 10, .cap = LineCap::e_round}, 25 * pi},
      {"dot by a close",
       {{e_moveto, e_closepath}, {50, 50}},
       {.width = 10, .cap = LineCap::e_round},
       25 * pi},
      {"no dot with other caps", dot, {.width = 10, .cap = LineCap::e_square}, 0},
      {"no dot by a move", Polyline({50, 50}), {.width = 10, .cap = LineCap::e_round}, 0},
  };
  for (const auto& c : cases) EXPECT_NEAR(Stroke(c.path, {.pen = c.pen}).Area(), c.area, 1.5) << c.name;
  const TestPath turning_back = Polyline({20, 50, 60, 50, 30, 50});
  // The line ends at 60, so only the round join, of radius 5, reaches pixel 63.
  EXPECT_EQ(Stroke(turning_back, {.pen = {.width = 10, .join = LineJoin::e_round}}).At(63, 50), 255);
  // A pen wider than the circle must not leave a hole in the middle.
  EXPECT_EQ(Stroke(Circle(50, 50, 3), {.pen = {.width = 30}}).At(50, 50), 255);
}

TEST(Outliner, StretchesOnlyAPenOfThePathsSpace) {
  const TestPath line = Polyline({5, 0, 5, 100});
  // The matrix stretches x by 10, so the pen becomes 20 wide over 100 rows. A device width stays
  // 2.
  EXPECT_EQ(Stroke(line, {.pen = {.width = 2}}, {10, 0, 0, 1, 0, 0}).Area(), 2000);
  EXPECT_EQ(Stroke(line, {.pen = {.width = 2, .is_device_width = true}}, {10, 0, 0, 1, 0, 0}).Area(), 200);
}

TEST(Outliner, Dashes) {
  std::vector<double> many(40, 0);
  many[38] = many[39] = 3;
  // An odd count of dashes runs through twice, so 1 2 3 gives 1 on, 2 off, 3 on, 1 off, 2 on, 3
  // off. A start at -6000001 is a million periods of 6 and one unit before pixel 0, which
  // therefore lies one unit into a dash. A negative length gives a solid line.
  const struct {
    std::vector<double> dashes;
    double phase, start;
    std::string pixels;
  } cases[] = {
      {{3}, 0, 0, "###...###..."},       {{2, 1}, 1, 0, "#.##.##.##.#"},     {{2, 1}, -1, 0, ".##.##.##.##"},
      {{1, 2, 3}, 0, 0, "#..###.##..."}, {{3}, 0, -6000001, "##...###...#"}, {{2}, 0x1p60, 0, "##..##..##.."},
      {many, 0, 0, "###...###..."},      {{0}, 0, 0, "............"},        {{2, 0}, 0, 0, "############"},
      {{-1, 2}, 0, 0, "############"},
  };
  for (const auto& c : cases) {
    // The extra point at 5 shows that the pattern runs on across a corner of the path.
    CoverMap map =
        Stroke(Polyline({c.start, 0.5, 5, 0.5, 1e9, 0.5}), {.dashes = c.dashes, .dash_phase = c.phase});
    std::string pixels;
    for (int x = 0; x < 12; ++x) pixels += map.At(x, 0) == 255 ? '#' : map.At(x, 0) == 0 ? '.' : '?';
    EXPECT_EQ(pixels, c.pixels);
  }
  const double dots[] = {0, 10};
  const Pen round{.width = 6, .cap = LineCap::e_round};
  // Dashes of length 0 become dots at 0, 10, 20, 30 and 40 along the 45 units, each a circle of
  // radius 3.
  EXPECT_NEAR(Stroke(Polyline({10, 50, 55, 50}), {.pen = round, .dashes = dots}).Area(), 5 * 9 * pi, 3);
}

TEST(OutlinerHostile, EndlessDashesBecomeALighterLine) {
  const double dashes[] = {1e-7, 3e-7};
  // One part in four is drawn, and a quarter of 255 is 64.
  EXPECT_EQ(Stroke(Polyline({0, 0.5, 100, 0.5}), {.dashes = dashes}).At(50, 0), 64);
  const double fine[] = {0.1};
  EXPECT_EQ(Stroke(Polyline({-1e17, 50, 1e17, 50}), {.pen = {.width = 1e18}, .dashes = fine}).At(50, 0), 128);
}

TEST(OutlinerHostile, HugeNumbersEndSoon) {
  // Near its top, the circle is a level line.
  EXPECT_NEAR(Fill(Circle(50, 1e9 + 40, 1e9)).Area(), 6000, 10);
  const double dashes[] = {1};
  for (const double size : {1e9, 1e18, 1e300, HUGE_VAL}) {
    const TestPath loop{{e_moveto, e_cubicto, e_lineto}, {10, 10, size, size, -size, size, 90, 10, 50, 0}};
    // No result is compared here; the calls have to return, and CoverMap checks the spans it
    // reads.
    Fill(loop);
    for (const double width : {1.0, size}) {
      const Pen pen{.width = width, .cap = LineCap::e_round, .join = LineJoin::e_round};
      Stroke(loop, {.pen = pen});
      Stroke(loop, {.pen = pen, .dashes = dashes});
    }
  }
  EXPECT_EQ(Stroke(Polyline({50, 50, 51, 50}), {.pen = {.width = 1e12, .cap = LineCap::e_round}}).Area(),
            10000);
  // One coordinate that is not a number drops the whole polygon, not just its point.
  EXPECT_EQ(Fill(Polyline({0, 0, 50, 0, 50, NAN, 0, 50})).Area(), 0);
}

}  // namespace
}  // namespace flx::PDF
