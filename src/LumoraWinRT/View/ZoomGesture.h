#pragma once
#include <folivex/Runtime/Dispatcher.h>

namespace folivex::Internal {

// The user magnifies the scroll viewer, not the engine. Shortly after the last change the zoom goes to the
// engine, and the viewer returns to 1 when the first tile of the new zoom is there.
class ZoomGesture {
public:
  enum class State {
    e_idle,
    // The viewer's factor changes.
    e_zooming,
    // The engine has the new zoom, but not drawn it yet.
    e_pending
  };

  ZoomGesture();

  State GetState() const { return m_state; }
  // New tiles have to wait until the gesture is over.
  bool HoldsTiles() const { return m_state == State::e_zooming; }
  void SetState(State state) { m_state = state; }
  // That part of the viewer's factor which the engine has.
  double GetCommittedFactor() const { return m_committed_factor; }
  void SetCommittedFactor(double factor) { m_committed_factor = factor; }
  // Ticks when the zoom goes to the engine.
  const Ref<DispatcherTimer>& GetTimer() const { return m_timer; }

private:
  State m_state = State::e_idle;
  double m_committed_factor = 1;
  Ref<DispatcherTimer> m_timer;
};

}  // namespace folivex::Internal
