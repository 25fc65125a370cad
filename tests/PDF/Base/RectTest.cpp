/*
 * Checks the geometry of Rect and its exchange with PDF arrays, and the reading of matrices. A
 * Rect may have its corners in any order; some operations keep that order and others put the low
 * corner first, so CornersOf compares the raw fields. A Rect read from an array stays tied to it,
 * and Update writes the values back.
 */
#include "PDF/Base/Rect.h"

#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "Common/Exception.h"
#include "SDF/Array.h"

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
    // The result goes into one of the operands, so both must be read before anything is written.
    // Rectangles that share only an edge don't meet, and the result is then all zeros.
    EXPECT_EQ(rect.IntersectRect(rect, c.second), c.meet) << c.name;
    EXPECT_EQ(CornersOf(rect), c.overlap) << c.name;
  }
}

TEST(Rect, Grows) {
  Rect rect(0, 0, 10, 10);
  rect.Unite({5, -5, 8, 20});
  EXPECT_EQ(CornersOf(rect), (Corners{0, -5, 10, 20}));

  Rect flipped(10, 0, 0, 10);
  // The corners stay swapped: 12 replaces the larger x, which is x1, and later -1 replaces x2.
  flipped.ExpandToPoint(12, -3);
  EXPECT_EQ(CornersOf(flipped), (Corners{12, -3, 0, 10}));
  flipped.ExpandToPoint(-1, 5);
  EXPECT_EQ(CornersOf(flipped), (Corners{12, -3, -1, 10}));
  // Inflate puts the corners in order first: x from -1..12 becomes -2..13, and y from -3..10
  // shrinks by 2 to -1..8.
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
  // A quarter turn and a move up by 2: (10, 10) goes to (-10, 12) and (0, 0) to (0, 2). The result
  // has its low corner first, whereas the identity above keeps the given order.
  EXPECT_EQ(CornersOf(rect.Transform({0, 1, -1, 0, 0, 2})), (Corners{-10, 2, 0, 12}));
}

std::unique_ptr<SDF::Obj> ArrayOf(const std::vector<double>& numbers) {
  auto array = std::make_unique<SDF::Array>();
  for (double number : numbers) array->PushBackNumber(number);
  return array;
}

TEST(Rect, ReadsAndWritesItsArray) {
  const auto array = ArrayOf({0, 0, 612, 792});
  Rect rect(array.get());
  EXPECT_EQ(CornersOf(rect), (Corners{0, 0, 612, 792}));
  rect.Inflate(-1);
  EXPECT_TRUE(rect.Update());
  EXPECT_EQ(CornersOf(Rect(array.get())), (Corners{1, 1, 611, 791}));
  // Attaching null doesn't cut the tie to the old array: the next Update still reaches it and
  // writes zeros.
  rect.Attach(nullptr);
  EXPECT_TRUE(rect.Update());
  EXPECT_EQ(CornersOf(Rect(array.get())), (Corners{0, 0, 0, 0}));
}

TEST(Rect, UpdatesOnlyArraysOfFour) {
  Rect rect(1, 2, 3, 4);
  EXPECT_FALSE(rect.Update());
  const auto five = ArrayOf({9, 9, 9, 9, 9}), four = ArrayOf({0, 0, 0, 0});
  SDF::Number number(5);
  // An array of the wrong length is refused before its first number is changed.
  EXPECT_FALSE(rect.Update(five.get()));
  EXPECT_EQ(five->GetAt(0)->GetNumber(), 9);
  EXPECT_FALSE(rect.Update(&number));
  EXPECT_TRUE(rect.Update(four.get()));
  EXPECT_EQ(CornersOf(Rect(four.get())), (Corners{1, 2, 3, 4}));
}

TEST(Rect, MakesAnArray) {
  const auto array = Rect(0, 0, 612, 792).ToSDFArray();
  EXPECT_EQ(array->Size(), 4U);
  EXPECT_EQ(CornersOf(Rect(array.get())), (Corners{0, 0, 612, 792}));
}

// Three numbers, a number with a name, and an object that is no array must all throw.
TEST(RectHostile, RefusesArraysItCannotRead) {
  const auto three = ArrayOf({1, 2, 3});
  const auto names = ArrayOf({1});
  names->PushBackName("A");
  SDF::Number number(5);
  for (SDF::Obj* obj : {three.get(), names.get(), static_cast<SDF::Obj*>(&number)}) {
    EXPECT_THROW(Rect rect(obj), Common::Exception);
    EXPECT_THROW(ReadMatrixFromArray(obj), Common::Exception);
  }
}

TEST(Matrix, ReadsFromAnArray) {
  const Common::Matrix2D matrix = ReadMatrixFromArray(ArrayOf({1, 2, 3, 4, 5, 6}).get());
  EXPECT_EQ(matrix.m_b, 2);
  EXPECT_EQ(matrix.m_v, 6);
  // Null stands for the identity and is no error.
  EXPECT_TRUE(ReadMatrixFromArray(nullptr).IsIdentity());
}

}  // namespace
}  // namespace flx::PDF
