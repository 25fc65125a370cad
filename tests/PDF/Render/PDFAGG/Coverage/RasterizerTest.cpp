/*
 * Compares the covers of Rasterizer with those of AGG and with areas known by arithmetic, also for
 * huge, infinite and not-a-number coordinates. A rasterizer is reset to a window, given its
 * polygons and then read through CoverMap, while DrawWithAGG fills a map of the same kind from the
 * same polygon. KeptOutline is measured against Rasterizer in turn. The random generators have
 * fixed seeds, so a failing round can be repeated by its number.
 */
#include "PDF/Render/PDFAGG/Coverage/Rasterizer.h"

#include <random>

#include <agg2/agg_rasterizer_scanline_aa.h>
#include <agg2/agg_scanline_u.h>

#include "PDF/Render/PDFAGG/Coverage/CoverMap.h"
#include "PDF/Render/PDFAGG/Coverage/KeptOutline.h"
#include "PDF/Render/PDFAGG/Coverage/Outliner.h"

namespace flx::PDF {
namespace {
using Polygon = std::vector<Common::Point>;

Polygon Box(double x1, double y1, double x2, double y2) { return {{x1, y1}, {x2, y1}, {x2, y2}, {x1, y2}}; }

CoverMap DrawWithAGG(int width, int height, const Polygon& polygon, const Rect& clip, FillRule rule) {
  agg::rasterizer_scanline_aa<agg::rasterizer_sl_clip_dbl> rasterizer;
  rasterizer.clip_box(clip.x1, clip.y1, clip.x2, clip.y2);
  rasterizer.filling_rule(rule == FillRule::e_even_odd ? agg::fill_even_odd : agg::fill_non_zero);
  rasterizer.move_to_d(polygon[0].x, polygon[0].y);
  for (const Common::Point& point : polygon) rasterizer.line_to_d(point.x, point.y);
  CoverMap map(width, height);
  // AGG returns false when nothing was hit, and the map then stays at 0.
  if (!rasterizer.rewind_scanlines()) return map;
  agg::scanline_u8 row;
  row.reset(rasterizer.min_x(), rasterizer.max_x());
  while (rasterizer.sweep_scanline(row)) {
    for (const auto& span : std::span(row.begin(), row.num_spans())) {
      // This kind of scanline stores a cover for every pixel of a span, so the array can be
      // indexed up to its length.
      for (int i = 0; i < span.len; ++i) map.At(span.x + i, row.y()) = span.covers[i];
    }
  }
  return map;
}

TEST(RasterizerHostile, ShapesKeepTheirAreaAmongCountlessEdges) {
  for (const double width : {20.0, 100.0}) {
    Rasterizer rasterizer;
    rasterizer.Reset(Rect(0, 0, 100, 100));
    rasterizer.AddPolygon(Polygon{{0, 0.5}, {width, 0.5}, {width, 40.25}, {0, 80.5}});
    const CoverMap exact(100, 100, rasterizer);
    // There and back again covers nothing.
    for (int i = 0; i < 40'000; ++i) rasterizer.AddPolygon(Polygon{{0, 1 + i % 7 * 0.1}, {width, 80}});
    const CoverMap stepped(100, 100, rasterizer);
    EXPECT_NEAR(stepped.Area(), exact.Area(), 1);
    // The flood of edges may change single covers, but only within bounds. That something differs
    // at all shows that the edges were enough to change how covers are computed.
    EXPECT_GT(stepped.MaxDifference(exact), 0);
    EXPECT_LT(stepped.MaxDifference(exact), 100);
  }
}

TEST(Rasterizer, GivesThePixelsOfAGG) {
  std::mt19937 random(1);
  Rasterizer rasterizer;
  for (int round = 0; round < 600; ++round) {
    // The sizes run from a few pixels to 700, which is beyond the window on both axes.
    const double size = std::array{5.0, 30.0, 90.0, 700.0}[round % 4];
    std::uniform_real_distribution<double> coordinate(-5, size);
    Polygon polygon(3 + random() % 9);
    for (Common::Point& point : polygon) {
      point = {coordinate(random), coordinate(random) / (round % 3 + 1)};
      // Every fifth round has corners on whole pixels, which makes level and upright sides likely.
      if (round % 5 == 0) point = {std::round(point.x / 4) * 4, std::round(point.y)};
    }
    // Some rounds clip at fractions of a pixel, where the border itself gives partial covers.
    const Rect clip = round % 7 < 3 ? Rect(1.25, 0.5, 512.75, 99.5) : Rect(0, 0, 600, 200);
    const FillRule rule = random() % 2 ? FillRule::e_even_odd : FillRule::e_non_zero;
    rasterizer.Reset(clip, rule);
    rasterizer.AddPolygon(polygon);

    CoverMap expected = DrawWithAGG(600, 200, polygon, clip, rule);
    // A reading that was given up leaves nothing behind.
    CoverRow row;
    rasterizer.Rewind();
    rasterizer.NextRow(2, row);
    ASSERT_EQ(CoverMap(600, 200, rasterizer).MaxDifference(expected), 0) << round;
    const int min_y = static_cast<int>(random() % 100);
    // Reading from min_y leaves out the rows above it, so they are cleared in the expected map
    // too.
    std::fill_n(expected.covers.begin(), 600 * min_y, 0);
    ASSERT_EQ(CoverMap(600, 200, rasterizer, min_y).MaxDifference(expected), 0) << round;
  }
}

TEST(Rasterizer, AppliesGammaAndDensity) {
  Rasterizer rasterizer;
  rasterizer.Reset({0, 0, 100, 1});
  rasterizer.AddPolygon(Box(0, 0, 100, 0.25));
  // The polygon is added once and read anew for each setting, so gamma and density must take
  // effect on reading.
  const auto cover = [&] { return CoverMap(100, 1, rasterizer).At(50, 0); };
  EXPECT_EQ(cover(), 64);
  rasterizer.SetGamma(CoverTable::Power(0.5));
  EXPECT_EQ(cover(), 128);
  rasterizer.SetGamma(CoverTable::Linear(0.35));
  // A new gamma replaces the old one. The plain cover 64 divided by 0.35 gives 183, while 128 from
  // the power curve would have gone past 255.
  EXPECT_EQ(cover(), 183);
  rasterizer.SetDensity(1.0 / 3);
  // Density scales what gamma has given, and a third of 183 is 61.
  EXPECT_EQ(cover(), 61);
}

TEST(RasterizerHostile, HasNoLimitOfWidth) {
  Rasterizer rasterizer;
  rasterizer.Reset({0, 0, 80000, 4});
  // Half of 70000 by 4 is 140000. In row 3 the slanted side runs from x 52500 to 70000, so pixel
  // 40000 is full and 75000 is empty.
  rasterizer.AddPolygon(Polygon{{0, 0}, {70000, 4}, {0, 4}});
  CoverMap map(80000, 4, rasterizer);
  EXPECT_NEAR(map.Area(), 140000, 300);
  EXPECT_EQ(map.At(40000, 3), 255);
  EXPECT_EQ(map.At(75000, 3), 0);
}

TEST(RasterizerHostile, DropsNoCells) {
  Rasterizer rasterizer;
  rasterizer.Reset({0, 0, 5000, 2500});
  // A thousand bars with two sides over 2500 rows put 5 million side pieces into one shape. The
  // sides lie on pixel borders, so the area has to be exact.
  for (int x = 0; x < 5000; x += 5) rasterizer.AddPolygon(Box(x, 0, x + 2, 2500));
  EXPECT_EQ(CoverMap(5000, 2500, rasterizer).Area(), 2000 * 2500);
}

TEST(RasterizerHostile, TakesAnyCoordinates) {
  // Finite numbers are cut to the window however large they are, which leaves 10 by 10 or 10 by 2
  // pixels. A single infinite or not-a-number coordinate drops its whole polygon.
  const struct {
    Polygon polygon;
    double area;
  } cases[] = {{Box(-1e18, -1e18, 1e18, 1e18), 100},
               {Box(-1e308, 2, 1e308, 4), 20},
               {Box(0, 0, HUGE_VAL, 5), 0},
               {{{0, 0}, {9, 0}, {NAN, 4}, {9, 9}, {0, 9}}, 0},
               {Box(20, 0, 30, 5), 0}};
  Rasterizer rasterizer;
  for (const auto& c : cases) {
    rasterizer.Reset({0, 0, 10, 10});
    rasterizer.AddPolygon(c.polygon);
    EXPECT_EQ(CoverMap(10, 10, rasterizer).Area(), c.area);
  }
}

TEST(KeptOutline, CoversLikeTheRasterizerAnywhere) {
  std::mt19937 random(2);
  std::uniform_real_distribution<double> coordinate(-10, 20);
  Rasterizer rasterizer;
  PlacedOutline placed;
  for (int round = 0; round < 500; ++round) {
    // Whole numbers give upright and level sides, on the borders of pixels.
    const auto next = [&] {
      return round % 3 == 0 ? std::round(coordinate(random) / 5) * 5 : coordinate(random);
    };
    // The rounds take turns between triangles on multiples of 5, circles and triangles at any
    // place.
    const TestPath path = round % 3 == 1 ? Circle(next(), next(), 7)
                                         : Polyline({next(), next(), next(), next(), next(), next()});
    const Common::Point origin{40 + next(), 40 + next()};
    rasterizer.Reset({0, 0, 100, 100});
    Outliner().AddFill(path, {1, 0, 0, -1, origin.x, origin.y + 10}, rasterizer);

    Polylines lines;
    lines.Assign(path, {});
    // The outline is kept flipped, with y becoming 10 - y, and moved to the origin only now.
    // Together this equals the single matrix given to the rasterizer above.
    placed.Place(KeptOutline(lines, {1, 0, 0, -1, 0, 10}), origin, {});
    ASSERT_LE(CoverMap(100, 100, placed).MaxDifference(CoverMap(100, 100, rasterizer)), 3) << round;
  }
}

}  // namespace
}  // namespace flx::PDF
