#pragma once
#include <chrono>
#include <memory>
#include <vector>

#include <folivex/Xaml/Input.h>

namespace folivex::Xaml {
class Element;
class FlipView;
class ScrollViewerImpl;
class XamlRootImpl;

// Brings input to the elements, and makes gestures of it.
class InputRouter {
public:
  explicit InputRouter(XamlRootImpl& root) : m_root(root) {}

  void SendPointer(const PointerInput& input);
  void SendWheel(const WheelInput& input);
  bool SendKey(Key key, const Modifiers& modifiers);

private:
  using Time = std::chrono::steady_clock::time_point;
  struct Sample {
    Time time;
    Point place;
  };
  // A finger or button that is down.
  struct Contact {
    PointerDeviceType device;
    std::int64_t id;
    PointerButton button;
    std::weak_ptr<Element> target;
    Point press;
    // Up to where it has moved the view.
    Point last;
    bool is_in_gesture = false;
    std::vector<Sample> samples;
  };
  // What a drag from some element would move.
  struct Targets {
    std::shared_ptr<ScrollViewerImpl> viewer;
    std::shared_ptr<FlipView> flip_view;
  };

  static Targets FindTargets(const std::shared_ptr<Element>& hit);
  static void Bubble(const std::shared_ptr<Element>& from, PointerAction action,
                     PointerRoutedEventArgs& args);

  Contact* Find(const PointerInput& input);
  Contact* FindOther(const Contact& contact);
  void Press(const PointerInput& input, PointerRoutedEventArgs& args);
  void Move(const PointerInput& input, PointerRoutedEventArgs& args);
  void Lift(const PointerInput& input, PointerRoutedEventArgs& args);
  void Hover(const std::shared_ptr<FlipView>& flip_view);

  void JoinGesture(Contact& contact, const std::shared_ptr<Element>& hit);
  // The viewer may have been replaced by another one in its place.
  void FollowViewer(const Contact& contact);
  void Drag(Contact& contact, const Point& place);
  void Pinch(Contact& contact, Contact& other, const Point& place);
  void MoveView(Point movement);
  void EndGesture(const Point& speed);
  Point GetSpeed(const Contact& contact) const;

  XamlRootImpl& m_root;
  std::vector<Contact> m_contacts;
  std::weak_ptr<ScrollViewerImpl> m_viewer;
  std::weak_ptr<FlipView> m_flip_view, m_hovered_flip_view;
  bool m_is_dragging = false;
  // Only such a drag turns a flip view.
  bool m_is_sideways = false;
};

}  // namespace folivex::Xaml
