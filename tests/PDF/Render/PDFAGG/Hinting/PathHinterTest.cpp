/*
 * Checks how paths are moved to whole pixels before they are drawn. A PathHinter takes a fill,
 * clip or stroke, says whether it could hint it, and then holds the result. It remembers where
 * edges were snapped to, so the order of calls matters and later paths follow earlier ones; the
 * tests use a fresh hinter or Reset where that must not happen.
 */
#include "PDF/Render/PDFAGG/Hinting/PathHinter.h"

#include "PDF/Render/PDFAGG/Coverage/CoverMap.h"
#include "PDF/Render/PDFAGG/Coverage/Rasterizer.h"

namespace flx::PDF {
namespace {
using Numbers = std::vector<double>;
constexpr FillRule s_non_zero = FillRule::e_non_zero;

// Takes two corners and stores a corner with width and height, so corners in reverse order give
// negative sizes.
TestPath Box(const Numbers& c) { return {{e_rect}, {c[0], c[1], c[2] - c[0], c[3] - c[1]}}; }

Numbers Output(const PathHinter& hinter) {
  return {hinter.GetOutput().points.begin(), hinter.GetOutput().points.end()};
}

// Expects the result to be a rectangle still; value() throws if it is not.
Numbers Hint(PathHinter& hinter, const Numbers& corners, bool clips = false) {
  EXPECT_TRUE(clips ? hinter.HintClip(Box(corners), {}, s_non_zero)
                    : hinter.HintFill(Box(corners), {}, s_non_zero));
  const Rect r = hinter.GetRectangle().value();
  return {r.x1, r.y1, r.x2, r.y2};
}

TEST(PathHinter, SnapsRectangles) {
  // Sides go to the nearest whole pixel, but a size of 1.25 becomes 1 while 1.26 becomes 2, and
  // nothing shrinks to zero. The small fill keeps its place, whereas a clip of the same size is
  // snapped.
  const struct {
    const char* name;
    Numbers input;
    bool clips;
    Numbers output;
  } cases[] = {
      {"rule", {10.3, 20.2, 50.6, 20.9}, false, {10, 20, 51, 21}},
      {"backwards", {50.6, 20.2, 10.3, 20.9}, false, {10, 20, 51, 21}},
      {"small fill", {1.25, 1.25, 3.25, 3.25}, false, {1.25, 1.25, 3.25, 3.25}},
      {"small clip", {1.25, 1.25, 3.25, 3.25}, true, {1, 1, 3, 3}},
      {"side grows", {0, 10, 20, 11.26}, false, {0, 10, 20, 12}},
      {"side shrinks", {0, 10, 20, 11.25}, false, {0, 10, 20, 11}},
      {"no height", {10, 100.3, 110, 100.3}, false, {10, 100, 110, 101}},
  };
  for (const auto& c : cases) {
    PathHinter hinter;
    EXPECT_EQ(Hint(hinter, c.input, c.clips), c.output) << c.name;
  }
}

TEST(PathHinter, EdgesStayWhereTheyWereSnappedTo) {
  PathHinter hinter;
  EXPECT_EQ(Hint(hinter, {80.6, 0, 100.25, 20})[2], 100);
  // The triangle is not snapped by itself, but its upright side lies at 100.25, which the box has
  // moved to 100. Its tip stays.
  ASSERT_TRUE(hinter.HintFill(Polyline({100.25, 30, 110, 35, 100.25, 40}), {}, s_non_zero));
  EXPECT_EQ(Output(hinter), (Numbers{100, 30, 110, 35, 100, 40}));
  hinter.PushOffset(60, 0);
  // The offset turns 40.25 into 100.25, so the remembered edge is found again. The box is too
  // small to be snapped without it.
  EXPECT_EQ(Hint(hinter, {40.25, 50, 42, 52})[0], 40);
  hinter.Reset();
  EXPECT_EQ(Hint(hinter, {100.25, 50, 102, 52})[0], 100.25);
}

TEST(PathHinter, ThinLinesKeepTheirWidthBesideSnappedEdges) {
  const struct {
    const char* name;
    TestPath path;
    // Each rectangle comes out as four points, eight numbers, so 8 is the left side of the second
    // one, the inner edge of the frame.
    std::size_t right_side;  // among the output's numbers
  } cases[] = {
      {"a line", Box({9.75, 30, 10.5, 40}), 2},
      {"lines in one path", {{e_rect, e_rect}, {9.75, 30, 0.75, 10, 60, 30, 0.75, 10}}, 2},
      {"a frame", {{e_rect, e_rect}, {9.75, 30, 30, 12, 10.5, 30.75, 28.5, 10.5}}, 8},
  };
  for (const auto& c : cases) {
    PathHinter hinter;
    // Snaps the edge at 10.5 to 10. A line from 9.75 to 10.5 whose right side simply followed
    // would be left with a width of 0.25; it has to move as a whole, to 10 and 10.75.
    EXPECT_EQ(Hint(hinter, {10.5, 0, 40, 20})[0], 10);
    ASSERT_TRUE(hinter.HintFill(c.path, {}, FillRule::e_even_odd)) << c.name;
    EXPECT_EQ(Output(hinter)[0], 10) << c.name;
    EXPECT_EQ(Output(hinter)[c.right_side], 10.75) << c.name;
  }
}

// Neighbours overlap by just 0.05, so rounding each strip by itself could open a gap between them.
TEST(PathHinter, OverlappingStripsLeaveNoGap) {
  PathHinter hinter;
  double end = 0;
  for (int i = 0; i < 5000; ++i) {
    const Numbers strip = Hint(hinter, {i * 1.2, 0, i * 1.2 + 1.25, 50});
    ASSERT_LE(strip[0], end) << i;
    end = strip[2];
  }
}

// The inner clip ends at 99 and the outer one at 100, so it is extended. Once the outer clip is
// gone, 99 stays; the second PopClip has no PushClip to match.
TEST(PathHinter, AClipOnePixelShortOfTheOuterOneReachesIt) {
  PathHinter hinter;
  hinter.PushClip();
  Hint(hinter, {0, 0, 100, 100}, true);
  EXPECT_EQ(Hint(hinter, {10, 10, 99, 50}, true)[2], 100);
  hinter.PopClip();
  hinter.PopClip();
  EXPECT_EQ(Hint(hinter, {10, 10, 99, 50}, true)[2], 99);
}

TEST(PathHinter, LeavesFramesAndIntricatePathsAlone) {
  PathHinter hinter;
  // The sides of the frame are 0.25 thick and would vanish if the inner edge were snapped to the
  // outer one. The hole comes from the reversed direction here and from the even-odd rule below.
  ASSERT_TRUE(hinter.HintFill(TestPath{{e_rect, e_rect}, {10, 10, 100, 50, 10.25, 59.75, 99.5, -49.5}}, {},
                              s_non_zero));
  EXPECT_EQ(Output(hinter)[8], 10.25);
  ASSERT_TRUE(hinter.HintFill(TestPath{{e_rect, e_rect}, {10, 10, 100, 50, 10.25, 10.25, 99.5, 49.5}}, {},
                              FillRule::e_even_odd));
  EXPECT_EQ(Output(hinter)[8], 10.25);

  TestPath letters;
  for (int i = 0; i < 8; ++i) {
    const TestPath letter = Circle(5 * i, 5, 2);
    letters.types.insert(letters.types.end(), letter.types.begin(), letter.types.end());
    letters.points.insert(letters.points.end(), letter.points.begin(), letter.points.end());
  }
  // Many small curves, a huge size, a NaN and an empty path are all refused, and none may be
  // hinted halfway.
  for (const TestPath& path : {letters, Box({0, 0, 3e6, 10}), Box({0, 0, NAN, 10}), TestPath{}}) {
    EXPECT_FALSE(hinter.HintFill(path, {}, s_non_zero));
  }
}

// The lower side is level and goes to 0, the right side is upright and goes to 31. The coordinates
// that belong to slanted sides stay.
TEST(PathHinter, SnapsTheLevelAndUprightSidesOfAClip) {
  std::array<Common::Point, 4> quad{{{0.25, 0.25}, {30.75, 0.25}, {30.75, 20.25}, {10.25, 30.25}}};
  PathHinter().HintRect(quad);
  EXPECT_EQ((Numbers{quad[0].x, quad[0].y, quad[2].x, quad[2].y}), (Numbers{0.25, 0, 31, 20.25}));
}

TEST(PathHinter, SnapsStrokes) {
  // An odd width is centred on half a pixel and an even one on a whole pixel, so that both edges
  // fall on pixel borders. The new width is written back to the argument: 0.2 becomes 1 and 2.3
  // becomes 3. The slight slope from 10.2 to 10.4 is levelled.
  const struct {
    double width, hinted_width, y;
  } cases[] = {{1, 1, 10.5}, {2, 2, 10}, {0.2, 1, 10.5}, {2.3, 3, 10.5}};
  PathHinter hinter;
  for (const auto& c : cases) {
    double width = c.width;
    ASSERT_TRUE(hinter.HintStroke(Polyline({0, 10.2, 50, 10.4}), {}, width));
    EXPECT_EQ(width, c.hinted_width);
    EXPECT_EQ(Output(hinter), (Numbers{0, c.y, 50, c.y}));
  }
  // A clearly slanted line is refused, and so is a path that does not begin with a move.
  double width = 1;
  EXPECT_FALSE(hinter.HintStroke(Polyline({0, 0, 50, 10}), {}, width));
  EXPECT_FALSE(hinter.HintStroke(TestPath{{e_lineto, e_lineto}, {0, 0, 50, 0}}, {}, width));
}

}  // namespace
}  // namespace flx::PDF
