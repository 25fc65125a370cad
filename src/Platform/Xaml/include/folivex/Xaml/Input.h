#pragma once
#include <cstdint>

#include <folivex/Xaml/Geometry.h>

namespace folivex::Xaml {
class UIElement;

enum class PointerDeviceType { e_touch, e_pen, e_mouse };
enum class PointerButton { e_none, e_left, e_middle, e_right };
enum class PointerAction {
  e_pressed,
  e_moved,
  e_released,
  // The pointer was taken away, or has left the view.
  e_cancelled
};

struct Modifiers {
  bool shift = false, control = false, alt = false;
};

enum class Key {
  // Any key that the layer has no use for.
  e_other,
  e_left,
  e_right,
  e_up,
  e_down,
  e_page_up,
  e_page_down,
  e_home,
  e_end,
  e_space,
  e_plus,
  e_minus
};

// What a host passes on, in device pixels.
struct PointerInput {
  PointerAction action = PointerAction::e_moved;
  PointerDeviceType device = PointerDeviceType::e_mouse;
  // Tells fingers apart.
  std::int64_t id = 0;
  // The one that was pressed or released.
  PointerButton button = PointerButton::e_none;
  double x = 0, y = 0;
};

struct WheelInput {
  double x = 0, y = 0;
  // Towards the right, and towards the end of the document. Touch pads send fractions.
  double notches_x = 0, notches_y = 0;
  Modifiers modifiers;
};

// Goes from the element under the pointer up to the root.
struct RoutedEventArgs {
  // In DIPs of the root.
  Point position;
  PointerDeviceType device = PointerDeviceType::e_mouse;
  // Hides the event from the handlers that are still to come.
  bool handled = false;

  // In DIPs of that element.
  Point GetPosition(UIElement& element) const;
};

struct PointerRoutedEventArgs : RoutedEventArgs {
  std::int64_t id = 0;
  PointerButton button = PointerButton::e_none;
  // For the wheel only.
  double notches_x = 0, notches_y = 0;
  Modifiers modifiers;
};

// A press that ended near where it began.
struct TappedRoutedEventArgs : RoutedEventArgs {};

}  // namespace folivex::Xaml
