/*
 * Checks the value boxes, the transformation matrix and the cache of recently used files. Boxes
 * hold one value that a call can fill in, and a copy of one is independent, except that byte boxes
 * share their bytes until the length changes. Matrices are checked by applying them to points and
 * by comparing their six numbers as text.
 */
#include <cmath>

#include <folivex/Common/Boxes.h>
#include <folivex/Common/Matrix2D.h>
#include <folivex/Common/RecentlyUsedCache.h>

#include "LumoraWinRT/LibraryTest.h"

namespace folivex::Common {
namespace {

using Boxes = LibraryTest;
using Matrix2DTest = LibraryTest;
using RecentlyUsedCacheTest = LibraryTest;
using Bytes = std::vector<std::uint8_t>;

TEST_F(Boxes, HoldValues) {
  const Ref<Int32Ref> number = Int32Ref::New(7), copy = Int32Ref::New(number);
  number->SetValue(8);
  EXPECT_EQ(copy->GetValue(), 7);
  EXPECT_EQ(Int32Ref::New()->GetValue(), 0);
  EXPECT_EQ(DoubleRef::New(DoubleRef::New(1.5))->GetValue(), 1.5);
  const Ref<StringRef> text = StringRef::New("\u00E9");
  EXPECT_EQ(text->GetValue(), u"\u00E9");
  text->Dispose();
  // A disposed box can neither be read nor serve as the source of a copy.
  EXPECT_EQ(GetFailure([&] { text->GetValue(); }), RO_E_CLOSED);
  EXPECT_EQ(GetFailure([&] { StringRef::New(text); }), RO_E_CLOSED);
}

TEST_F(Boxes, CopiesShareBytesOfTheSameLength) {
  const Ref<ByteArrayRef> bytes = ByteArrayRef::New(2U), copy = ByteArrayRef::New(bytes);
  EXPECT_EQ(bytes->GetValue(), Bytes({0, 0}));
  // The new value has the same length, so it is written into the shared bytes and both boxes see
  // it. One byte doesn't fit two, so copy then gets bytes of its own and the other box keeps 1, 2.
  copy->SetValue(Bytes{1, 2});
  EXPECT_EQ(bytes->GetValue(), Bytes({1, 2}));
  copy->SetValue(Bytes{3});
  EXPECT_EQ(bytes->GetValue(), Bytes({1, 2}));
  EXPECT_EQ(copy->GetValue(), Bytes{3});
  EXPECT_EQ(ByteArrayRef::New()->GetValue(), Bytes());
}

// Rounding hides tiny errors, such as a cosine that isn't quite 0. Each number is followed by a
// space, the last one too.
std::string ToText(const Ref<Matrix2D>& matrix) {
  std::string text;
  for (const double number :
       {matrix->GetA(), matrix->GetB(), matrix->GetC(), matrix->GetD(), matrix->GetH(), matrix->GetV()})
    text += std::to_string(std::lround(number)) + ' ';
  return text;
}

TEST_F(Matrix2DTest, Transforms) {
  const Ref<Matrix2D> matrix = Matrix2D::New();
  // Both calls return the matrix itself. Scaling leaves the offset of 5, 7 alone, so a point is
  // scaled first and then moved: (1, 10) becomes 2 * 1 + 5 = 7 and 3 * 10 + 7 = 37.
  EXPECT_EQ(matrix->Translate(5, 7)->Scale(2, 3), matrix);
  EXPECT_EQ(ToText(matrix), "2 0 0 3 5 7 ");
  const Ref<DoubleRef> x = DoubleRef::New(1), y = DoubleRef::New(10);
  matrix->Mult(x, y);
  EXPECT_EQ(x->GetValue(), 7);
  EXPECT_EQ(y->GetValue(), 37);
  // Inverse returns a new matrix, and the original is still used unchanged below.
  matrix->Inverse()->Mult(x, y);
  EXPECT_NEAR(x->GetValue(), 1, 1e-9);

  const Ref<Matrix2D> other = Matrix2D::New(1, 2, 3, 4, 5, 6);
  // (x, y) goes through the second one first.
  EXPECT_EQ(ToText(Matrix2D::Multiply(matrix, other)), "2 6 6 12 15 25 ");
  matrix->Assign(other);
  other->SetV(0);
  EXPECT_EQ(ToText(matrix), "1 2 3 4 5 6 ");
  // A matrix of zeros has no inverse, and the answer is the identity instead of a failure.
  EXPECT_EQ(ToText(Matrix2D::ZeroMatrix()->Inverse()), "1 0 0 1 0 0 ");
  // The arc cosine of 0 is a quarter turn. It takes (1, 0) to (0, -1), which is clockwise when y
  // points up.
  EXPECT_EQ(ToText(Matrix2D::RotationMatrix(std::acos(0))), "0 -1 1 0 0 0 ");
  EXPECT_EQ(GetFailure([&] { matrix->Assign(nullptr); }), E_POINTER);
}

// The calls on a cache that hasn't been started must pass quietly, and a lookup gives an empty
// path.
TEST_F(RecentlyUsedCacheTest, DoesNothingUntilItStarts) {
  RecentlyUsedCache::TouchEntry("/a.pdf");
  RecentlyUsedCache::RemoveEntry("/a.pdf");
  RecentlyUsedCache::ClearCache();
  EXPECT_TRUE(RecentlyUsedCache::GetEntryPath("/a.pdf").IsEmpty());
}

}  // namespace
}  // namespace folivex::Common
