/*
 * Checks products, inverses and the decomposition of 2D affine matrices. A matrix maps x to a*x +
 * c*y + h and y to b*x + d*y + v, and the helpers flatten those six entries into a list so that a
 * failure can point at one of them. Products and inverses are compared exactly because their
 * inputs give exact doubles, while the factors from Decompose are compared within a tolerance.
 */
#include "Common/Geometry/Matrix2D.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <vector>

namespace flx::Common {
namespace {

std::vector<double> Entries(const Matrix2D& m) { return {m.m_a, m.m_b, m.m_c, m.m_d, m.m_h, m.m_v}; }

void ExpectNear(const Matrix2D& actual, const Matrix2D& expected, const char* name) {
  const std::vector<double> a = Entries(actual), b = Entries(expected);
  for (std::size_t i = 0; i < a.size(); ++i) EXPECT_NEAR(a[i], b[i], 1e-9) << name << ", entry " << i;
}

TEST(Matrix2D, AppliesTheRightFactorFirst) {
  // The scale acts first: (1, 1) becomes (2, 2) and then moves to (7, 2). The opposite order would
  // give (12, 2).
  const Matrix2D product = Matrix2D(1, 0, 0, 1, 5, 0) * Matrix2D(2, 0, 0, 2, 0, 0);
  double x = 1, y = 1;
  product.Map(x, y);
  EXPECT_EQ(x, 7);
  EXPECT_EQ(y, 2);
  Matrix2D itself(1, 2, 3, 4, 5, 6);
  // Both operands are one object, so no entry may be overwritten while it is still needed. The new
  // m_a is 1*1 + 3*2 = 7.
  itself *= itself;
  EXPECT_EQ(Entries(itself), (std::vector<double>{7, 10, 15, 22, 28, 40}));
}

TEST(Matrix2D, Inverts) {
  EXPECT_EQ(Entries(Matrix2D(2, 0, 0, 4, 10, 20).Inverse()), (std::vector<double>{0.5, 0, 0, 0.25, -5, -5}));
  // The determinant is 1*4 - 2*2 = 0, and a matrix without an inverse yields the identity instead
  // of an exception.
  EXPECT_TRUE(Matrix2D(1, 2, 2, 4, 0, 0).Inverse().IsIdentity()) << "singular";
  EXPECT_TRUE(Matrix2D().IsIdentity());
  // The comparison has no tolerance, yet -0.0 counts as zero below.
  EXPECT_FALSE(Matrix2D(1, 0, 0, 1, 1e-300, 0).IsIdentity());
  EXPECT_TRUE(Matrix2D(0, 0, -0.0, 0, 0, 0).IsZero());
  EXPECT_FALSE(Matrix2D().IsZero());
}

TEST(Matrix2D, DecomposesIntoFactors) {
  const double half = std::sqrt(0.5);
  // Empty braces stand for the identity. Negative signs from mirroring or half a turn end up in
  // the scale, so the rotation stays the identity there.
  const struct {
    const char* name;
    Matrix2D matrix, scale, shear, rotation;
  } cases[] = {
      {"identity", {}, {}, {}, {}},
      {"stretch and move", {2, 0, 0, 3, 7, 9}, {2, 0, 0, 3, 0, 0}, {}, {}},
      {"eighth turn", {half, half, -half, half, 0, 0}, {}, {}, {half, half, -half, half, 0, 0}},
      {"quarter turn of a stretch", {0, 2, -3, 0, 0, 0}, {2, 0, 0, 3, 0, 0}, {}, {0, 1, -1, 0, 0, 0}},
      {"half a turn goes into the scale", {-2, 0, 0, -3, 1, 1}, {-2, 0, 0, -3, 0, 0}, {}, {}},
      {"mirrored y axis", {2, 0, 0, -3, 0, 792}, {2, 0, 0, -3, 0, 0}, {}, {}},
      {"mirrored x axis", {-2, 0, 0, 3, 0, 0}, {-2, 0, 0, 3, 0, 0}, {}, {}},
  };
  for (const auto& c : cases) {
    Matrix2D scale, shear, rotation, translation;
    EXPECT_TRUE(c.matrix.Decompose(scale, shear, rotation, translation)) << c.name;
    ExpectNear(scale, c.scale, c.name);
    ExpectNear(shear, c.shear, c.name);
    ExpectNear(rotation, c.rotation, c.name);
    // The translation is applied last, so it takes m_h and m_v unchanged.
    ExpectNear(translation, {1, 0, 0, 1, c.matrix.m_h, c.matrix.m_v}, c.name);
  }
}

TEST(Matrix2D, FactorsMultiplyToTheMatrix) {
  // Among these are a negative determinant, 0*0 - 1*1 = -1, and a sine of pi that is tiny but not
  // 0 in doubles.
  for (const Matrix2D& matrix :
       {Matrix2D{1, 2, 3, 4, 5, 6}, Matrix2D{1, 0, 0.5, 1, 0, 0}, Matrix2D{-20, 3, 7, 0.01, -5, 1e5},
        Matrix2D{1, 0.5, 0.5, 1, 0, 0}, Matrix2D{0, 1, 1, 0, 0, 0},
        Matrix2D{std::cos(M_PI), std::sin(M_PI), 0, 1, 0, 0}}) {
    Matrix2D scale, shear, rotation, translation;
    EXPECT_TRUE(matrix.Decompose(scale, shear, rotation, translation));
    EXPECT_EQ(scale.m_b, 0);
    EXPECT_EQ(scale.m_c, 0);
    ExpectNear(translation * rotation * shear * scale, matrix, "product");
  }
}

TEST(Matrix2DHostile, RefusesDegenerateMatrices) {
  const double infinity = std::numeric_limits<double>::infinity();
  // The entries of 1e300 are finite, but their determinant overflows to infinity. A NaN in the
  // translation alone is enough for a refusal.
  for (const Matrix2D& matrix :
       {Matrix2D{0, 0, 0, 0, 0, 0}, Matrix2D{1, 2, 2, 4, 0, 0}, Matrix2D{1, 0, 0, 0, 3, 3},
        Matrix2D{infinity, 0, 0, 1, 0, 0}, Matrix2D{1, 0, 0, 1, std::nan(""), 0},
        Matrix2D{1e300, 1e300, -1e300, 1e300, 0, 0}}) {
    Matrix2D scale, shear, rotation, translation;
    EXPECT_FALSE(matrix.Decompose(scale, shear, rotation, translation));
  }
}

}  // namespace
}  // namespace flx::Common
