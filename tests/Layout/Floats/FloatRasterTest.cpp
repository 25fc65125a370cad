/*
 * Checks how drawn floats take space away from lines of text. One test asks AreaQuadtree alone
 * which rectangles overlap its areas. The others record a drawing in a ContentBufferSink, let
 * BoundingPolyFinder put the outline into the fixture's raster, and read back the free runs of a
 * line. Expectations are mostly in points, at 40 layout units to the point.
 */
#include "Layout/Floats/FloatRaster.h"

#include <gmock/gmock.h>

#include "Layout/Floats/AreaQuadtree.h"
#include "Layout/Floats/BoundingPolyFinder.h"
#include "Layout/Stream/ContentBufferSink.h"

namespace flx::Layout {
namespace {

using testing::ElementsAre;
using Stretch = FloatRaster::Run;

TEST(AreaQuadtree, KnowsWhatMeetsItsAreas) {
  AreaQuadtree areas;
  areas.Reset({1000, 600});
  EXPECT_FALSE(areas.Intersects({0, 0, 1000, 600}));
  areas.Insert({100, 100, 50, 50});
  // Reaches to 1400 and 1000, past the extent of 1000 by 600, so just its first 100 by 100 units
  // can be hit.
  areas.Insert({900, 500, 500, 500});
  // Begins exactly on the right edge, so nothing of it lies inside.
  areas.Insert({1000, 0, 10, 10});
  const struct {
    const char* name;
    Rect rect;
    bool is_hit;
  } cases[] = {
      {"inside", {110, 110, 1, 1}, true},
      {"around", {0, 0, 1000, 600}, true},
      {"touches on the right", {150, 100, 50, 50}, false},
      {"touches above", {100, 50, 50, 50}, false},
      {"the part that was cut off", {1000, 500, 50, 50}, false},
      {"without height", {100, 110, 50, 0}, false},
  };
  for (const auto& c : cases) EXPECT_EQ(areas.Intersects(c.rect), c.is_hit) << c.name;
  // With an extent of nothing, even an area that is inserted afterwards can't be hit.
  areas.Reset({0, 0});
  areas.Insert({0, 0, 10, 10});
  EXPECT_FALSE(areas.Intersects({0, 0, 10, 10}));
}

class FloatRasterTest : public testing::Test {
protected:
  FloatRasterTest() { m_raster.Reset({100 * 40, 100 * 40}); }

  // The position is in points and gets scaled here, but the distances are passed on as they are,
  // in layout units. Returns the area taken, distances included.
  template <class Draw>
  Rect Add(Point position, const PerSide<std::int32_t>& distances, const Draw& draw) {
    ContentBufferSink drawing;
    draw(drawing);
    return BoundingPolyFinder(drawing.GetStream()).DrawPoly(position * 40, distances, m_raster);
  }
  // Of a line of 1 point in height, all in points.
  std::vector<Stretch> GetFreeRuns(std::int32_t y) const {
    std::vector<Stretch> runs = m_raster.GetFreeRuns({0, y * 40, 100 * 40, 40});
    // Whole division drops parts of a point, so checks to the unit ask m_raster directly.
    for (Stretch& run : runs) run = {run.start / 40, run.end / 40};
    return runs;
  }

  FloatRaster m_raster;
};

TEST_F(FloatRasterTest, WidensOnAllSides) {
  const Rect area = Add({20, 30}, {2 * 40, 3 * 40, 4 * 40, 5 * 40}, [](iContentHandler& drawing) {
    drawing.AddBoundingBox({0, 0, 400, 400});
  });
  // Left, top, right, bottom: x is 20 - 2, y is 30 - 3, the width 2 + 10 + 4 and the height 3 + 10
  // + 5. Rows 27 to 44 are taken.
  EXPECT_EQ(area, (Rect{18 * 40, 27 * 40, 16 * 40, 18 * 40}));
  EXPECT_THAT(GetFreeRuns(26), ElementsAre(Stretch{0, 100}));
  EXPECT_THAT(GetFreeRuns(27), ElementsAre(Stretch{0, 18}, Stretch{34, 100}));
  EXPECT_THAT(GetFreeRuns(44), ElementsAre(Stretch{0, 18}, Stretch{34, 100}));
  EXPECT_THAT(GetFreeRuns(45), ElementsAre(Stretch{0, 100}));
  // Spans keep to the query, and what lies beside the float comes back as it was.
  EXPECT_THAT(m_raster.GetFreeRuns({19 * 40, 30 * 40, 20 * 40 + 7, 40}),
              ElementsAre(Stretch{34 * 40, 39 * 40 + 7}));
  EXPECT_THAT(m_raster.GetFreeRuns({35 * 40 + 3, 30 * 40, 7, 40}),
              ElementsAre(Stretch{35 * 40 + 3, 35 * 40 + 10}));
  // The query lies wholly within the float, which leaves no run at all, not an empty one.
  EXPECT_THAT(m_raster.GetFreeRuns({20 * 40, 30 * 40, 40, 40}), ElementsAre());
}

TEST_F(FloatRasterTest, FollowsOutlines) {
  const struct {
    const char* name;
    void (*draw)(iContentHandler&);
    std::vector<Stretch> free;  // 5 points below the top of the drawing, which is at (20, 20)
  } cases[] = {
      {"half of a square, filled",
       [](iContentHandler& drawing) {
         drawing.SetFillColor(s_black);
         drawing.LineBy(0, 400);
         // The slanting edge is 5 to 6 points from the left within the line that is tested. The
         // widest place counts, so text may go on at 26.
         drawing.LineBy(400, 0);
         drawing.ClosePath();
       },
       {{0, 20}, {26, 100}}},
      {"neither filled nor stroked",
       [](iContentHandler& drawing) {
         drawing.SetFillColor(0x00FFFFFF);
         drawing.LineBy(0, 400);
         drawing.LineBy(400, 0);
         drawing.ClosePath();
       },
       {{0, 100}}},
      {"a line of 4 points",
       [](iContentHandler& drawing) {
         drawing.SetStrokeColor(s_black);
         // The stroke lies half on each side of its path, 2 points to the left and 2 to the right
         // of 20.
         drawing.SetLineWidth(160);
         drawing.LineBy(0, 400);
       },
       {{0, 18}, {22, 100}}},
      {"a picture, and another that is turned the other way",
       [](iContentHandler& drawing) {
         drawing.AddImage({{}, 10, 10});
         drawing.MoveBy(1200, 400);
         // From the pen at (30, 10) points, negative sizes reach left and up. That covers 20 to 30
         // in the drawing, 40 to 50 on the page.
         drawing.AddImage({{}, -10, -10});
       },
       {{0, 20}, {30, 40}, {50, 100}}},
      {"the upper half of a circle",
       [](iContentHandler& drawing) {
         drawing.SetFillColor(s_black);
         drawing.MoveBy(0, 400);
         drawing.ArcBy({{400, 400}, {800, 0}, 0, CCWSmall});
         drawing.ClosePath();
       },
       {{0, 20}, {40, 100}}},
  };
  for (const auto& c : cases) {
    // The raster outlives a case, and the previous drawing would still take its space.
    m_raster.Reset({100 * 40, 100 * 40});
    Add({20, 20}, {}, c.draw);
    EXPECT_EQ(GetFreeRuns(25), c.free) << c.name;
  }
}

}  // namespace
}  // namespace flx::Layout
