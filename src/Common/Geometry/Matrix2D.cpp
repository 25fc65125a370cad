#include "Common/Geometry/Matrix2D.h"

#include <cmath>
#include <utility>

#include "Common/Numbers.h"

namespace flx::Common {

void Matrix2D::Concat(double a, double b, double c, double d, double h, double v) {
  *this = {m_a * a + m_c * b, m_b * a + m_d * b,       m_a * c + m_c * d,
           m_b * c + m_d * d, m_a * h + m_c * v + m_h, m_b * h + m_d * v + m_v};
}

Matrix2D Matrix2D::operator*(const Matrix2D& other) const {
  Matrix2D product = *this;
  return product *= other;
}

Matrix2D& Matrix2D::operator*=(const Matrix2D& other) {
  Concat(other.m_a, other.m_b, other.m_c, other.m_d, other.m_h, other.m_v);
  return *this;
}

Matrix2D Matrix2D::Inverse() const {
  const double det = m_a * m_d - m_b * m_c;
  if (det == 0.0) return {};
  return {m_d / det,
          -m_b / det,
          -m_c / det,
          m_a / det,
          (m_c * m_v - m_d * m_h) / det,
          (m_b * m_h - m_a * m_v) / det};
}

bool Matrix2D::IsIdentity() const {
  return AlmostEqual(m_a, 1) && m_b == 0 && m_c == 0 && AlmostEqual(m_d, 1) && m_h == 0 && m_v == 0;
}

bool Matrix2D::IsZero() const { return m_a == 0 && m_b == 0 && m_c == 0 && m_d == 0 && m_h == 0 && m_v == 0; }

namespace {

// The orthogonal matrix closest to m, without its translation. A mirroring one comes negated, and the stretch
// has to make up for that.
Matrix2D PolarFactor(const Matrix2D& m, double sign) {
  const double cosine = m.m_a + sign * m.m_d;
  const double sine = m.m_b - sign * m.m_c;
  const double length = sign * std::hypot(cosine, sine);
  return {cosine / length, sine / length, -sign * sine / length, sign * cosine / length, 0, 0};
}

// The turn of at most 45 degrees after which the symmetric matrix [xx xy; xy yy] only stretches the axes.
Matrix2D StretchAxes(double xx, double xy, double yy) {
  if (xy == 0) return {};
  const double theta = 0.5 * (yy - xx) / xy;
  const double tangent = std::copysign(1 / (std::fabs(theta) + std::hypot(theta, 1)), theta);
  const double cosine = 1 / std::hypot(tangent, 1);
  const double sine = tangent * cosine;
  return {cosine, -sine, sine, cosine, 0, 0};
}

bool AreClose(const Matrix2D& one, const Matrix2D& other) {
  const double differences[] = {one.m_a - other.m_a, one.m_b - other.m_b, one.m_c - other.m_c,
                                one.m_d - other.m_d, one.m_h - other.m_h, one.m_v - other.m_v};
  for (double difference : differences) {
    if (!(std::fabs(difference) < 1e-8)) return false;
  }
  return true;
}

}  // namespace

// A polar decomposition gives orthogonal * symmetric, and the symmetric part is axes * stretch * axes^-1.
// That makes rotation = orthogonal * axes, and moves the stretch to the right of the last factor.
bool Matrix2D::Decompose(Matrix2D& scale, Matrix2D& shear, Matrix2D& rotation, Matrix2D& translation) const {
  scale = shear = rotation = {};
  translation = {1, 0, 0, 1, m_h, m_v};

  const double sign = m_a * m_d - m_b * m_c < 0 ? -1 : 1;
  const Matrix2D orthogonal = PolarFactor(*this, sign);
  Matrix2D transposed = orthogonal;
  std::swap(transposed.m_b, transposed.m_c);
  const Matrix2D symmetric = transposed * Matrix2D(m_a, m_b, m_c, m_d, 0, 0);
  const Matrix2D axes = StretchAxes(symmetric.m_a, 0.5 * (symmetric.m_b + symmetric.m_c), symmetric.m_d);
  Matrix2D axes_back = axes;
  std::swap(axes_back.m_b, axes_back.m_c);
  const Matrix2D stretch = axes_back * symmetric * axes;
  if (!(std::fabs(stretch.m_a) >= 1e-8 && std::fabs(stretch.m_d) >= 1e-8)) return false;

  scale = {stretch.m_a, 0, 0, stretch.m_d, 0, 0};
  rotation = orthogonal * axes;
  const bool valid = AreClose(translation * rotation * scale * axes_back, *this);

  for (double* entry : {&rotation.m_a, &rotation.m_b, &rotation.m_c, &rotation.m_d}) {
    if (std::fabs(*entry) <= 1e-10) *entry = 0;
  }
  // Half a turn, or a mirrored axis, belongs into the scale.
  if (rotation.m_b == 0 && rotation.m_c == 0) {
    scale.m_a *= rotation.m_a < 0 ? -1 : 1;
    scale.m_d *= rotation.m_d < 0 ? -1 : 1;
    rotation = {};
  }
  shear = {axes_back.m_a,
           scale.m_d * axes_back.m_b / scale.m_a,
           scale.m_a * axes_back.m_c / scale.m_d,
           axes_back.m_d,
           0,
           0};
  return valid;
}

}  // namespace flx::Common
