/*
 * Works out which stretch of a tall document the canvas shows.
 */
#include "LumoraWinRT/View/TallWindow.h"

#include <algorithm>

namespace folivex::Internal {

void TallWindow::Reset(double document_height, double position) {
  constexpr double slide_start = 1'600'000, distance = 1'000'000;
  m_range = std::max(document_height - s_max_height, 0.0);
  // With a height of 5,000,000 and a position of 1,700,000, the range is 3,000,000 and the offset
  // 700,000, so the position lands at 1,000,000 on the canvas.
  m_offset = position > slide_start ? std::min(position - distance, m_range) : 0;
}

}  // namespace folivex::Internal
