#pragma once
#include <algorithm>
#include <cmath>
#include <cstddef>
#include <vector>

#include "Common/Geometry/Geometry.h"
#include "PDF/Base/Rect.h"

namespace flx::PDF {

// Points of a page by their places. There may be a hundred thousand of them, and as many questions.
class PlaceIndex {
public:
  template <class GetPoint>
  PlaceIndex(std::size_t count, const GetPoint& get_point) {
    m_places.reserve(count);
    for (std::size_t i = 0; i < count; ++i) {
      const Common::Point point = get_point(i);
      if (std::isfinite(point.x) && std::isfinite(point.y)) m_places.push_back({GetRow(point.y), point.x, i});
    }
    std::sort(m_places.begin(), m_places.end());
  }

  // Goes on to others a little above and below the box.
  template <class Use>
  void ForEachNear(const Rect& box, const Use& use) const {
    const double last_row = GetRow(std::max(box.y1, box.y2));
    const auto [left, right] = std::minmax({box.x1, box.x2});
    auto place = Find(GetRow(std::min(box.y1, box.y2)), left);
    while (place != m_places.end() && place->row <= last_row) {
      if (place->x < left) {
        place = Find(place->row, left);
      } else if (place->x > right) {
        place = Find(std::nextafter(place->row, INFINITY), left);
      } else {
        use(place->index);
        ++place;
      }
    }
  }

private:
  struct Place {
    auto operator<=>(const Place&) const = default;
    double row, x;
    std::size_t index;
  };

  // Of about a line of small print.
  static double GetRow(double y) { return std::floor(y / 8); }
  std::vector<Place>::const_iterator Find(double row, double x) const {
    return std::lower_bound(m_places.begin(), m_places.end(), Place{row, x, 0});
  }

  std::vector<Place> m_places;
};

}  // namespace flx::PDF
