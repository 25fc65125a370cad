/*
 * Checks the geometry of Rect, whose two corners may come in any order. Tests and combinations
 * must not depend on that order, while some changes keep it, so the expected corners are compared
 * one by one.
 */
#include "PDF/Rect.h"

#include <gtest/gtest.h>

#include <vector>

namespace flx::PDF {
namespace {

using Corners = std::vector<double>;

Corners CornersOf(const Rect& r) { return {r.x1, r.y1, r.x2, r.y2}; }

TEST(Rect, ContainsPointsAndRectsInAnyCornerOrder) {
  for (const Rect& rect : {Rect(0, 0, 10, 10), Rect(10, 10, 0, 0), Rect(0, 10, 10, 0)}) {
    EXPECT_TRUE(rect.Contains(5, 5));
    EXPECT_TRUE(rect.Contains(0, 10)) << "the edge";
    EXPECT_FALSE(rect.Contains(5, 11));
    EXPECT_FALSE(rect.Contains(-1, 5));
    EXPECT_TRUE(rect.ContainsRect({10, 10, 2, 0}));
    EXPECT_FALSE(rect.ContainsRect({2, 2, 10.5, 3}));
    EXPECT_TRUE(rect.IsEqual({10, 0, 0, 10}));
    EXPECT_FALSE(rect.IsEqual({0, 0, 10, 10.001}));
  }
}

TEST(Rect, Intersects) {
  const struct {
    const char* name;
    Rect first, second;
    bool meet;
    Corners overlap;
  } cases[] = {
      {"overlap", {0, 0, 10, 10}, {5, 5, 20, 20}, true, {5, 5, 10, 10}},
      {"swapped corners", {10, 10, 0, 0}, {20, 5, 5, 20}, true, {5, 5, 10, 10}},
      {"touching", {0, 0, 10, 10}, {10, 0, 20, 10}, false, {0, 0, 0, 0}},
      {"apart", {0, 0, 10, 10}, {0, 11, 10, 12}, false, {0, 0, 0, 0}},
  };
  for (const auto& c : cases) {
    Rect rect = c.first;
    // The result goes into the first operand, so both must be read before it is written.
    // Rectangles that share only an edge don't meet, and leave zeros.
    EXPECT_EQ(rect.IntersectRect(rect, c.second), c.meet) << c.name;
    EXPECT_EQ(CornersOf(rect), c.overlap) << c.name;
  }
}

TEST(Rect, Grows) {
  Rect rect(0, 0, 10, 10);
  rect.Unite({5, -5, 8, 20});
  EXPECT_EQ(CornersOf(rect), (Corners{0, -5, 10, 20}));

  Rect flipped(10, 0, 0, 10);
  // Expanding keeps the corner order: x1 is the larger one here, so it takes the 12. Inflate sorts
  // the corners, and a negative amount shrinks: -3 and 10 become -1 and 8.
  flipped.ExpandToPoint(12, -3);
  EXPECT_EQ(CornersOf(flipped), (Corners{12, -3, 0, 10}));
  flipped.ExpandToPoint(-1, 5);
  EXPECT_EQ(CornersOf(flipped), (Corners{12, -3, -1, 10}));
  flipped.Inflate(1, -2);
  EXPECT_EQ(CornersOf(flipped), (Corners{-2, -1, 13, 8}));
}

TEST(Rect, RoundsToIntegers) {
  Rect positive(9.2, 9.7, 0.5, 0.5), mixed(-2.5, -1.5, -0.5, 3.5);
  positive.RoundToIntegers();
  mixed.RoundToIntegers();
  EXPECT_EQ(CornersOf(positive), (Corners{0, 0, 10, 10}));
  EXPECT_EQ(CornersOf(mixed), (Corners{-2, -1, -1, 4}));
}

TEST(Rect, Transforms) {
  const Rect rect(10, 10, 0, 0);
  EXPECT_EQ(CornersOf(rect.Transform({})), (Corners{10, 10, 0, 0}));
  // A quarter turn and a shift map x, y to -y, x + 2, so 10, 10 lands on -10, 12. The result comes
  // out sorted.
  EXPECT_EQ(CornersOf(rect.Transform({0, 1, -1, 0, 0, 2})), (Corners{-10, 2, 0, 12}));
}

}  // namespace
}  // namespace flx::PDF
