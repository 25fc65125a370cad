/*
 * Marks a press, which lasts until another item is selected.
 */
#include "LumoraWinRT/View/SwipeTracker.h"

namespace folivex::Internal {

void SwipeTracker::OnPressed(bool /*is_touch*/) { m_is_pressed = true; }

}  // namespace folivex::Internal
