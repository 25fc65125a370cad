/*
 * Exposes the core 2D matrix, with six numbers a, b, c, d, h and v, to WinRT. Some methods change
 * the held matrix, and of these Translate and Scale return the same object for chaining. Inverse
 * and the static methods give back a separate matrix, built from a core value.
 */
#include "Common/Geometry/Matrix2D.h"

#include <cmath>

#include <folivex/Common/Boxes.h>
#include <folivex/Common/Matrix2D.h>

#include "LumoraWinRT/Base/RecordHolder.h"

namespace folivex::Internal {

namespace {

using CoreMatrix = flx::Common::Matrix2D;

class Matrix2DImpl final : public RecordHolder<Common::Matrix2D, CoreMatrix> {
public:
  using RecordHolder::RecordHolder;

  double GetA() override { return GetMember(&Core::m_a); }
  void SetA(double a) override { SetMember(&Core::m_a, a); }
  double GetB() override { return GetMember(&Core::m_b); }
  void SetB(double b) override { SetMember(&Core::m_b, b); }
  double GetC() override { return GetMember(&Core::m_c); }
  void SetC(double c) override { SetMember(&Core::m_c, c); }
  double GetD() override { return GetMember(&Core::m_d); }
  void SetD(double d) override { SetMember(&Core::m_d, d); }
  double GetH() override { return GetMember(&Core::m_h); }
  void SetH(double h) override { SetMember(&Core::m_h, h); }
  double GetV() override { return GetMember(&Core::m_v); }
  void SetV(double v) override { SetMember(&Core::m_v, v); }
  void Set(double a, double b, double c, double d, double h, double v) override {
    Call([&](Core& matrix) { matrix = Core(a, b, c, d, h, v); });
  }
  void Assign(const Ref<Common::Matrix2D>& other) override { CopyFrom(other); }

  void Concat(double a, double b, double c, double d, double h, double v) override {
    Call(&Core::Concat, a, b, c, d, h, v);
  }
  // Maps a point in place, using the boxes for both input and output. The two values are read
  // before either is written, because the new x and the new y may each depend on both old ones.
  void Mult(const Ref<Common::DoubleRef>& x, const Ref<Common::DoubleRef>& y) override {
    Call([&](const Core& matrix) {
      double new_x = x->GetValue();
      double new_y = y->GetValue();
      matrix.Map(new_x, new_y);
      x->SetValue(new_x);
      y->SetValue(new_y);
    });
  }
  Ref<Common::Matrix2D> Inverse() override { return Call(&Core::Inverse); }
  Ref<Common::Matrix2D> Translate(double dx, double dy) override {
    return Call([&](Core& matrix) {
      // Added straight to the offsets, without passing through a, b, c and d. With a = 2 and h =
      // 10, Translate(5, 0) gives h = 15, not 20.
      matrix.m_h += dx;
      matrix.m_v += dy;
      return RefTo<Common::Matrix2D>(this);
    });
  }
  Ref<Common::Matrix2D> Scale(double sx, double sy) override {
    return Call([&](Core& matrix) {
      // Changes the caller's matrix rather than a copy; use the copying New first if the old one
      // is still needed.
      matrix *= Core(sx, 0, 0, sy, 0, 0);
      return RefTo<Common::Matrix2D>(this);
    });
  }
};

struct Matrix2DStatics final : Common::Matrix2D::Statics {
  Ref<Common::Matrix2D> New() override {
    return Guard([] { return CoreMatrix(); });
  }
  Ref<Common::Matrix2D> New(double a, double b, double c, double d, double h, double v) override {
    return Guard([&] { return CoreMatrix(a, b, c, d, h, v); });
  }
  Ref<Common::Matrix2D> New(const Ref<Common::Matrix2D>& other) override {
    // The lambda returns by value, so the new matrix is a copy and later changes to either don't
    // reach the other.
    return Guard([&] { return Use(other); });
  }
  // Neither operand is changed. Matrix products depend on order, so swapping m1 and m2 generally
  // gives another result.
  Ref<Common::Matrix2D> Multiply(const Ref<Common::Matrix2D>& m1, const Ref<Common::Matrix2D>& m2) override {
    return Guard([&] { return Use(m1) * Use(m2); });
  }
  // Here a*d - b*c is 0, so this matrix has no inverse.
  Ref<Common::Matrix2D> ZeroMatrix() override { return New(0, 0, 0, 0, 0, 0); }
  Ref<Common::Matrix2D> RotationMatrix(double angle) override {
    // The angle is in radians, as std::cos and std::sin expect. For half of pi, a and d come out
    // near 0, b near -1 and c near 1.
    const double cosine = std::cos(angle), sine = std::sin(angle);
    return New(cosine, -sine, sine, cosine, 0, 0);
  }
};
Registration<Matrix2DStatics> matrix2d_registration;

}  // namespace

// Refers to the held matrix itself, so a later Translate or Set shows through the reference.
const CoreMatrix& Use(const Ref<Common::Matrix2D>& matrix) { return Matrix2DImpl::Of(*matrix); }
Ref<Common::Matrix2D> Wrap(const CoreMatrix& matrix) { return Make<Matrix2DImpl>(matrix); }

}  // namespace folivex::Internal
