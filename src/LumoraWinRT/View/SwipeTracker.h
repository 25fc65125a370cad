#pragma once

namespace folivex::Internal {

// Follows a finger that turns the pages of the flip view.
class SwipeTracker {
public:
  void OnPressed(bool is_touch);
  // After another item was selected.
  void OnSelectionChanged() { m_is_pressed = false; }
  // Whether the tap belongs to a press that hasn't turned a page.
  bool IsPressed() const { return m_is_pressed; }

private:
  bool m_is_pressed = false;
};

}  // namespace folivex::Internal
