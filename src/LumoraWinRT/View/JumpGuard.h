#pragma once
#include <folivex/Runtime/Dispatcher.h>

namespace folivex::Internal {

// Tells when the view jumps after a press although nobody scrolled, which then isn't passed on.
class JumpGuard {
public:
  JumpGuard();

  // With the vertical offset at the press.
  void Arm(double offset);
  void Clear();
  // Its tick ends the guard.
  const Ref<DispatcherTimer>& GetTimer() const { return m_timer; }

private:
  bool m_is_armed = false, m_is_suppressing = false, m_has_seen_inertia = false;
  double m_offset = 0;
  Ref<DispatcherTimer> m_timer;
};

}  // namespace folivex::Internal
