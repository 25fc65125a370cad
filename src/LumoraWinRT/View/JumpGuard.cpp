/*
 * Arms and clears a guard whose timer has an interval of 1250 ms; arming clears first, so nothing
 * of an earlier press remains.
 */
#include "LumoraWinRT/View/JumpGuard.h"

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

}  // namespace folivex::Internal
