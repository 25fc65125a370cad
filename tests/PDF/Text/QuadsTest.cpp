/*
 * Merges text quads under turned, shifted and slanted matrices, and compares them with a box that
 * was joined first and mapped afterwards. ToQuad maps a plain box through a matrix, and ExpectNear
 * goes corner by corner, so the right outline in another corner order fails too.
 */
#include "PDF/Text/Quads.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace flx::PDF {
namespace {

Common::Matrix2D Turn(double degrees) {
  const double angle = degrees * std::numbers::pi / 180;
  return {std::cos(angle), std::sin(angle), -std::sin(angle), std::cos(angle), 100, 200};
}

void ExpectNear(const QuadPoint& quad, const QuadPoint& expected) {
  for (int i = 0; i < 4; ++i) {
    EXPECT_NEAR(quad[i].x, expected[i].x, 1e-9) << i;
    EXPECT_NEAR(quad[i].y, expected[i].y, 1e-9) << i;
  }
}

TEST(Quads, MergeInTheirOwnDirection) {
  for (const Common::Matrix2D& matrix :
       {Turn(0), Turn(30), Turn(90), Turn(200), Common::Matrix2D(1, 0, 0.3, 1, 0, 0)}) {
    QuadPoint quad = ToQuad({0, 0, 5, 10}, matrix);
    const QuadPoint others[] = {ToQuad({5, 0, 9, 10}, matrix), ToQuad({2, -12, 4, -2}, matrix)};
    MergeQuads(quad, others);
    ExpectNear(quad, ToQuad({0, -12, 9, 10}, matrix));
  }
}

// Both quads are single points without a direction, so the result is the upright box between them.
TEST(Quads, MergeWithoutAnArea) {
  QuadPoint quad = ToQuad({1, 1, 1, 1});
  const QuadPoint other = ToQuad({4, 3, 4, 3});
  MergeQuads(quad, {&other, 1});
  ExpectNear(quad, ToQuad({1, 1, 4, 3}));
}

TEST(Quads, OnlyThoseOfOneLineAreAligned) {
  const struct {
    const char* name;
    Rect box;
    double degrees;
    bool merges;
  } cases[] = {{"beside", {8, 0, 12, 10}, 90, true},  {"too far", {10, 0, 12, 10}, 90, false},
               {"too low", {5, -2, 9, 8}, 90, false}, {"hardly turned", {5, 0, 9, 10}, 91, true},
               {"turned", {5, 0, 9, 10}, 93, false},  {"no width", {5, 0, 5, 10}, 90, false}};
  for (const auto& c : cases) {
    const QuadPoint base = ToQuad({0, 0, 5, 10}, Turn(90));
    QuadPoint quad = base;
    // The 4 bounds the gap along the line: 8 - 5 = 3 merges, 10 - 5 = 5 doesn't.
    EXPECT_EQ(MergeAlignedQuad(quad, ToQuad(c.box, Turn(c.degrees)), 4), c.merges) << c.name;
    // A quarter turn maps box x to page y, so corner 1 lies at 200 + x2, or stays put if the merge
    // is refused. The 0.2 leaves room for one degree of tilt, about 0.17 over a height of 10.
    EXPECT_NEAR(quad[1].y, c.merges ? 200 + c.box.x2 : base[1].y, 0.2) << c.name;
  }
}

}  // namespace
}  // namespace flx::PDF
