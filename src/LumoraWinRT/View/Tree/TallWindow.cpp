#include "LumoraWinRT/View/Tree/TallWindow.h"

#include <algorithm>

namespace folivex::Internal {

namespace {

// On the canvas: beyond these the window moves, by as much as the step at most.
constexpr double s_first_place = 400'000, s_last_place = 1'600'000;
constexpr double s_window_step = 1'000'000;
// It isn't worth a move to gain less.
constexpr double s_least_gain = 2;

}  // namespace

void TallWindow::Reset(double document_height, double position) {
  m_range = std::max(document_height - s_max_height, 0.0);
  m_offset = position > s_last_place ? std::min(position - s_window_step, m_range) : 0;
}

void TallWindow::FollowView(double canvas_offset) {
  if (canvas_offset > s_last_place && m_range > m_offset + s_least_gain) {
    m_offset += std::min(m_range - m_offset, s_window_step);
  } else if (canvas_offset < s_first_place) {
    m_offset -= std::min(m_offset, s_window_step);
  }
}

void TallWindow::FollowJump(double position) {
  const bool is_below = position > m_offset + s_last_place && m_range > m_offset + s_least_gain;
  const bool is_above = position < m_offset + s_first_place && m_offset > 0;
  if (is_below || is_above) m_offset = std::clamp(position - s_window_step, 0.0, m_range);
}

}  // namespace folivex::Internal
