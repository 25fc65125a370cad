#pragma once
#include <folivex/Runtime/Activation.h>

namespace folivex::Common {
class DoubleRef;
}
namespace folivex::SDF {
class Obj;
}

namespace folivex::PDF {

// A place on a page, mostly in points from its lower left corner.
class Point : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.Point";
    virtual Ref<Point> New(double x = 0, double y = 0) = 0;
  };
  static Ref<Point> New(const auto&... args) { return Factory<Statics>().New(args...); }

  virtual double GetX() = 0;
  virtual void SetX(double x) = 0;
  virtual double GetY() = 0;
  virtual void SetY(double y) = 0;
};

// Four points, such as the corners of a word on a page. It holds and returns copies of them.
class QuadPoint : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.QuadPoint";
    virtual Ref<QuadPoint> New() = 0;
    virtual Ref<QuadPoint> New(const Ref<Point>& p1, const Ref<Point>& p2, const Ref<Point>& p3,
                               const Ref<Point>& p4) = 0;
  };
  static Ref<QuadPoint> New(const auto&... args) { return Factory<Statics>().New(args...); }

  virtual Ref<Point> GetP1() = 0;
  virtual void SetP1(const Ref<Point>& point) = 0;
  virtual Ref<Point> GetP2() = 0;
  virtual void SetP2(const Ref<Point>& point) = 0;
  virtual Ref<Point> GetP3() = 0;
  virtual void SetP3(const Ref<Point>& point) = 0;
  virtual Ref<Point> GetP4() = 0;
  virtual void SetP4(const Ref<Point>& point) = 0;
};

// A rectangle by two opposite corners, in any order until it is normalised.
//
// One that was read from a document remembers the array it came from. Changes reach that array with Update.
class Rect : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.Rect";
    virtual Ref<Rect> New() = 0;
    virtual Ref<Rect> New(const Ref<SDF::Obj>& rect_array) = 0;
    virtual Ref<Rect> New(double x1, double y1, double x2, double y2) = 0;
  };
  static Ref<Rect> New(const auto&... args) { return Factory<Statics>().New(args...); }

  // Takes the other's array too.
  virtual void Assign(const Ref<Rect>& other) = 0;
  virtual void Set(double x1, double y1, double x2, double y2) = 0;
  virtual void Get(const Ref<Common::DoubleRef>& x1, const Ref<Common::DoubleRef>& y1,
                   const Ref<Common::DoubleRef>& x2, const Ref<Common::DoubleRef>& y2) = 0;
  virtual double GetX1() = 0;
  virtual void SetX1(double x1) = 0;
  virtual double GetY1() = 0;
  virtual void SetY1(double y1) = 0;
  virtual double GetX2() = 0;
  virtual void SetX2(double x2) = 0;
  virtual double GetY2() = 0;
  virtual void SetY2(double y2) = 0;

  // Reads an array of four numbers, and remembers it. Null makes the corners zero and gives false.
  virtual bool Attach(const Ref<SDF::Obj>& rect_array) = 0;
  // Writes into the array that it remembers. False when there is none, when that is gone, or when it doesn't
  // hold four elements.
  virtual bool Update() = 0;
  // The same for another array, to remember from now on. Null stands for the old one.
  virtual bool Update(const Ref<SDF::Obj>& rect_array) = 0;

  virtual double Width() = 0;
  virtual double Height() = 0;
  // Edges count as inside.
  virtual bool Contains(double x, double y) = 0;
  // Becomes the overlap of both. False, and all zero, when they only touch or don't meet.
  virtual bool IntersectRect(const Ref<Rect>& r1, const Ref<Rect>& r2) = 0;
  virtual void Normalize() = 0;
  // Normalises, and moves each side outwards.
  virtual void Inflate(double amount) = 0;
  virtual void Inflate(double dx, double dy) = 0;
};

}  // namespace folivex::PDF
