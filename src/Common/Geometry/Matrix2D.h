#pragma once

namespace flx::Common {

// An affine transform; the six numbers of a PDF matrix [a b c d h v].
// Maps (x, y) to (a x + c y + h, b x + d y + v).
class Matrix2D {
public:
  Matrix2D() = default;
  Matrix2D(double a, double b, double c, double d, double h, double v)
      : m_a(a), m_b(b), m_c(c), m_d(d), m_h(h), m_v(v) {}

  // Afterwards the given matrix maps a point first, then the old one.
  void Concat(double a, double b, double c, double d, double h, double v);
  // A * B maps by B first, then by A.
  Matrix2D operator*(const Matrix2D& other) const;
  Matrix2D& operator*=(const Matrix2D& other);
  // Exact.
  bool operator==(const Matrix2D& other) const = default;
  // Maps the point in place.
  void Map(double& x, double& y) const {
    const double old_x = x;
    x = m_a * old_x + m_c * y + m_h;
    y = m_b * old_x + m_d * y + m_v;
  }

  // The identity when the matrix has no inverse.
  Matrix2D Inverse() const;
  bool IsIdentity() const;
  // True for a matrix that was never set.
  bool IsZero() const;

  // Splits the matrix so that it equals translation * rotation * shear * scale.
  // False when that isn't possible; the outputs then mean nothing.
  bool Decompose(Matrix2D& scale, Matrix2D& shear, Matrix2D& rotation, Matrix2D& translation) const;

  double m_a = 1, m_b = 0, m_c = 0, m_d = 1, m_h = 0, m_v = 0;
};

}  // namespace flx::Common
