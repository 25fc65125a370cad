/*
 * Turns raw pointer, wheel and key input into events on elements and into drags, pinches and taps.
 * A press opens a contact, which keeps its target until it is lifted, and may join the one gesture
 * that the router runs at a time. Moves go to the handlers first and then drive the gesture's
 * scroll viewer and flip view; the last contact to leave the gesture ends it. Handlers can send
 * input themselves and so change the contacts, which is why contacts are looked up again after
 * events. Elements are held weakly between inputs.
 */
#include "Platform/Xaml/InputRouter.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Platform/Xaml/FlipView.h"
#include "Platform/Xaml/XamlRootImpl.h"

namespace folivex::Xaml {

namespace {

// A pointer that stays as near as this to where it was pressed is meant to tap.
constexpr double s_tap_distance = 8;

double GetDistance(const Point& left, const Point& right) {
  return std::hypot(left.x - right.x, left.y - right.y);
}

// Runs from the element outwards to the root, and is empty for null. The references keep the
// elements alive and the path fixed, even if a handler takes some of them out of the tree.
std::vector<Ref<Element>> GetRoute(const Ref<Element>& from) {
  std::vector<Ref<Element>> route;
  for (Element* element = from.get(); element; element = element->GetParentElement())
    route.push_back(RefTo(element));
  return route;
}

// An element counts as around itself; a null inner gives false.
bool IsAround(const Element& outer, const Element* inner) {
  while (inner && inner != &outer) inner = inner->GetParentElement();
  return inner;
}

// Keys have no focus that could get lost: they go to the viewer in front.
ScrollViewerImpl* FindKeyViewer(Element& element) {
  // This rules out everything inside the element too.
  if (element.GetVisibility() == Visibility::e_collapsed || !element.GetIsHitTestVisible()) return nullptr;
  auto* viewer = dynamic_cast<ScrollViewerImpl*>(&element);
  // A viewer that is a tab stop wins over the viewers inside it.
  if (viewer && viewer->GetIsTabStop()) return viewer;
  const std::vector<Element*> order = element.GetPaintOrder();
  // What is painted last lies in front, so the search goes backwards.
  for (auto child = order.rbegin(); child != order.rend(); ++child)
    if (ScrollViewerImpl* found = FindKeyViewer(**child)) return found;
  return nullptr;
}

}  // namespace

void InputRouter::Bubble(const std::shared_ptr<Element>& from, PointerAction action,
                         PointerRoutedEventArgs& args) {
  for (const Ref<Element>& element : GetRoute(Ref<Element>(from))) {
    if (action == PointerAction::e_pressed) element->AnyPointerPressed.Raise(args);
    // Goes on rather than stopping, because AnyPointerPressed is still due on the outer elements.
    if (args.handled) continue;
    // Indexed by the action, so the order here must follow the values of PointerAction.
    const Event<PointerRoutedEventArgs&>* const events[] = {&element->PointerPressed, &element->PointerMoved,
                                                            &element->PointerReleased,
                                                            &element->PointerCanceled};
    events[static_cast<int>(action)]->Raise(args);
    if (!args.handled) element->OnPointer(action, args);
  }
}

InputRouter::Targets InputRouter::FindTargets(const std::shared_ptr<Element>& hit) {
  Targets targets;
  for (Element* element = hit.get(); element; element = element->GetParentElement()) {
    // An element that handles manipulation itself cuts off what lies further out, but targets
    // found further in remain.
    if (element->GetManipulationMode() != ManipulationModes::e_system) break;
    const Ref<Element> self = RefTo(element);
    if (auto flip_view = self.As<FlipView>()) {
      targets.flip_view = flip_view;
      // The viewer that holds the items moves with the flip view alone.
      if (targets.viewer == flip_view->GetHost()) targets.viewer = nullptr;
      break;
    }
    // The innermost viewer stays; the walk goes on just to find a flip view around it.
    if (!targets.viewer) targets.viewer = self.As<ScrollViewerImpl>();
  }
  return targets;
}

// The result points into m_contacts, so adding or erasing a contact makes it invalid.
InputRouter::Contact* InputRouter::Find(const PointerInput& input) {
  const auto found = std::find_if(m_contacts.begin(), m_contacts.end(), [&](const Contact& contact) {
    return contact.device == input.device && contact.id == input.id;
  });
  return found == m_contacts.end() ? nullptr : &*found;
}

// Compares addresses, so a contact already moved out of m_contacts, as in Lift, can be passed too.
InputRouter::Contact* InputRouter::FindOther(const Contact& contact) {
  for (Contact& other : m_contacts)
    if (&other != &contact && other.is_in_gesture) return &other;
  return nullptr;
}

void InputRouter::SendPointer(const PointerInput& input) {
  PointerRoutedEventArgs args;
  // Everything after this works in the root's units: 300 at a scale of 1.5 becomes 200.
  args.position = {input.x / m_root.GetScale(), input.y / m_root.GetScale()};
  args.device = input.device;
  args.id = input.id;
  args.button = input.button;
  switch (input.action) {
    case PointerAction::e_pressed:
      return Press(input, args);
    case PointerAction::e_moved:
      return Move(input, args);
    case PointerAction::e_released:
    case PointerAction::e_cancelled:
      return Lift(input, args);
  }
}

void InputRouter::Press(const PointerInput& input, PointerRoutedEventArgs& args) {
  // Another button of a pointer that is already down opens no second contact; its press goes to
  // the first one's target.
  if (const Contact* contact = Find(input)) return Bubble(contact->target.lock(), input.action, args);
  const Ref<Element> hit = m_root.HitTest(args.position);
  Contact contact = {input.device, input.id, input.button, hit, args.position, args.position, false, {}};
  contact.samples.push_back({GetThreadTime(), args.position});
  // Stored before the handlers run, so input they send for this pointer finds its contact.
  m_contacts.push_back(std::move(contact));
  Bubble(hit, input.action, args);
  // Handlers may have sent other input.
  Contact* pressed = Find(input);
  if (pressed && (input.device != PointerDeviceType::e_mouse || input.button == PointerButton::e_left))
    JoinGesture(*pressed, hit);
}

void InputRouter::JoinGesture(Contact& contact, const std::shared_ptr<Element>& hit) {
  const Targets targets = FindTargets(hit);
  if (!targets.viewer && !targets.flip_view) return;
  if (const Contact* other = FindOther(contact)) {
    const bool is_third = std::any_of(m_contacts.begin(), m_contacts.end(), [&](const Contact& known) {
      return &known != other && known.is_in_gesture;
    });
    // A gesture takes two contacts at most, and the second must have found the same viewer. One
    // that is turned away still gets its pointer events.
    if (is_third || targets.viewer != m_viewer.lock()) return;
  } else {
    m_viewer = targets.viewer;
    m_flip_view = targets.flip_view;
    if (targets.viewer) targets.viewer->StopMotion();
  }
  contact.is_in_gesture = true;
}

void InputRouter::Move(const PointerInput& input, PointerRoutedEventArgs& args) {
  const Contact* contact = Find(input);
  // While pressed, a pointer keeps sending to the element it went down on, wherever it is now.
  const Ref<Element> target(contact ? contact->target.lock() : m_root.HitTest(args.position));
  if (!contact && input.device == PointerDeviceType::e_mouse) {
    std::shared_ptr<FlipView> flip_view;
    // The route starts innermost, so the nearest flip view is taken.
    for (const Ref<Element>& element : GetRoute(target))
      if (!flip_view) flip_view = element.As<FlipView>();
    Hover(flip_view);
  }
  Bubble(target, input.action, args);
  // The drag goes on even if a handler has marked the move as handled.
  Contact* moved = Find(input);
  if (moved && moved->is_in_gesture) Drag(*moved, args.position);
}

void InputRouter::Hover(const std::shared_ptr<FlipView>& flip_view) {
  const std::shared_ptr<FlipView> old_flip_view = m_hovered_flip_view.lock();
  if (old_flip_view == flip_view) return;
  m_hovered_flip_view = flip_view;
  if (old_flip_view) old_flip_view->SetIsHovered(false);
  if (flip_view) flip_view->SetIsHovered(true);
}

void InputRouter::Lift(const PointerInput& input, PointerRoutedEventArgs& args) {
  const bool is_released = input.action == PointerAction::e_released;
  Contact* contact = Find(input);
  if (!contact) {
    // The mouse has left the view.
    if (!is_released && input.device == PointerDeviceType::e_mouse) Hover(nullptr);
    return;
  }
  // With left pressed first and then right, letting go of right ends up here and the contact stays
  // until left is released.
  if (is_released && contact->button != input.button)
    return Bubble(contact->target.lock(), input.action, args);
  // Brings the view to the final place, which may differ from that of the last move.
  if (is_released && contact->is_in_gesture) Drag(*contact, args.position);
  // Taken out before events are raised, so handlers find the pointer already up.
  Contact lifted = std::move(*contact);
  m_contacts.erase(m_contacts.begin() + (contact - m_contacts.data()));

  // Must be worked out before EndGesture, which clears m_is_dragging. A release 3 across and 4
  // down from the press is 5 away and taps; 6 and 8 make 10 and don't.
  const bool is_tap = is_released && !m_is_dragging &&
                      GetDistance(lifted.press, args.position) <= s_tap_distance &&
                      (input.device != PointerDeviceType::e_mouse || input.button == PointerButton::e_left);
  // While another contact is still in the gesture it simply goes on. A cancelled pointer leaves no
  // speed behind.
  if (lifted.is_in_gesture && !FindOther(lifted)) EndGesture(is_released ? GetSpeed(lifted) : Point());
  const Ref<Element> target(lifted.target.lock());
  Bubble(target, input.action, args);
  if (!is_tap) return;
  TappedRoutedEventArgs tap;
  tap.position = args.position;
  tap.device = args.device;
  for (const Ref<Element>& element : GetRoute(target))
    if (!tap.handled) element->Tapped.Raise(tap);
}

// Gives units per second over the samples of the last 100 ms. If the first of them is 80 ms old
// and the last lies 40 further right, x is 500. Time counts up to now, not to the last sample, so
// resting before the release lowers the speed.
Point InputRouter::GetSpeed(const Contact& contact) const {
  constexpr auto memory = std::chrono::milliseconds(100);
  const Time now = GetThreadTime();
  const auto first = std::find_if(contact.samples.begin(), contact.samples.end(),
                                  [&](const Sample& sample) { return now - sample.time <= memory; });
  // Nothing recent: the finger has rested, or Pinch has cleared the samples.
  if (first == contact.samples.end()) return {};
  const Sample& last = contact.samples.back();
  const double time = std::chrono::duration<double>(now - first->time).count();
  // So short a time would blow up the quotient, and a lone sample taken just now has no span at
  // all.
  if (time < 0.001) return {};
  return {(last.place.x - first->place.x) / time, (last.place.y - first->place.y) / time};
}

void InputRouter::FollowViewer(const Contact& contact) {
  const std::shared_ptr<ScrollViewerImpl> viewer = m_viewer.lock();
  // Looks again at the place of the press, since the elements there may have changed since.
  const Targets targets = FindTargets(m_root.HitTest(contact.press));
  if (!targets.viewer || targets.viewer == viewer) return;
  // If one viewer lies within the other, the gesture stays where it is.
  if (viewer && (IsAround(*viewer, targets.viewer.get()) || IsAround(*targets.viewer, viewer.get()))) return;
  // The old viewer and flip view are let go without speed before the new ones take over.
  if (viewer) viewer->EndGesture({});
  const std::shared_ptr<FlipView> flip_view = m_flip_view.lock();
  if (flip_view && flip_view != targets.flip_view) flip_view->EndDrag(0);
  m_viewer = targets.viewer;
  m_flip_view = targets.flip_view;
}

void InputRouter::Drag(Contact& contact, const Point& place) {
  Contact* other = FindOther(contact);
  // Leaves contact.last at the press, so the first real step makes up for the wait: pressed at
  // 100, 105 does nothing and 110 moves by 10. A second finger does away with the wait.
  if (!m_is_dragging && !other && GetDistance(contact.press, place) <= s_tap_distance) return;
  if (contact.last == place) return;
  // The direction is settled once, as the drag starts: 9 across and 4 down is sideways, equal
  // distances are not.
  if (!std::exchange(m_is_dragging, true))
    m_is_sideways = std::abs(place.x - contact.press.x) > std::abs(place.y - contact.press.y);
  FollowViewer(contact);
  if (other) return Pinch(contact, *other, place);
  const Point last = std::exchange(contact.last, place);
  contact.samples.push_back({GetThreadTime(), place});
  // The 65th sample drops the oldest 32 and leaves 33, so a long drag can't grow the list without
  // end.
  if (contact.samples.size() > 64)
    contact.samples.erase(contact.samples.begin(), contact.samples.begin() + 32);
  MoveView({place.x - last.x, place.y - last.y});
}

// Each call moves one finger while the other rests. Fingers going from 100 to 110 apart scale by
// 1.1 about their old middle; the middle itself moves half as far as the finger, hence the halved
// pan.
void InputRouter::Pinch(Contact& contact, Contact& other, const Point& place) {
  const Point last = std::exchange(contact.last, place);
  // The speed of single fingers says nothing now.
  contact.samples.clear();
  other.samples.clear();
  const Ref<ScrollViewerImpl> viewer(m_viewer.lock());
  if (!viewer) return;
  viewer->BeginGesture();
  const double old_distance = GetDistance(last, other.last), distance = GetDistance(place, other.last);
  const Point middle = {(last.x + other.last.x) / 2, (last.y + other.last.y) / 2};
  // Fingers almost on one spot would give a wild factor or a division by zero.
  if (old_distance > 1 && distance > 1)
    viewer->PinchBy(distance / old_distance, viewer->GetPointFromRoot(middle));
  viewer->PanBy({(place.x - last.x) / 2, (place.y - last.y) / 2});
}

// Each step hands on the movement that the one before returned: a flip view already drawn aside
// comes first, then the viewer, and what remains sideways goes to the flip view.
void InputRouter::MoveView(Point movement) {
  const std::shared_ptr<ScrollViewerImpl> viewer = m_viewer.lock();
  const std::shared_ptr<FlipView> flip_view = m_flip_view.lock();
  // What was drawn aside first comes back.
  if (flip_view && flip_view->IsDragged()) movement.x = flip_view->DragBy(movement.x);
  if (viewer) {
    viewer->BeginGesture();
    movement = viewer->PanBy(movement);
  }
  if (flip_view && m_is_sideways && movement.x != 0) flip_view->DragBy(movement.x);
}

void InputRouter::EndGesture(const Point& speed) {
  const std::shared_ptr<ScrollViewerImpl> viewer = m_viewer.lock();
  const std::shared_ptr<FlipView> flip_view = m_flip_view.lock();
  // The gesture's state is cleared before the viewer and flip view are called.
  const bool was_dragging = std::exchange(m_is_dragging, false);
  m_viewer.reset();
  m_flip_view.reset();
  // The contact never got past the tap distance, so neither target has been moved.
  if (!was_dragging) return;
  const bool is_flipping = flip_view && flip_view->IsDragged();
  // The viewer gets the speed with its sign turned, the flip view as it is. While the flip view is
  // drawn aside, the sideways speed goes to it alone.
  if (viewer) viewer->EndGesture({is_flipping ? 0 : -speed.x, -speed.y});
  if (flip_view) flip_view->EndDrag(speed.x);
}

void InputRouter::SendWheel(const WheelInput& input) {
  PointerRoutedEventArgs args;
  args.position = {input.x / m_root.GetScale(), input.y / m_root.GetScale()};
  args.notches_x = input.notches_x;
  args.notches_y = input.notches_y;
  args.modifiers = input.modifiers;
  // Unlike a press, nothing more is raised once the wheel is handled. An element's handlers come
  // before its own reaction, and both before its parent's.
  for (const Ref<Element>& element : GetRoute(m_root.HitTest(args.position))) {
    if (!args.handled) element->PointerWheelChanged.Raise(args);
    if (!args.handled) element->OnPointerWheelChanged(args);
  }
}

bool InputRouter::SendKey(Key key, const Modifiers& modifiers) {
  // The search below depends on the state of the tree, so pending layout is done first.
  m_root.UpdateLayout();
  Element* content = m_root.GetContentElement();
  ScrollViewerImpl* viewer = content ? FindKeyViewer(*content) : nullptr;
  if (!viewer || key == Key::e_other) return false;
  const std::vector<Ref<Element>> route = GetRoute(RefTo<Element>(viewer));
  // Asks from the viewer outwards and stops at the first element that takes the key; false means
  // that none did.
  return std::any_of(route.begin(), route.end(),
                     [&](const Ref<Element>& element) { return element->OnKey(key, modifiers); });
}

}  // namespace folivex::Xaml
