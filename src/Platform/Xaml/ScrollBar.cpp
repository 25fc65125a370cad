/*
 * Draws a track with a thumb and turns presses, drags and wheel notches into a value. Input ends
 * in SetValue, which limits the value, moves the thumb and then raises ValueChanged. GetThumb
 * derives the thumb's place from value, maximum and viewport size; PlaceThumb applies it, both
 * after a layout and between layouts. The indicator mode decides on width, visibility and input.
 */
#include "Platform/Xaml/ScrollBar.h"

#include <algorithm>
#include <utility>

namespace folivex::Xaml {

namespace {

constexpr double s_touch_width = 4, s_shortest_thumb = 24;
constexpr Color s_thumb_color = {255, 150, 150, 150};
constexpr Color s_pressed_color = {255, 96, 96, 96};

}  // namespace

ScrollBar::ScrollBar()
    : m_grid(Make<GridImpl>()), m_track(Make<RectangleImpl>()), m_thumb(Make<RectangleImpl>()) {
  // Dragging it must not pan what lies around it.
  SetManipulationMode(ManipulationModes::e_none);
  m_track->SetFill(SolidColorBrush::New(s_track_color));
  m_thumb->SetFill(SolidColorBrush::New(s_thumb_color));
  const Ref<GridImpl> outer_grid = Make<GridImpl>();
  // The track goes in first so that the thumb is painted over it; without rows or columns both
  // share one cell.
  m_grid->Append(m_track);
  m_grid->Append(m_thumb);
  outer_grid->Append(m_grid);
  AddChild(outer_grid);
}

void ScrollBar::SetValue(double value) {
  value = std::clamp(value, 0.0, m_maximum);
  // An unchanged value raises nothing, so a listener that sets the value it was given causes no
  // loop.
  if (std::exchange(m_value, value) == value) return;
  PlaceThumb();
  ValueChanged.Raise(value);
}

void ScrollBar::SetMaximum(double maximum) {
  maximum = std::max(maximum, 0.0);
  if (std::exchange(m_maximum, maximum) == maximum) return;
  PlaceThumb();
  // Limits the value to the new maximum: 80 under a maximum lowered to 50 becomes 50 and raises
  // ValueChanged. A value that still fits returns early, which is why the thumb is placed above.
  SetValue(m_value);
}

void ScrollBar::SetViewportSize(double size) {
  size = std::max(size, 0.0);
  if (std::exchange(m_viewport_size, size) != size) PlaceThumb();
}

void ScrollBar::SetOrientation(Orientation orientation) {
  m_orientation = orientation;
  InvalidateLayout();
}

void ScrollBar::SetIndicatorMode(ScrollingIndicatorMode mode) {
  if (std::exchange(m_indicator_mode, mode) == mode) return;
  m_track->SetOpacity(mode == ScrollingIndicatorMode::e_mouse ? 1 : 0);
  m_thumb->SetOpacity(mode == ScrollingIndicatorMode::e_none ? 0 : 1);
  m_grid->SetIsHitTestVisible(mode == ScrollingIndicatorMode::e_mouse);
  InvalidateLayout();
}

bool ScrollBar::IsHit(const Point& point) {
  return m_indicator_mode == ScrollingIndicatorMode::e_mouse && IsInside(point);
}

Size ScrollBar::Measure(const Size& available) {
  Element::Measure(available);
  const double width = m_indicator_mode == ScrollingIndicatorMode::e_touch ? s_touch_width : s_bar_width;
  return m_orientation == Orientation::e_vertical ? Size{width, s_shortest_thumb}
                                                  : Size{s_shortest_thumb, width};
}

void ScrollBar::Arrange(const Size& size) {
  // The thin one keeps to the outer edge.
  const double width = m_indicator_mode == ScrollingIndicatorMode::e_touch ? s_touch_width : s_bar_width;
  const Rect box =
      m_orientation == Orientation::e_vertical
          ? Rect{std::max(0.0, size.width - width), 0, std::min(size.width, width), size.height}
          : Rect{0, std::max(0.0, size.height - width), size.width, std::min(size.height, width)};
  for (const Ref<Element>& child : m_children) ArrangeChild(*child, box);
  // Must follow the children's layout: the grid gives the thumb its whole cell, and PlaceThumb
  // reads the grid's new size.
  PlaceThumb();
}

// A track of 200 with a viewport of 100 and a maximum of 300 gives a quarter, 50; at value 150 it
// starts at 75. Short thumbs are raised to 24, but never beyond the track. With nothing to scroll
// the thumb fills it.
ScrollBar::Thumb ScrollBar::GetThumb() {
  const double track = m_orientation == Orientation::e_vertical ? GetActualHeight() : GetActualWidth();
  const double whole = m_maximum + m_viewport_size;
  const double share = whole > 0 ? m_viewport_size / whole : 1;
  const double length = std::min(track, std::max(track * share, s_shortest_thumb));
  const double start = m_maximum > 0 ? (track - length) * m_value / m_maximum : 0;
  return {start, length, track};
}

// Arranges the thumb directly, so a new value needs no layout pass.
void ScrollBar::PlaceThumb() {
  const Thumb thumb = GetThumb();
  const bool is_vertical = m_orientation == Orientation::e_vertical;
  const double width = is_vertical ? m_grid->GetActualWidth() : m_grid->GetActualHeight();
  ArrangeChild(*m_thumb, is_vertical ? Rect{0, thumb.start, width, thumb.length}
                                     : Rect{thumb.start, 0, thumb.length, width});
  InvalidateScene();
}

void ScrollBar::OnPointer(PointerAction action, PointerRoutedEventArgs& args) {
  const Point point = args.GetPosition(*this);
  const double place = m_orientation == Orientation::e_vertical ? point.y : point.x;
  const Thumb thumb = GetThumb();
  if (action == PointerAction::e_pressed) {
    if (args.device == PointerDeviceType::e_mouse && args.button != PointerButton::e_left) return;
    args.handled = true;
    if (place >= thumb.start && place < thumb.start + thumb.length) {
      m_is_dragged = true;
      // Kept so that the thumb doesn't jump to the pointer on the first move.
      m_grip = place - thumb.start;
      m_thumb->SetFill(SolidColorBrush::New(s_pressed_color));
      Pressed.Raise(true);
    } else {
      // A press beside the thumb moves one large step and starts no drag.
      SetValue(m_value + (place < thumb.start ? -m_large_change : m_large_change));
    }
  } else if (m_is_dragged) {
    args.handled = true;
    if (action == PointerAction::e_moved) {
      const double room = thumb.track - thumb.length;
      // The inverse of the start in GetThumb: with a room of 150, a maximum of 300, a grip of 10
      // and the pointer at 85, the value is 150. Without room there is nothing to divide by.
      if (room > 0) SetValue((place - m_grip) / room * m_maximum);
      return;
    }
    // Anything but a press or a move ends the drag.
    m_is_dragged = false;
    m_thumb->SetFill(SolidColorBrush::New(s_thumb_color));
    Pressed.Raise(false);
  }
}

void ScrollBar::OnPointerWheelChanged(PointerRoutedEventArgs& args) {
  // Left unhandled so that a viewer around the bar can zoom.
  if (args.modifiers.control) return;
  const double notches = args.notches_y != 0 ? args.notches_y : args.notches_x;
  SetValue(m_value + notches * m_small_change);
  args.handled = true;
}

}  // namespace folivex::Xaml
