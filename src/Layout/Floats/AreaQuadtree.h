#pragma once
#include <algorithm>
#include <span>
#include <vector>

#include "Layout/Base/Units.h"

namespace flx::Layout {

// Rectangles on a page, to ask whether others touch them. A page has so few that no index is faster than a
// list.
class AreaQuadtree {
public:
  // What lies outside the size is cut off.
  void Reset(Point size) {
    m_size = size;
    m_areas.clear();
  }
  void Insert(const Rect& rect) {
    if (const Rect area = Clip(rect); !IsEmpty(area)) m_areas.push_back(area);
  }
  // Touching edges don't count.
  bool Intersects(const Rect& rect) const {
    const Rect area = Clip(rect);
    return !IsEmpty(area) && std::any_of(m_areas.begin(), m_areas.end(),
                                         [&](const Rect& other) { return Overlap(area, other); });
  }
  std::span<const Rect> GetAreas() const { return m_areas; }

  static bool Overlap(const Rect& a, const Rect& b) {
    return a.x + a.width > b.x && a.x < b.x + b.width && a.y + a.height > b.y && a.y < b.y + b.height;
  }

private:
  static bool IsEmpty(const Rect& rect) { return rect.width <= 0 || rect.height <= 0; }
  Rect Clip(const Rect& rect) const {
    const std::int32_t x = std::max(rect.x, 0), y = std::max(rect.y, 0);
    return {x, y, std::min(rect.x + rect.width, m_size.x) - x, std::min(rect.y + rect.height, m_size.y) - y};
  }

  Point m_size;
  std::vector<Rect> m_areas;
};

}  // namespace flx::Layout
