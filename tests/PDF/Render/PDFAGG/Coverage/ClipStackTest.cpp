/*
 * Checks how two shapes are combined pixel by pixel and how a stack of clips narrows and recovers.
 * Shape and Box fill a Rasterizer from a path, a Combination reads two such shapes as one, and
 * CoverMap turns the result into covers to compare. ClipStack takes boxes and shapes between Push
 * and Pop, and the tests look at its pixel box and at the region it keeps where a box alone cannot
 * describe the clip.
 */
#include "PDF/Render/PDFAGG/Coverage/ClipStack.h"

#include <random>

#include "Common/Exception.h"
#include "PDF/Render/PDFAGG/Coverage/BoxCoverage.h"
#include "PDF/Render/PDFAGG/Coverage/ClipRegion.h"
#include "PDF/Render/PDFAGG/Coverage/Combination.h"
#include "PDF/Render/PDFAGG/Coverage/CoverMap.h"
#include "PDF/Render/PDFAGG/Coverage/Outliner.h"
#include "PDF/Render/PDFAGG/Coverage/Rasterizer.h"

namespace flx::PDF {
namespace {

Rasterizer Shape(const TestPath& path) {
  Rasterizer shape;
  shape.Reset({0, 0, 100, 100});
  Outliner().AddFill(path, {}, shape);
  return shape;
}

Rasterizer Box(double x, double y, double width, double height) {
  return Shape({{e_rect}, {x, y, width, height}});
}

TEST(Combination, CombinesCovers) {
  const struct {
    ClipOp op;
    int halves, full_and_quarter, only_a, only_b;
  } cases[] = {{sbool_or, 191, 255, 128, 128},         {sbool_and, 64, 64, 0, 0},
               {sbool_xor, 254, 191, 128, 128},        {sbool_xor_saddle, 114, 194, 128, 128},
               {sbool_xor_abs_diff, 0, 191, 128, 128}, {sbool_a_minus_b, 63, 190, 128, 0},
               {sbool_b_minus_a, 63, 0, 0, 128}};
  for (const auto& c : cases) {
    // In row 0 both boxes cover half a pixel, 128. In row 1 the first covers all of it and the
    // second a quarter, 255 and 64. Column 40 lies in both boxes, 10 only in the first and 70 only
    // in the second.
    Rasterizer a = Box(0, 0.5, 60, 1.5), b = Box(20, 0.5, 60, 0.75);
    Combination both(c.op, a, b);
    CoverMap map(100, 2, both);
    EXPECT_EQ((std::array<int, 4>{map.At(40, 0), map.At(40, 1), map.At(10, 0), map.At(70, 0)}),
              (std::array{c.halves, c.full_and_quarter, c.only_a, c.only_b}))
        << c.op;
  }
}

TEST(Combination, WalksAnyRows) {
  std::mt19937 random(3);
  const auto two_circles = [&] {
    Rasterizer shape = Shape({});
    for (int i = 0; i < 2; ++i)
      Outliner().AddFill(Circle(random() % 100, random() % 100, random() % 40), {}, shape);
    return shape;
  };
  for (int round = 0; round < 200; ++round) {
    Rasterizer first = two_circles(), b = two_circles();
    const ClipRegion region(first);
    RegionReader a(region);
    const CoverMap a_map(100, 100, first), b_map(100, 100, b);
    ASSERT_EQ(CoverMap(100, 100, a).MaxDifference(a_map), 0);
    for (const ClipOp op : {sbool_or, sbool_and, sbool_a_minus_b}) {
      CoverMap expected(100, 100);
      std::transform(a_map.covers.begin(), a_map.covers.end(), b_map.covers.begin(), expected.covers.begin(),
                     [op](int p, int q) {
                       // With covers as parts of 255, this is p + q - pq for or, pq for and, p -
                       // pq for a minus b.
                       return (op == sbool_and ? 0 : p) + (op == sbool_or ? q : 0) +
                              (op == sbool_and ? 1 : -1) * p * q / 255;
                     });
      Combination both(op, a, b);
      ASSERT_LE(CoverMap(100, 100, both).MaxDifference(expected), 2) << round << " " << op;
    }
  }
}

TEST(ClipStack, LevelsNarrowAndComeBack) {
  ClipStack clip({0, 0, 100, 100});
  clip.Push();
  EXPECT_TRUE(clip.IntersectClipBox({50.5, 200, -5, 5}));
  // The corners may come in any order, and a side at 50.5 is rounded outwards to 51.
  EXPECT_EQ(clip.pixel_box(), (IntBox{0, 5, 51, 100}));
  clip.Push();
  Rasterizer first = Box(10.2, 10.2, 10.7, 10.7), second = Box(15.5, 0, 50, 50);
  EXPECT_TRUE(clip.IntersectClipPath(first, {}));
  EXPECT_EQ(clip.pixel_box(), (IntBox{10, 10, 21, 21}));
  EXPECT_TRUE(clip.IntersectClipPath(second, {}));
  RegionReader region(*clip.region());
  // The first box ends at 20.9 and the second starts at 15.5, which leaves 5.4 by 10.7.
  EXPECT_NEAR(CoverMap(100, 100, region).Area(), 5.4 * 10.7, 0.2);
  EXPECT_FALSE(clip.IntersectClipBox({60, 60, 70, 70}));
  EXPECT_TRUE(clip.pixel_box().IsEmpty());

  clip.Pop();
  EXPECT_EQ(clip.region(), nullptr);
  EXPECT_EQ(clip.box().x2, 50.5);
  clip.Pop();
  // One Pop more than there were Pushes must leave the base level in place.
  clip.Pop();
  EXPECT_EQ(clip.pixel_box(), (IntBox{0, 0, 100, 100}));
}

TEST(ClipStack, ARectangleOfWholePixelsNeedsNoRegion) {
  ClipStack clip({0, 0, 100, 100});
  Rasterizer box = Box(3, 4, 70, 50), nothing = Shape({});
  EXPECT_TRUE(clip.IntersectClipPath(box, {}));
  EXPECT_EQ(clip.region(), nullptr);
  EXPECT_EQ(clip.pixel_box(), (IntBox{3, 4, 73, 54}));
  EXPECT_FALSE(clip.IntersectClipPath(nothing, {}));
}

TEST(ClipStack, FlatteningSeesBeyondTheWindow) {
  ClipStack clip({0, 0, 10, 10});
  clip.BeginFlattening({0, 0, 500, 500});
  clip.Push();
  // While flattening, a box wholly outside the window of 10 by 10 still counts as visible.
  EXPECT_TRUE(clip.IntersectClipBox({100, 100, 900, 200}));
  EXPECT_TRUE(clip.flatten_box().IsEqual({100, 100, 500, 200}));
  clip.Pop();
  EXPECT_TRUE(clip.flatten_box().IsEqual({0, 0, 500, 500}));
}

TEST(ClipStackHostile, NestedRegionsTakeBoundedMemory) {
  ClipStack clip({0, 0, 10, 200'000});
  // The gap between the bars keeps the clip from being a plain rectangle, so a level cannot do
  // without a region of 200'000 rows.
  BoxCoverage left({0, 0, 2, 200'000}), right({8, 0, 10, 200'000});
  Combination bars(sbool_or, left, right);
  const auto nest = [&] {
    for (int depth = 0; depth < 30; ++depth) {
      clip.Push();
      clip.IntersectClipPath(bars, {});
    }
  };
  EXPECT_THROW(nest(), Common::Exception);
  clip.Pop();
  clip.Pop();
  // After the exception the stack must still work, and leaving two levels must make room for a new
  // region.
  EXPECT_TRUE(clip.IntersectClipPath(bars, {}));
}

TEST(ClipRegion, CountsItsBytes) {
  BoxCoverage box({0, 0, 50, 3});
  // Each of the 3 rows takes 21 bytes, fewer than its 50 pixels, because an even span is not
  // stored pixel by pixel.
  EXPECT_EQ(ClipRegion(box).byte_size(), 3 * (12 + 8 + 1));
}

}  // namespace
}  // namespace flx::PDF
