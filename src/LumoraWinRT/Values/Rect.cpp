/*
 * Exposes core points, quads of four points and rectangles to WinRT. Points and quads are plain
 * values, while a rectangle can also be bound to an array object in a document: Attach reads it
 * from the array and Update writes it back. The Use and Wrap functions at the end convert between
 * these wrappers and the core types, and the classes here rely on them as well, for instance when
 * a quad takes in or gives out a point.
 */
#include "PDF/Base/Rect.h"

#include <cmath>

#include <folivex/Common/Boxes.h>
#include <folivex/PDF/Rect.h>
#include <folivex/SDF/Obj.h>

#include "LumoraWinRT/Base/RecordHolder.h"

namespace folivex::Internal {

namespace {

using CorePoint = flx::Common::Point;
using CoreQuadPoint = std::array<CorePoint, 4>;

class PointImpl final : public RecordHolder<PDF::Point, CorePoint> {
public:
  using RecordHolder::RecordHolder;
  double GetX() override { return GetMember(&CorePoint::x); }
  void SetX(double x) override { SetMember(&CorePoint::x, x); }
  double GetY() override { return GetMember(&CorePoint::y); }
  void SetY(double y) override { SetMember(&CorePoint::y, y); }
};

struct PointStatics final : PDF::Point::Statics {
  Ref<PDF::Point> New(double x, double y) override {
    return Guard([&] { return CorePoint{x, y}; });
  }
};
Registration<PointStatics> point_registration;

class QuadPointImpl final : public Holder<PDF::QuadPoint, CoreQuadPoint, Kind::e_value> {
public:
  using Holder::Holder;
  Ref<PDF::Point> GetP1() override { return Get(0); }
  void SetP1(const Ref<PDF::Point>& point) override { Set(0, point); }
  Ref<PDF::Point> GetP2() override { return Get(1); }
  void SetP2(const Ref<PDF::Point>& point) override { Set(1, point); }
  Ref<PDF::Point> GetP3() override { return Get(2); }
  void SetP3(const Ref<PDF::Point>& point) override { Set(2, point); }
  Ref<PDF::Point> GetP4() override { return Get(3); }
  void SetP4(const Ref<PDF::Point>& point) override { Set(3, point); }

private:
  // Gives out a copy of the corner. Changing the X of the point from GetP1 leaves the quad as it
  // was until that point is passed to SetP1.
  Ref<PDF::Point> Get(std::size_t index) {
    return Call([&](const CoreQuadPoint& points) { return points[index]; });
  }
  void Set(std::size_t index, const Ref<PDF::Point>& point) {
    // Copies the coordinates, so the quad keeps no link to the caller's point.
    Call([&](CoreQuadPoint& points) { points[index] = Use(point); });
  }
};

struct QuadPointStatics final : PDF::QuadPoint::Statics {
  Ref<PDF::QuadPoint> New() override {
    return Guard([] { return CoreQuadPoint(); });
  }
  Ref<PDF::QuadPoint> New(const Ref<PDF::Point>& p1, const Ref<PDF::Point>& p2, const Ref<PDF::Point>& p3,
                          const Ref<PDF::Point>& p4) override {
    return Guard([&] { return CoreQuadPoint{Use(p1), Use(p2), Use(p3), Use(p4)}; });
  }
};
Registration<QuadPointStatics> quad_point_registration;

class RectImpl final : public RecordHolder<PDF::Rect, core::Rect, Kind::e_bound> {
public:
  using RecordHolder::RecordHolder;

  void Assign(const Ref<PDF::Rect>& other) override { CopyFrom(other); }
  // Stores the corners in the order given. It doesn't sort them, so x1 may be greater than x2
  // until Normalize is called.
  void Set(double x1, double y1, double x2, double y2) override {
    Call([&](Core& rect) { rect.x1 = x1, rect.y1 = y1, rect.x2 = x2, rect.y2 = y2; });
  }
  // The four numbers are read under a single Call, unlike separate calls to GetX1 and the other
  // getters.
  void Get(const Ref<Common::DoubleRef>& x1, const Ref<Common::DoubleRef>& y1,
           const Ref<Common::DoubleRef>& x2, const Ref<Common::DoubleRef>& y2) override {
    Call([&](const Core& rect) {
      x1->SetValue(rect.x1);
      y1->SetValue(rect.y1);
      x2->SetValue(rect.x2);
      y2->SetValue(rect.y2);
    });
  }
  double GetX1() override { return GetMember(&Core::x1); }
  void SetX1(double x1) override { SetMember(&Core::x1, x1); }
  double GetY1() override { return GetMember(&Core::y1); }
  void SetY1(double y1) override { SetMember(&Core::y1, y1); }
  double GetX2() override { return GetMember(&Core::x2); }
  void SetX2(double x2) override { SetMember(&Core::x2, x2); }
  double GetY2() override { return GetMember(&Core::y2); }
  void SetY2(double y2) override { SetMember(&Core::y2, y2); }

  bool Attach(const Ref<SDF::Obj>& rect_array) override {
    if (rect_array) {
      AttachTo(rect_array, [](flx::SDF::Obj* array) { return Core(array); });
    } else {
      // Without an array the rectangle is set to zeros and the method returns false, unlike the
      // date's Attach, which leaves its fields alone on null.
      Set(0, 0, 0, 0);
    }
    return rect_array != nullptr;
  }
  bool Update() override {
    // PinBinding must succeed before the core rectangle is written to its array; if it fails, the
    // write is skipped and the result is false.
    return Call([&](Core& rect) { return PinBinding() && rect.Update(); });
  }
  // Writes the rectangle to the given array and, if that works, binds to it. Null means the array
  // already bound.
  bool Update(const Ref<SDF::Obj>& rect_array) override {
    if (!rect_array) return Update();
    // The lambda takes the rectangle by value, so the write is done by a copy and a failure leaves
    // the held rectangle and its binding unchanged.
    const bool is_written = Call([&](Core rect) { return rect.Update(Use(rect_array)); });
    // Rebinding waits for a successful write because it builds the rectangle anew from the array;
    // earlier, it would have read the array's old numbers.
    if (is_written) AttachTo(rect_array, [](flx::SDF::Obj* array) { return Core(array); });
    return is_written;
  }

  double Width() override {
    // The absolute value makes the corner order irrelevant: x1 = 50 and x2 = 20 give a width of
    // 30. Height does the same for y.
    return Call([](const Core& rect) { return std::abs(rect.x2 - rect.x1); });
  }
  double Height() override {
    return Call([](const Core& rect) { return std::abs(rect.y2 - rect.y1); });
  }
  bool Contains(double x, double y) override { return Call(&Core::Contains, x, y); }
  bool IntersectRect(const Ref<PDF::Rect>& r1, const Ref<PDF::Rect>& r2) override {
    return Call(&Core::IntersectRect, r1, r2);
  }
  void Normalize() override { Call(&Core::Normalize); }
  // Uses the same amount on both axes through the overload below, so the two forms can't drift
  // apart.
  void Inflate(double amount) override { Inflate(amount, amount); }
  void Inflate(double dx, double dy) override {
    Call([&](Core& rect) { rect.Inflate(dx, dy); });
  }
};

struct RectStatics final : PDF::Rect::Statics {
  // Four arguments select the overload with coordinates, giving a rectangle of zeros with no array
  // behind it.
  Ref<PDF::Rect> New() override { return New(0, 0, 0, 0); }
  Ref<PDF::Rect> New(const Ref<SDF::Obj>& rect_array) override {
    // Null gives the same zero rectangle as New() instead of an error.
    if (!rect_array) return New();
    return Guard(rect_array, [&] { return core::Rect(Use(rect_array)); });
  }
  Ref<PDF::Rect> New(double x1, double y1, double x2, double y2) override {
    return Guard([&] { return core::Rect(x1, y1, x2, y2); });
  }
};
Registration<RectStatics> rect_registration;

}  // namespace

// The Use functions return references into the wrappers, so a wrapper must outlive the use of its
// reference.
const CorePoint& Use(const Ref<PDF::Point>& point) { return PointImpl::Of(*point); }
Ref<PDF::Point> Wrap(const CorePoint& point) { return Make<PointImpl>(point); }
const CoreQuadPoint& Use(const Ref<PDF::QuadPoint>& points) { return QuadPointImpl::Of(*points); }
Ref<PDF::QuadPoint> Wrap(const CoreQuadPoint& points) { return Make<QuadPointImpl>(points); }
const core::Rect& Use(const Ref<PDF::Rect>& rect) { return RectImpl::Of(*rect); }
// Also hands over the rectangle's array object, so that the new wrapper is given the binding and
// not just the four numbers.
Ref<PDF::Rect> Wrap(const core::Rect& rect) { return Make<RectImpl>(rect, rect.GetSDFObj()); }

}  // namespace folivex::Internal
