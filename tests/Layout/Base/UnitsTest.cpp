/*
 * Pins down the arithmetic of layout units, 40 to a point: how they round, how directions swap
 * axes, and where one shape goes within another.
 */
#include "Layout/Base/Units.h"

#include <cmath>

#include <gtest/gtest.h>

#include "Layout/Base/LayoutException.h"

namespace flx::Layout {
namespace {

TEST(Units, RoundsPoints) {
  const struct {
    double points;
    // 2.0125 * 40 is 80.5, and halves round away from zero. Huge values stop at 2^24 on either
    // side and NaN becomes 0.
    std::int32_t units;
  } cases[] = {{2.0125, 81}, {-2.0125, -81}, {0.0124, 0},    {0.0125, 1},          {-0.0125, -1},
               {0.1875, 8},  {0.15625, 6},   {1e9, 1 << 24}, {-1e300, -(1 << 24)}, {std::nan(""), 0}};
  for (const auto& c : cases) EXPECT_EQ(ToLayoutUnits(c.points), c.units) << c.points;
  EXPECT_DOUBLE_EQ(ToPoints(81), 2.025);
  EXPECT_DOUBLE_EQ(TwipsToPoints(720), 36);
}

TEST(Units, TurnsDirections) {
  EXPECT_EQ(Orthogonal(eLeftDir), eUpDir);
  EXPECT_EQ(Orthogonal(eUpDir), eLeftDir);
  EXPECT_EQ(Orthogonal(eRightDir), eDownDir);
  EXPECT_EQ(Orthogonal(eDownDir), eRightDir);
  try {
    // 4 is none of the four directions, so the call has to throw before the next line.
    Orthogonal(static_cast<Direction>(4));
    ADD_FAILURE();
  } catch (const LayoutAssertException& exception) {
    EXPECT_EQ(exception.GetCondition(), "(m_val ==eDownDir)");
  }
}

// An area 100 wide with a margin of 10 at the left, and content 20 wide.
TEST(Units, AlignsShapes) {
  // First the reach to the left, up, right and down from the origin, then the margins in the same
  // order.
  const Shape area{{0, 0, 100, 50}, {10, 0, 0, 0}};
  const struct {
    const char* name;
    Shape content;
    // Margins overlap, so 60 beats the area's 10, but a negative one is added: 10 - 4 = 6.
    // Centring gives (100 - 20) / 2 = 40 unless a margin pushes it on.
    std::int32_t begin, centred, end;
  } cases[] = {
      {"no margins", {{0, 0, 20, 5}, {}}, 10, 40, 80},
      {"smaller margins", {{0, 0, 20, 5}, {5, 0, 5, 0}}, 10, 40, 75},
      {"larger margin", {{0, 0, 20, 5}, {60, 0, 0, 0}}, 60, 60, 80},
      {"negative margin", {{0, 0, 20, 5}, {-4, 0, 0, 0}}, 6, 40, 80},
      {"origin inside", {{5, 0, 15, 5}, {}}, 15, 45, 85},
      {"too wide", {{0, 0, 120, 5}, {}}, 10, -10, -20},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(BeginOffset(eRightDir, area, c.content), c.begin) << c.name;
    EXPECT_EQ(CentredOffset(eRightDir, area, c.content), c.centred) << c.name;
    EXPECT_EQ(EndOffset(eRightDir, area, c.content), c.end) << c.name;
  }
  // 100 - 60 - 20 across and 50 - 5 down. Content that is too wide gives a negative room, 100 - 10
  // - 120.
  EXPECT_EQ(RoomLeft(area, cases[2].content), (Point{20, 45}));
  EXPECT_EQ(RoomLeft(area, cases[5].content), (Point{-30, 45}));
}

}  // namespace
}  // namespace flx::Layout
