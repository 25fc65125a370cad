/*
 * Does the arithmetic of rectangles whose corners may come in either order, and moves them between
 * four doubles and a PDF array. Containment of rectangles, overlap and equality are worked out on
 * normalised copies, while Inflate and RoundToIntegers normalise the object itself. Attach stores
 * the pointer to the array, and a later Update without an argument writes to that array.
 */
#include "PDF/Base/Rect.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Common/Numbers.h"
#include "SDF/Array.h"

namespace flx::PDF {
namespace {

Rect Normalized(Rect rect) {
  rect.Normalize();
  return rect;
}

bool Between(double value, double one, double other) {
  return other > one ? one <= value && value <= other : other <= value && value <= one;
}

// The references pick whichever variable holds the smaller value, so a reversed pair stays
// reversed: 10 and 2 with the value 12 become 12 and 2.
void Expand(double& one, double& other, double value) {
  double& low = other >= one ? one : other;
  double& high = other >= one ? other : one;
  if (value > high) {
    high = value;
  } else if (value < low) {
    low = value;
  }
}

}  // namespace

bool Rect::Contains(double x, double y) const { return Between(x, x1, x2) && Between(y, y1, y2); }

bool Rect::ContainsRect(const Rect& other) const {
  const Rect outer = Normalized(*this);
  const Rect inner = Normalized(other);
  return inner.x1 >= outer.x1 && outer.x2 >= inner.x2 && inner.y1 >= outer.y1 && outer.y2 >= inner.y2;
}

bool Rect::IntersectRect(const Rect& first, const Rect& second) {
  // Both copies are taken before the first write, so either argument may be this rectangle.
  const Rect a = Normalized(first);
  const Rect b = Normalized(second);
  x1 = std::max(a.x1, b.x1);
  y1 = std::max(a.y1, b.y1);
  x2 = std::min(a.x2, b.x2);
  y2 = std::min(a.y2, b.y2);
  if (x1 < x2 && y1 < y2) return true;
  x1 = y1 = x2 = y2 = 0;
  return false;
}

void Rect::Unite(const Rect& other) {
  x1 = std::min(x1, other.x1);
  y1 = std::min(y1, other.y1);
  x2 = std::max(x2, other.x2);
  y2 = std::max(y2, other.y2);
}

void Rect::ExpandToPoint(double x, double y) {
  Expand(x1, x2, x);
  Expand(y1, y2, y);
}

void Rect::Inflate(double dx, double dy) {
  // Without this, reversed corners would move towards each other. 10 and 2 with an amount of 1
  // become 1 and 11.
  Normalize();
  x1 -= dx;
  y1 -= dy;
  x2 += dx;
  y2 += dy;
}

void Rect::Normalize() {
  if (x1 > x2) std::swap(x1, x2);
  if (y1 > y2) std::swap(y1, y2);
}

void Rect::RoundToIntegers() {
  const auto away_from_zero = [](double value) { return value < 0 ? std::floor(value) : std::ceil(value); };
  // Has to come first, because the lower and the upper corner round by different rules: 2.2 and
  // 1.7 become 1 and 3.
  Normalize();
  x1 = std::trunc(x1);
  y1 = std::trunc(y1);
  x2 = away_from_zero(x2);
  y2 = away_from_zero(y2);
}

Rect Rect::Transform(const Common::Matrix2D& matrix) const {
  // Built from the four numbers, so even the identity gives a result that isn't bound to the
  // array.
  if (matrix.IsIdentity()) return {x1, y1, x2, y2};
  double x[] = {x1, x1, x2, x2};
  double y[] = {y1, y2, y1, y2};
  for (int corner = 0; corner < 4; ++corner) matrix.Map(x[corner], y[corner]);
  const auto [left, right] = std::minmax_element(x, x + 4);
  const auto [bottom, top] = std::minmax_element(y, y + 4);
  return {*left, *bottom, *right, *top};
}

bool Rect::IsEqual(const Rect& other) const {
  const Rect a = Normalized(*this);
  const Rect b = Normalized(other);
  return Common::AlmostEqual(a.x1, b.x1) && Common::AlmostEqual(a.y1, b.y1) &&
         Common::AlmostEqual(a.x2, b.x2) && Common::AlmostEqual(a.y2, b.y2);
}

void Rect::Attach(SDF::Obj* array) {
  if (!array) {
    x1 = y1 = x2 = y2 = 0;
    return;
  }
  // All four numbers are read before a corner changes, so an exception on the way would leave the
  // rectangle and its binding as they were.
  double corners[4];
  for (std::size_t i = 0; i < 4; ++i) corners[i] = array->GetAt(i)->GetNumber();
  x1 = corners[0], y1 = corners[1], x2 = corners[2], y2 = corners[3];
  mp_array = array;
}

bool Rect::Update(SDF::Obj* array) {
  if (!array) array = mp_array;
  if (!array || !array->IsArray() || array->Size() != 4) return false;
  const double corners[] = {x1, y1, x2, y2};
  for (std::size_t i = 0; i < 4; ++i) array->GetAt(i)->SetNumber(corners[i]);
  mp_array = array;
  return true;
}

std::unique_ptr<SDF::Obj> Rect::ToSDFArray() const {
  auto array = std::make_unique<SDF::Array>(4);
  for (double corner : {x1, y1, x2, y2}) array->PushBackNumber(corner);
  return array;
}

Common::Matrix2D ReadMatrixFromArray(const SDF::Obj* array) {
  if (!array) return {};
  double numbers[6];
  for (std::size_t i = 0; i < 6; ++i) numbers[i] = array->GetAt(i)->GetNumber();
  return {numbers[0], numbers[1], numbers[2], numbers[3], numbers[4], numbers[5]};
}

}  // namespace flx::PDF
