/*
 * Checks that ColorPt keeps its component values when it is resized, copied, moved and assigned,
 * with four components or fewer as well as with more.
 */
#include "PDF/Base/ColorPt.h"

#include <gtest/gtest.h>

#include <utility>

namespace flx::PDF {
namespace {

TEST(ColorPt, GrowsAndKeepsItsValues) {
  ColorPt color(0.1, 0.2, 0.3, 0.4);
  color.SetColorantNum(6);
  EXPECT_EQ(color[3], 0.4);
  EXPECT_EQ(color[4], 0);
  EXPECT_EQ(color[5], 0);
  color[5] = 0.6;
  color.SetColorantNum(2);
  // What was kept at two components survives the growth, and new components start at zero.
  color.SetColorantNum(9);
  EXPECT_EQ(color[1], 0.2);
  EXPECT_EQ(color[8], 0);
}

TEST(ColorPt, CopiesAndMovesOwnTheirComponents) {
  ColorPt big;
  big.SetColorantNum(6);
  big[5] = 0.5;
  ColorPt copy = big;
  EXPECT_EQ(copy, big);
  copy[5] = 0.7;
  EXPECT_EQ(big[5], 0.5);
  EXPECT_FALSE(copy == big);

  ColorPt taken = std::move(copy);
  EXPECT_EQ(taken[5], 0.7);
  ColorPt small(1, 2, 3, 4);
  ColorPt moved = std::move(small);
  small = moved;
  EXPECT_EQ(small, moved);
  moved[0] = 9;
  EXPECT_EQ(small[0], 1);
  small = std::move(taken);
  EXPECT_EQ(small[5], 0.7);
  // Assigning a color to itself must not release the components before they are copied.
  small = *&small;
  EXPECT_EQ(small[5], 0.7);
}

TEST(ColorPt, StaysOnTheHeap) {
  const ColorPt small(1, 2, 3, 4);
  ColorPt color;
  color.SetColorantNum(6);
  color = small;
  EXPECT_EQ(color[3], 4);
  // Once grown to six, the color differs from the four-component source even after assignment,
  // though a copy of it is equal.
  EXPECT_FALSE(color == small);
  EXPECT_EQ(color, ColorPt(color));
  color.SetColorantNum(3);
  EXPECT_EQ(color, ColorPt(color));
}

}  // namespace
}  // namespace flx::PDF
