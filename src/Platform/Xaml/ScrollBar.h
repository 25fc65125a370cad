#pragma once
#include "Platform/Xaml/Panels.h"

namespace folivex::Xaml {

enum class Orientation { e_vertical, e_horizontal };
enum class ScrollingIndicatorMode { e_none = 0, e_touch = 1, e_mouse = 2 };

// The one for the mouse.
inline constexpr double s_bar_width = 12;
inline constexpr Color s_track_color = {255, 232, 232, 232};

// Shows and sets a value from 0 to a maximum.
class ScrollBar final : public Element {
public:
  ScrollBar();

  // Those with a property stay in reach.
  using Element::GetValue, Element::SetValue;
  double GetValue() const { return m_value; }
  void SetValue(double value);
  double GetMaximum() const { return m_maximum; }
  // A value beyond it becomes the maximum.
  void SetMaximum(double maximum);
  double GetViewportSize() const { return m_viewport_size; }
  void SetViewportSize(double size);
  // One notch of the wheel, and one press beside the thumb.
  void SetSmallChange(double change) { m_small_change = change; }
  void SetLargeChange(double change) { m_large_change = change; }
  Orientation GetOrientation() const { return m_orientation; }
  void SetOrientation(Orientation orientation);
  ScrollingIndicatorMode GetIndicatorMode() const { return m_indicator_mode; }
  // The thin one for touch takes no input.
  void SetIndicatorMode(ScrollingIndicatorMode mode);
  // The user holds the thumb.
  bool IsPressed() const { return m_is_dragged; }

  Size Measure(const Size& available) override;
  void Arrange(const Size& size) override;
  void OnPointer(PointerAction action, PointerRoutedEventArgs& args) override;
  void OnPointerWheelChanged(PointerRoutedEventArgs& args) override;

  // With the new value, in the call that changes it.
  Event<double> ValueChanged;
  // The thumb was taken or let go.
  Event<bool> Pressed;

protected:
  bool IsHit(const Point& point) override;

private:
  struct Thumb {
    double start = 0, length = 0, track = 0;
  };

  Thumb GetThumb();
  void PlaceThumb();

  double m_value = 0, m_maximum = 0, m_viewport_size = 0, m_small_change = 1, m_large_change = 10;
  Orientation m_orientation = Orientation::e_vertical;
  ScrollingIndicatorMode m_indicator_mode = ScrollingIndicatorMode::e_mouse;
  Ref<GridImpl> m_grid;
  Ref<RectangleImpl> m_track, m_thumb;
  bool m_is_dragged = false;
  // From the start of the thumb to the pointer.
  double m_grip = 0;
};

}  // namespace folivex::Xaml
