#pragma once
#include <cstdint>

#include "Common/Geometry/Geometry.h"
#include "Layout/Base/Units.h"

namespace flx::PDF {

// The current point of a laid-out page, in layout units from its top left corner. Whole numbers, so that
// outlines end exactly where they began.
struct FlowPen {
  void MoveBy(Layout::Point offset) {
    x += offset.x;
    y += offset.y;
  }
  // A point at this offset from the pen, in points from the page's lower left corner.
  Common::Point GetPoint(Layout::Point offset = {}) const {
    constexpr double units_per_point = 40;
    return {static_cast<double>(x + offset.x) / units_per_point,
            static_cast<double>(page_height - y - offset.y) / units_per_point};
  }

  std::int64_t x = 0, y = 0;
  std::int64_t page_height = 0;
};

}  // namespace flx::PDF
