#pragma once
#include <folivex/Runtime/Activation.h>

namespace folivex::Common {
class DoubleRef;

// An affine transform, which takes (x, y) to (a x + c y + h, b x + d y + v).
class Matrix2D : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Common.Matrix2D";
    virtual Ref<Matrix2D> New() = 0;
    virtual Ref<Matrix2D> New(double a, double b, double c, double d, double h, double v) = 0;
    virtual Ref<Matrix2D> New(const Ref<Matrix2D>& other) = 0;
    virtual Ref<Matrix2D> Multiply(const Ref<Matrix2D>& m1, const Ref<Matrix2D>& m2) = 0;
    virtual Ref<Matrix2D> ZeroMatrix() = 0;
    virtual Ref<Matrix2D> RotationMatrix(double angle) = 0;
  };
  // The identity without arguments.
  static Ref<Matrix2D> New(const auto&... args) { return Factory<Statics>().New(args...); }
  // Points go through m2 first.
  static Ref<Matrix2D> Multiply(const Ref<Matrix2D>& m1, const Ref<Matrix2D>& m2) {
    return Factory<Statics>().Multiply(m1, m2);
  }
  static Ref<Matrix2D> ZeroMatrix() { return Factory<Statics>().ZeroMatrix(); }
  static Ref<Matrix2D> IdentityMatrix() { return New(); }
  // Clockwise, in radians.
  static Ref<Matrix2D> RotationMatrix(double angle) { return Factory<Statics>().RotationMatrix(angle); }

  virtual double GetA() = 0;
  virtual void SetA(double a) = 0;
  virtual double GetB() = 0;
  virtual void SetB(double b) = 0;
  virtual double GetC() = 0;
  virtual void SetC(double c) = 0;
  virtual double GetD() = 0;
  virtual void SetD(double d) = 0;
  virtual double GetH() = 0;
  virtual void SetH(double h) = 0;
  virtual double GetV() = 0;
  virtual void SetV(double v) = 0;
  virtual void Set(double a, double b, double c, double d, double h, double v) = 0;
  virtual void Assign(const Ref<Matrix2D>& other) = 0;

  // Points go through the given matrix first, then through the old one.
  virtual void Concat(double a, double b, double c, double d, double h, double v) = 0;
  // Takes the point to its new place.
  virtual void Mult(const Ref<DoubleRef>& x, const Ref<DoubleRef>& y) = 0;
  // The identity when there is no inverse.
  virtual Ref<Matrix2D> Inverse() = 0;
  // These two change this matrix and return it. Points are moved after the old matrix, but scaled before it.
  virtual Ref<Matrix2D> Translate(double dx, double dy) = 0;
  virtual Ref<Matrix2D> Scale(double sx, double sy) = 0;
};

}  // namespace folivex::Common
