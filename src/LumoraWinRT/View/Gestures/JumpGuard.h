#pragma once
#include <folivex/Runtime/Dispatcher.h>
#include <folivex/Xaml/ScrollViewer.h>

namespace folivex::Internal {

// Tells when the view jumps after a press although nobody scrolled, which then isn't passed on. That happens
// where a finger meets a view that can't be magnified.
class JumpGuard {
public:
  JumpGuard();

  // With the vertical offset at the press.
  void Arm(double offset);
  void Clear();
  // Before each change of the view.
  void OnViewChanging(bool is_inertial);
  // Whether the change counts.
  bool Allows(Xaml::ScrollViewer& viewer, bool is_final);
  // Its tick ends the guard.
  const Ref<DispatcherTimer>& GetTimer() const { return m_timer; }

private:
  bool m_is_armed = false, m_is_suppressing = false, m_has_seen_inertia = false;
  double m_offset = 0;
  Ref<DispatcherTimer> m_timer;
};

}  // namespace folivex::Internal
