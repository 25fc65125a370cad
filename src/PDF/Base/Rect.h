#pragma once
#include <memory>

#include "Common/Geometry/Matrix2D.h"

namespace flx::SDF {
class Obj;
}

namespace flx::PDF {

// A rectangle by two opposite corners in any order; normalised when x1 <= x2 and y1 <= y2.
class Rect {
public:
  Rect() = default;
  Rect(double left, double bottom, double right, double top) : x1(left), y1(bottom), x2(right), y2(top) {}
  // Reads the corners and remembers the array.
  explicit Rect(SDF::Obj* array) { Attach(array); }

  // Edges count as inside.
  bool Contains(double x, double y) const;
  bool ContainsRect(const Rect& other) const;
  // Both have to be normalised. Edges count, and so does a rectangle without area.
  bool Meets(const Rect& other) const {
    return x1 <= other.x2 && other.x1 <= x2 && y1 <= other.y2 && other.y1 <= y2;
  }
  // Becomes the overlap of both. False, and all zero, when they don't meet or only touch.
  bool IntersectRect(const Rect& first, const Rect& second);
  // Both have to be normalised.
  void Unite(const Rect& other);
  void ExpandToPoint(double x, double y);
  void Inflate(double amount) { Inflate(amount, amount); }
  void Inflate(double dx, double dy);
  void Normalize();
  // Lower corner towards zero, upper corner away from zero.
  void RoundToIntegers();
  // The normalised box around the mapped corners; unchanged by the identity.
  Rect Transform(const Common::Matrix2D& matrix) const;
  // True for the same area, whatever the order of the corners.
  bool IsEqual(const Rect& other) const;

  // Reads the corners from an array of four numbers and binds to it, so that Update can write them back.
  // Null sets the corners to zero and keeps the binding.
  void Attach(SDF::Obj* array);
  // Writes the corners into the given array, which it binds to, or the bound one.
  // False when there is none or it doesn't hold four elements.
  bool Update(SDF::Obj* array = nullptr);
  // The array that it is bound to, or null.
  SDF::Obj* GetSDFObj() const { return mp_array; }
  // A new direct array of the four numbers.
  std::unique_ptr<SDF::Obj> ToSDFArray() const;

  double x1 = 0, y1 = 0, x2 = 0, y2 = 0;

private:
  SDF::Obj* mp_array = nullptr;  // the document owns it
};

// The /Matrix entry of forms, patterns and the like; the identity for null.
Common::Matrix2D ReadMatrixFromArray(const SDF::Obj* array);

}  // namespace flx::PDF
