#pragma once
#include <algorithm>

namespace flx::PDF {

// A box of whole pixels. The column x2 and the row y2 lie outside.
struct IntBox {
  int x1 = 0, y1 = 0, x2 = 0, y2 = 0;

  int Width() const { return x2 - x1; }
  int Height() const { return y2 - y1; }
  bool IsEmpty() const { return x1 >= x2 || y1 >= y2; }
  bool Contains(const IntBox& other) const {
    return x1 <= other.x1 && y1 <= other.y1 && x2 >= other.x2 && y2 >= other.y2;
  }
  IntBox Shifted(int dx, int dy) const { return {x1 + dx, y1 + dy, x2 + dx, y2 + dy}; }

  friend bool operator==(const IntBox&, const IntBox&) = default;
};

// Boxes that don't meet give a box without width and height.
inline IntBox Intersection(const IntBox& a, const IntBox& b) {
  const IntBox box{std::max(a.x1, b.x1), std::max(a.y1, b.y1), std::min(a.x2, b.x2), std::min(a.y2, b.y2)};
  return box.IsEmpty() ? IntBox{} : box;
}

inline IntBox Union(const IntBox& a, const IntBox& b) {
  if (a.IsEmpty()) return b;
  if (b.IsEmpty()) return a;
  return {std::min(a.x1, b.x1), std::min(a.y1, b.y1), std::max(a.x2, b.x2), std::max(a.y2, b.y2)};
}

}  // namespace flx::PDF
