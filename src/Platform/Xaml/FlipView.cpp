/*
 * Shows one item of a list and turns to its neighbours by drag, wheel, key or button. FlipHost
 * makes the items on demand, keeps them by index and displaces the current one and its neighbours
 * by a shift, which a drag and the settling after it change. FlipView holds the selected index:
 * SetSelectedIndex moves host and selection in one call, while after a drag the host's index runs
 * ahead until the selection step of a frame takes it over.
 */
#include "Platform/Xaml/FlipView.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Platform/Xaml/Compositor.h"
#include "Platform/Xaml/XamlRootImpl.h"

namespace folivex::Xaml {

void Button::AddToScene(SceneBuilder& scene, const SceneSpace& space) {
  const double width = GetActualWidth(), height = GetActualHeight();
  scene.AddFill(space, {0, 0, width, height}, {96, 0, 0, 0});
  // A chevron of thin bars.
  constexpr int reach = 10;
  constexpr double thickness = 3;
  // Each bar is one unit high. For direction 1 the shift grows from -4.5 in the top row to 4.5 in
  // the two middle ones and falls again, so the tip points to the side the button turns to.
  for (int y = -reach; y < reach; ++y) {
    const double shift = (reach / 2.0 - std::abs(y + 0.5)) * m_direction;
    scene.AddFill(space, {width / 2 + shift - thickness / 2, height / 2 + y, thickness, 1},
                  {255, 255, 255, 255});
  }
}

// Takes press and release for itself, which keeps them from the flip view around it. A release
// outside the box is taken too, but is no click. Touches name no left button, so only the mouse is
// checked for it.
void Button::OnPointer(PointerAction action, PointerRoutedEventArgs& args) {
  if (args.device == PointerDeviceType::e_mouse && args.button != PointerButton::e_left) return;
  if (action == PointerAction::e_pressed) args.handled = true;
  if (action != PointerAction::e_released) return;
  args.handled = true;
  if (IsInside(args.GetPosition(*this))) Click.Raise();
}

// The part of a flip view that moves. It counts its offset in items.
class FlipHost final : public ScrollViewerImpl {
public:
  FlipHost() {
    SetName("ScrollingHost");
    SetIsTabStop(false);
    SetHorizontalScrollBarVisibility(ScrollBarVisibility::e_hidden);
    SetVerticalScrollBarVisibility(ScrollBarVisibility::e_hidden);
  }
  // An app may keep an item longer than the host lives, and the item points back plainly.
  ~FlipHost() override { ReleaseItems(); }

  void SetItems(int count, FlipView::Maker maker) {
    m_children.clear();
    ReleaseItems();
    const auto old_items = std::exchange(m_items, {});
    m_count = std::max(count, 0);
    m_maker = std::move(maker);
    m_index = -1;
    m_shift = 0;
    m_is_dragged = m_is_settling = false;
    InvalidateLayout();
  }
  int GetCount() const { return m_count; }

  // Makes the item on first use. When the maker fails nothing is stored, and the next call asks it
  // again. The reference points into the map and holds until SetItems.
  const Ref<Element>& GetItem(int index) {
    if (index < 0 || index >= m_count) throw Exception(E_INVALIDARG, "The flip view has no such item");
    const auto found = m_items.find(index);
    if (found != m_items.end()) return found->second;
    Ref<Element> item = ToElement(m_maker(index));
    Adopt(*item);
    item->SetIsStandby(true);
    return m_items.emplace(index, std::move(item)).first->second;
  }

  int GetIndex() const { return m_index; }
  void SetIndex(int index) {
    m_shift = 0;
    m_is_dragged = m_is_settling = false;
    if (std::exchange(m_index, index) == index) return InvalidateScene();
    m_children.clear();
    // The current item comes last among the children: with 3 items, index 0 gives 1 and 0. For
    // index -1 the neighbour 0 would pass the bounds, so the index itself is checked as well.
    for (const int near : {index - 1, index + 1, index})
      if (index >= 0 && near >= 0 && near < m_count) m_children.push_back(GetItem(near));
    InvalidateLayout();
  }
  // Another item counts as loaded now.
  void ChangeSelection(int old_index, int index) {
    if (old_index >= 0) GetItem(old_index)->SetIsStandby(true);
    if (index >= 0) GetItem(index)->SetIsStandby(false);
    InvalidateScene();
  }

  // A movement to the left is negative and raises the shift. At width 400, -100 from rest gives
  // shift 0.25 and leaves 0; then 300 to the right brings the shift back to 0 and leaves 200 for
  // the caller.
  double DragBy(double movement) {
    const double width = GetActualWidth();
    if (width <= 0 || m_index < 0) return movement;
    if (!std::exchange(m_is_dragged, true)) OweFinalEvent();
    m_is_settling = false;
    // Back to where it rests, but not beyond: there the item itself moves on.
    const double lowest = m_shift > 0 || m_index == 0 ? 0 : -1;
    const double highest = m_shift < 0 || m_index == m_count - 1 ? 0 : 1;
    const double shift = std::clamp(m_shift - movement / width, lowest, highest);
    const double rest = movement + (shift - m_shift) * width;
    m_shift = shift;
    InvalidateScene();
    return std::abs(rest) < 1e-6 ? 0 : rest;
  }
  bool IsShifted() const { return m_shift != 0; }

  // A fast release goes by its direction: shift 0.2 with speed -400 goes on to the next item,
  // shift 0.8 with speed 400 goes back. A slow one turns only past the half. DragBy never lets the
  // shift point beyond the first or last item, so the target exists.
  void EndDrag(double speed) {
    if (!std::exchange(m_is_dragged, false)) return;
    constexpr double fling_speed = 300;
    const double onward = -speed * m_shift;
    const bool is_flung = std::abs(speed) > fling_speed;
    const bool turns = is_flung ? onward > 0 : std::abs(m_shift) > 0.5;
    m_start_shift = m_shift;
    m_target = !turns ? 0 : m_shift > 0 ? 1 : -1;
    m_start = GetThreadTime();
    m_is_settling = true;
    InvalidateScene();
    RequestFrames();
  }

  Size Measure(const Size& available) override {
    for (const Ref<Element>& child : m_children) MeasureChild(*child, available);
    return {};
  }
  // All items get the same slot, and GetPlacement moves them apart. So a drag needs a new scene
  // but no new layout.
  void Arrange(const Size& size) override {
    for (const Ref<Element>& child : m_children) ArrangeChild(*child, {0, 0, size.width, size.height});
  }
  bool OnFrame(Time now) override {
    const bool is_moving = ScrollViewerImpl::OnFrame(now);
    if (!m_is_settling) return is_moving;
    constexpr double settle_time = 0.2;
    const double share = std::chrono::duration<double>(now - m_start).count() / settle_time;
    // Fast at first, then slower. After 0.1 s half the time is left, so from shift 0.2 to target 1
    // the shift is 1 - 0.8 * 0.25 = 0.8.
    const double rest = 1 - std::clamp(share, 0.0, 1.0);
    if (rest == 0) {
      // Shift 1 on this item and shift 0 on the next put everything in the same place, so nothing
      // jumps.
      SetIndex(m_index + m_target);
      return is_moving;
    }
    m_shift = m_target + (m_start_shift - m_target) * rest * rest;
    InvalidateScene();
    return true;
  }
  void OnPointerWheelChanged(PointerRoutedEventArgs&) override {}
  bool OnKey(Key, const Modifiers&) override { return false; }
  bool IsBusy() const override { return m_is_dragged || m_is_settling; }

protected:
  View GetView() const override { return {m_index < 0 ? 0 : m_index + 2 + m_shift, 0, 1}; }
  // At width 400 and shift 0.25 the current item is moved by -100, the next by 300 and the
  // previous by -500. It looks only among items already made.
  Placement GetPlacement(const Element& child) const override {
    Placement placement = ScrollViewerImpl::GetPlacement(child);
    for (int near = m_index - 1; near <= m_index + 1; ++near) {
      const auto found = m_items.find(near);
      if (found != m_items.end() && found->second.get() == &child)
        placement.x += (near - m_index - m_shift) * GetActualSize().width;
    }
    return placement;
  }

private:
  void ReleaseItems() {
    for (const auto& [index, item] : m_items) Release(*item);
  }

  int m_count = 0;
  FlipView::Maker m_maker;
  std::map<int, Ref<Element>> m_items;
  // The item at rest, or -1. It may differ from the flip view's selected index until the next
  // selection step.
  int m_index = -1;
  // How far the next item is drawn in, from -1 to 1.
  double m_shift = 0;
  bool m_is_dragged = false, m_is_settling = false;
  double m_start_shift = 0;
  int m_target = 0;
  Time m_start;
};

FlipView::FlipView() : m_host(Make<FlipHost>()), m_previous(Make<Button>(-1)), m_next(Make<Button>(1)) {
  const Ref<GridImpl> outer_grid = Make<GridImpl>(), grid = Make<GridImpl>();
  const Ref<Border> border = Make<Border>();
  grid->Append(m_host);
  // The vertical ones are never shown.
  const Ref<Button> buttons[] = {m_previous, m_next, Make<Button>(-1), Make<Button>(1)};
  // All four start collapsed. UpdateButtons deals only with the two members, so the others stay
  // that way.
  for (const Ref<Button>& button : buttons) {
    button->SetManipulationMode(ManipulationModes::e_none);
    button->SetVisibility(Visibility::e_collapsed);
    button->SetWidth(32);
    button->SetHeight(64);
    button->SetVerticalAlignment(VerticalAlignment::e_center);
    grid->Append(button);
  }
  m_previous->SetHorizontalAlignment(HorizontalAlignment::e_left);
  m_next->SetHorizontalAlignment(HorizontalAlignment::e_right);
  // The buttons live no longer than the view.
  m_previous->Click.Add([this] { Turn(-1); });
  m_next->Click.Add([this] { Turn(1); });
  border->SetContent(grid);
  outer_grid->Append(border);
  AddChild(outer_grid);
}

void FlipView::SetItems(int count, Maker maker) {
  m_host->SetItems(count, std::move(maker));
  // Set directly: ChangeSelection would look for the old index among the new items and raise the
  // event.
  m_selected_index = -1;
  UpdateButtons();
}

int FlipView::GetItemCount() const { return m_host->GetCount(); }
Ref<UIElement> FlipView::GetItem(int index) { return Ref<UIElement>(m_host->GetItem(index)); }
Ref<UIElement> FlipView::GetSelectedItem() {
  return m_selected_index < 0 ? nullptr : GetItem(m_selected_index);
}

// The host is told even when the index stays the same, which ends a drag or settling. It goes
// first, so the item exists before handlers hear of it.
void FlipView::SetSelectedIndex(int index) {
  if (index < -1 || index >= GetItemCount()) throw Exception(E_INVALIDARG, "The flip view has no such item");
  m_host->SetIndex(index);
  ChangeSelection(index);
}

void FlipView::ChangeSelection(int index) {
  // Stored before the event, so that handlers read the new index.
  const int old_index = std::exchange(m_selected_index, index);
  if (old_index == index) return;
  m_host->ChangeSelection(old_index, index);
  UpdateButtons();
  SelectionChanged.Raise();
}

Ref<ScrollViewerImpl> FlipView::GetHost() const { return Ref<ScrollViewerImpl>(m_host); }

double FlipView::DragBy(double movement) { return m_host->DragBy(movement); }
// Also true while an item settles, and false for a drag that had nowhere to go.
bool FlipView::IsDragged() const { return m_host->IsShifted(); }
void FlipView::EndDrag(double speed) { m_host->EndDrag(speed); }

void FlipView::SetIsHovered(bool is_hovered) {
  m_is_hovered = is_hovered;
  UpdateButtons();
}

void FlipView::UpdateButtons() {
  const auto show = [&](const Ref<Button>& button, bool has_item) {
    button->SetVisibility(m_is_hovered && has_item ? Visibility::e_visible : Visibility::e_collapsed);
  };
  show(m_previous, m_selected_index > 0);
  show(m_next, m_selected_index >= 0 && m_selected_index + 1 < GetItemCount());
}

// Here a settled drag becomes a selection. While the host is busy the old index stays, so an item
// that falls back raises no event.
void FlipView::RaiseEvents(FrameStep step) {
  Element::RaiseEvents(step);
  if (step == FrameStep::e_selection && !m_host->IsBusy()) ChangeSelection(m_host->GetIndex());
}

void FlipView::Turn(int step) {
  const int index = m_selected_index + step;
  // The first check matters for step 1: without a selection it would arrive at item 0.
  if (m_selected_index >= 0 && index >= 0 && index < GetItemCount()) SetSelectedIndex(index);
}

void FlipView::OnPointerWheelChanged(PointerRoutedEventArgs& args) {
  if (args.modifiers.control || GetManipulationMode() != ManipulationModes::e_system) return;
  // Touch pads send a notch in many pieces.
  const double down = m_is_read_backwards ? -args.notches_y : args.notches_y;
  // Pieces of 0.4 turn on the third, and the surplus of 0.2 is dropped. An event of 3 notches
  // still turns one item. Sideways notches count only without vertical ones.
  m_notches += down != 0 ? down : args.notches_x;
  args.handled = true;
  if (std::abs(m_notches) < 1) return;
  Turn(std::exchange(m_notches, 0) > 0 ? 1 : -1);
}

bool FlipView::OnKey(Key key, const Modifiers& modifiers) {
  const int count = GetItemCount();
  if (modifiers.alt || modifiers.control || m_selected_index < 0 ||
      GetManipulationMode() != ManipulationModes::e_system)
    return false;
  // Left and right go by place, the other keys by reading order: backwards, with 5 items and index
  // 2, page down gives 1 and home gives 4.
  const int next = m_is_read_backwards ? -1 : 1;
  int index = m_selected_index;
  switch (key) {
    case Key::e_left:
      --index;
      break;
    case Key::e_right:
      ++index;
      break;
    case Key::e_up:
    case Key::e_page_up:
      index -= next;
      break;
    case Key::e_down:
    case Key::e_page_down:
      index += next;
      break;
    case Key::e_space:
      index += modifiers.shift ? -next : next;
      break;
    case Key::e_home:
      index = m_is_read_backwards ? count - 1 : 0;
      break;
    case Key::e_end:
      index = m_is_read_backwards ? 0 : count - 1;
      break;
    default:
      return false;
  }
  // At the ends the key is left for others.
  if (index < 0 || index >= count || index == m_selected_index) return false;
  SetSelectedIndex(index);
  return true;
}

}  // namespace folivex::Xaml
