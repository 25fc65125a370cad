/*
 * Notes each press, and lets only a touch start a swipe.
 */
#include "LumoraWinRT/View/Gestures/SwipeTracker.h"

namespace folivex::Internal {

void SwipeTracker::OnPressed(bool is_touch) {
  m_is_pressed = true;
  m_is_active |= is_touch;
}

}  // namespace folivex::Internal
