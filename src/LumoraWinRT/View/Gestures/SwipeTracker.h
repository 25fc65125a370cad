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

  // A finger may be moving the items.
  bool IsActive() const { return m_is_active; }
  // The engine has gone on to another page, although the old one is still selected and partly in sight.
  void SetHasTurned() { m_has_turned = true; }
  bool HasTurned() const { return m_has_turned; }
  // The items rest.
  void End() { m_is_active = m_has_turned = false; }

private:
  bool m_is_pressed = false, m_is_active = false, m_has_turned = false;
};

}  // namespace folivex::Internal
