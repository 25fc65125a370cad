#pragma once
#include <functional>
#include <map>

#include "Platform/Xaml/ScrollViewer.h"

namespace folivex::Xaml {
class FlipHost;

// An arrow at the side of a flip view.
class Button final : public Element {
public:
  explicit Button(int direction) : m_direction(direction) {}

  void AddToScene(SceneBuilder& scene, const SceneSpace& space) override;
  void OnPointer(PointerAction action, PointerRoutedEventArgs& args) override;

  Event<> Click;

protected:
  bool IsHit(const Point& point) override { return IsInside(point); }

private:
  const int m_direction;
};

// Shows one of many items, and lets the user turn to the next. Inside lie a Grid, in it a Border, in it a
// Grid, in it the viewer "ScrollingHost" and four buttons. The host's horizontal offset is the item's index
// plus 2.
class FlipView : public Element {
public:
  using Maker = std::function<Ref<UIElement>(int index)>;

  FlipView();

  // Drops the old items. Each new one is made when it is first needed, and then kept. The selected index is
  // -1 afterwards, and no event tells of it.
  void SetItems(int count, Maker maker);
  // The reader goes from the last item, at the right, to the first. Arrows to the sides, drags and the
  // buttons still go where they point.
  void SetIsReadBackwards(bool is_read_backwards) { m_is_read_backwards = is_read_backwards; }
  int GetItemCount() const;
  // Fails for an index that doesn't exist.
  Ref<UIElement> GetItem(int index);
  int GetSelectedIndex() const { return m_selected_index; }
  // Without an animation. The event comes within the call.
  void SetSelectedIndex(int index);
  // Null without one.
  Ref<UIElement> GetSelectedItem();

  // The viewer "ScrollingHost".
  Ref<ScrollViewerImpl> GetHost() const;

  // A drag to the side. Answers the movement that is left.
  double DragBy(double movement);
  bool IsDragged() const;
  void EndDrag(double speed);
  void SetIsHovered(bool is_hovered);

  void RaiseEvents(FrameStep step) override;
  void OnPointerWheelChanged(PointerRoutedEventArgs& args) override;
  bool OnKey(Key key, const Modifiers& modifiers) override;

  Event<> SelectionChanged;

protected:
  bool IsHit(const Point& point) override { return IsInside(point); }

private:
  void ChangeSelection(int index);
  void Turn(int step);
  void UpdateButtons();

  Ref<FlipHost> m_host;
  Ref<Button> m_previous, m_next;
  int m_selected_index = -1;
  double m_notches = 0;
  bool m_is_hovered = false, m_is_read_backwards = false;
};

}  // namespace folivex::Xaml
