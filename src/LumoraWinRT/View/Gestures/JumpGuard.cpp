/*
 * Filters the scroll changes that follow a press. Arm stores the offset, and Allows compares each
 * later offset with the last one it let through; after a leap it refuses changes until the view is
 * back, inertia has ended or a zoom limit is left. The timer starts with the first refusal and
 * stops on Clear.
 */
#include "LumoraWinRT/View/Gestures/JumpGuard.h"

#include <cmath>

namespace folivex::Internal {

JumpGuard::JumpGuard() : m_timer(DispatcherTimer::New()) {
  m_timer->SetInterval(std::chrono::milliseconds(1250));
}

void JumpGuard::Arm(double offset) {
  Clear();
  m_is_armed = true;
  m_offset = offset;
}

void JumpGuard::Clear() {
  m_is_armed = m_is_suppressing = m_has_seen_inertia = false;
  m_offset = 0;
  m_timer->Stop();
}

void JumpGuard::OnViewChanging(bool is_inertial) { m_has_seen_inertia |= m_is_suppressing && is_inertial; }

bool JumpGuard::Allows(Xaml::ScrollViewer& viewer, bool is_final) {
  if (!m_is_armed) return true;
  // In DIPs.
  constexpr double jump = 500, near = 100;
  constexpr double tolerance = 0.001;
  const double offset = viewer.GetVerticalOffset(), factor = viewer.GetZoomFactor();
  const bool cannot_grow = viewer.GetMaxZoomFactor() < 1 + tolerance;
  const bool cannot_shrink = viewer.GetMinZoomFactor() > 1 - tolerance;
  const bool has_left_limit =
      (cannot_grow && factor < 1 - tolerance) || (cannot_shrink && factor > 1 + tolerance);
  const bool has_returned = m_is_suppressing && std::abs(offset - m_offset) < near;
  if (has_left_limit || has_returned || (m_has_seen_inertia && is_final)) {
    Clear();
    return true;
  }
  if (m_is_suppressing) return false;
  // Armed at 200, a change to 750 is refused, as 550 is more than 500. A change to 600 passes and
  // becomes the new reference, so steady scrolling doesn't add up to a jump.
  if (std::abs(offset - m_offset) > jump && (cannot_grow || cannot_shrink)) {
    m_is_suppressing = true;
    m_timer->Start();
    return false;
  }
  m_offset = offset;
  return true;
}

}  // namespace folivex::Internal
