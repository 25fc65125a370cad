/*
 * Shows a content element through a viewport that scrolls and zooms. Wheel, keys, gestures, bars
 * and ChangeView lead to SetView, which stores the view, updates the bars and asks for a redraw.
 * GetPlacement turns the view into the content's offset and scale, so moving needs no new layout.
 * Eased moves and flings live in m_motion, which OnFrame advances until it stops. RaiseEvents
 * reports changes separately, with a final event once all has come to rest.
 */
#include "Platform/Xaml/ScrollViewer.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Platform/Xaml/ScrollBar.h"
#include "Platform/Xaml/XamlRootImpl.h"

namespace folivex::Xaml {

namespace {

// Distances in DIPs.
constexpr double s_wheel_step = 100, s_arrow_step = 40;
// The rest of the old page stays in sight: a viewport of 500 moves by 450.
constexpr double s_page_share = 0.9;
constexpr double s_zoom_step = 1.2;
// A second. What is slower stops at once.
constexpr double s_lowest_speed = 50;

// Tells a wheel, whose notches are eased, from finer input that is applied at once. 0 is whole, so
// an unused axis doesn't matter.
bool IsWhole(double notches) { return notches == std::trunc(notches); }

}  // namespace

ScrollViewerImpl::ScrollViewerImpl() { m_is_viewport = true; }

// Before zooming; callers multiply by the factor themselves.
Size ScrollViewerImpl::GetContentSize() const { return m_content ? m_content->GetActualSize() : Size(); }

double ScrollViewerImpl::GetScrollableWidth() { return std::max(0.0, GetExtentWidth() - GetViewportWidth()); }
double ScrollViewerImpl::GetScrollableHeight() {
  return std::max(0.0, GetExtentHeight() - GetViewportHeight());
}

// Keeps the offsets within the zoomed content but leaves the factor alone. Content 800 wide at
// factor 2 in a viewport of 600 allows 0 to 1000, so 1200 becomes 1000. Content smaller than the
// viewport allows just 0.
View ScrollViewerImpl::Limit(const View& view) const {
  const Size content = GetContentSize(), viewport = GetActualSize();
  const double width = std::max(0.0, content.width * view.factor - viewport.width);
  const double height = std::max(0.0, content.height * view.factor - viewport.height);
  return {std::clamp(view.x, 0.0, width), std::clamp(view.y, 0.0, height), view.factor};
}

// Limited again on each read, because content or viewport may have changed size since the view was
// stored.
View ScrollViewerImpl::GetView() const { return Limit(m_view); }

// The margin before content that is smaller than the viewport: 200 in 600 gives 200. Along an
// axis, a limited view has either a margin or an offset, not both.
Point ScrollViewerImpl::GetCentring(double factor) const {
  const Size content = GetContentSize(), viewport = GetActualSize();
  return {std::max(0.0, (viewport.width - content.width * factor) / 2),
          std::max(0.0, (viewport.height - content.height * factor) / 2)};
}

// From a place in the viewport to the unzoomed content, the reverse of GetPlacement. At offset 100
// and factor 2, without a margin, place 50 is content point 75.
Point ScrollViewerImpl::GetContentPoint(const Point& place) const {
  const View view = GetView();
  const Point centring = GetCentring(view.factor);
  return {(place.x + view.x - centring.x) / view.factor, (place.y + view.y - centring.y) / view.factor};
}

// Finds the offsets that put the content point under the place at the new factor. Point 75 at
// factor 3 under place 50 needs offset 175. Near an edge Limit wins, and the point slips away from
// the place.
View ScrollViewerImpl::GetViewAround(const Point& place, const Point& content_point, double factor) const {
  const Point centring = GetCentring(factor);
  return Limit({content_point.x * factor + centring.x - place.x,
                content_point.y * factor + centring.y - place.y, factor});
}

double ScrollViewerImpl::LimitFactor(double factor) const {
  const double lowest = std::min(m_min_factor, m_gesture_factor);
  return std::clamp(factor, lowest, std::max({lowest, m_max_factor, m_gesture_factor}));
}

// Expects a view that has been through Limit. The view is stored before UpdateBars, which reads it
// back through GetView.
void ScrollViewerImpl::SetView(const View& view) {
  if (m_view == view) return;
  m_view = view;
  UpdateBars();
  InvalidateScene();
}

void ScrollViewerImpl::ChangeView(std::optional<double> horizontal_offset,
                                  std::optional<double> vertical_offset, std::optional<double> zoom_factor) {
  // Otherwise the next frame would overwrite the new view with a step of the old motion.
  StopMotion();
  View view = GetView();
  view.x = horizontal_offset.value_or(view.x);
  view.y = vertical_offset.value_or(view.y);
  view.factor = zoom_factor.value_or(view.factor);
  // NaN would pass through the clamping, so it is refused; the negated comparison catches a NaN
  // factor as well. Infinite offsets are fine and lead to the far edge.
  if (std::isnan(view.x) || std::isnan(view.y) || !(view.factor > 0) || std::isinf(view.factor))
    throw Exception(E_INVALIDARG, "A viewer can't show such a view");
  SetView(Limit(view));
}

void ScrollViewerImpl::SetHorizontalScrollBarVisibility(ScrollBarVisibility visibility) {
  m_horizontal_bar_visibility = visibility;
  InvalidateLayout();
}

void ScrollViewerImpl::SetVerticalScrollBarVisibility(ScrollBarVisibility visibility) {
  m_vertical_bar_visibility = visibility;
  InvalidateLayout();
}

void ScrollViewerImpl::BeginGesture() {
  // A second call during a gesture changes nothing, so the factor and the stopped motion belong to
  // the first one.
  if (std::exchange(m_is_held, true)) return;
  StopMotion();
  m_gesture_factor = m_view.factor;
  m_owes_final_event = true;
  InvalidateScene();
}

// The content follows the movement, so offsets shrink as it grows. Returns the part that had no
// effect: at offset 30 a movement of 50 stops at 0 and gives back 20. A disabled axis gives back
// everything.
Point ScrollViewerImpl::PanBy(const Point& movement) {
  const View old_view = GetView();
  View view = old_view;
  if (m_horizontal_mode != ScrollMode::e_disabled) view.x -= movement.x;
  if (m_vertical_mode != ScrollMode::e_disabled) view.y -= movement.y;
  view = Limit(view);
  SetView(view);
  return {movement.x + view.x - old_view.x, movement.y + view.y - old_view.y};
}

void ScrollViewerImpl::PinchBy(double ratio, const Point& place) {
  if (m_zoom_mode == ZoomMode::e_disabled) return;
  SetView(GetViewAround(place, GetContentPoint(place), LimitFactor(m_view.factor * ratio)));
}

void ScrollViewerImpl::EndGesture(const Point& speed) {
  if (!std::exchange(m_is_held, false)) return;
  InvalidateScene();
  // Speed along an axis that can't move is dropped first, so that it can't start a fling by
  // itself.
  const Point possible = {CanPan(true) ? speed.x : 0, CanPan(false) ? speed.y : 0};
  if (std::hypot(possible.x, possible.y) < s_lowest_speed) return;
  m_motion.Fling(GetView(), possible, GetThreadTime());
  RequestFrames();
}

void ScrollViewerImpl::StopMotion() {
  if (!m_motion.IsMoving()) return;
  m_motion.Stop();
  // The final event is due.
  InvalidateScene();
}

bool ScrollViewerImpl::CanPan(bool is_horizontal) {
  return is_horizontal ? m_horizontal_mode != ScrollMode::e_disabled && GetScrollableWidth() > 0
                       : m_vertical_mode != ScrollMode::e_disabled && GetScrollableHeight() > 0;
}

// Positive movement raises the offsets, the opposite of PanBy. It adds to the target of a scroll
// under way, not to the current view, so two quick notches of 100 from 0 aim at 200. Returns
// whether the input was used.
bool ScrollViewerImpl::EaseBy(const Point& movement) {
  const View view = GetView();
  const View start = m_motion.IsScrolling() ? m_motion.GetTarget() : view;
  View target = start;
  if (m_horizontal_mode != ScrollMode::e_disabled) target.x += movement.x;
  if (m_vertical_mode != ScrollMode::e_disabled) target.y += movement.y;
  target = Limit(target);
  // At the end the next notch is for others, but not while the last one still has its effect.
  if (target == start) return m_motion.IsScrolling();
  m_motion.ScrollTo(view, {target.x, target.y}, GetThreadTime());
  m_owes_final_event = true;
  RequestFrames();
  return true;
}

void ScrollViewerImpl::EaseZoomBy(double ratio, const Point& place) {
  // Taken only at the start, so further steps of the same zoom keep their limits. They multiply
  // the target: 1, then 1.2, then 1.44.
  if (!m_motion.IsZooming()) m_gesture_factor = m_view.factor;
  const double start = m_motion.IsZooming() ? m_motion.GetTarget().factor : m_view.factor;
  const double factor = LimitFactor(start * ratio);
  if (factor == start) return;
  m_motion.ZoomTo(GetView(), factor, place, GetContentPoint(place), GetThreadTime());
  m_owes_final_event = true;
  RequestFrames();
}

void ScrollViewerImpl::OnPointerWheelChanged(PointerRoutedEventArgs& args) {
  if (args.modifiers.control) {
    if (m_zoom_mode == ZoomMode::e_disabled) return;
    // One notch up in value zooms out, dividing by 1.2; minus one multiplies by it.
    const double ratio = std::pow(s_zoom_step, -args.notches_y);
    if (IsWhole(args.notches_y)) {
      EaseZoomBy(ratio, args.GetPosition(*this));
    } else {
      StopMotion();
      m_gesture_factor = m_view.factor;
      PinchBy(ratio, args.GetPosition(*this));
    }
    args.handled = true;
    return;
  }
  Point movement = {args.notches_x * s_wheel_step, args.notches_y * s_wheel_step};
  // Lets a plain vertical wheel scroll sideways.
  if (args.modifiers.shift) std::swap(movement.x, movement.y);
  if (IsWhole(args.notches_x) && IsWhole(args.notches_y)) {
    args.handled = EaseBy(movement);
    return;
  }
  // Touch pads do their own easing.
  StopMotion();
  // PanBy takes the content's movement, hence the signs. If all of it comes back, nothing moved
  // and the event stays unhandled for others.
  args.handled = PanBy({-movement.x, -movement.y}) != Point{-movement.x, -movement.y};
}

bool ScrollViewerImpl::OnKey(Key key, const Modifiers& modifiers) {
  if (modifiers.alt) return false;
  const double width = GetViewportWidth(), height = GetViewportHeight();
  if (modifiers.control && (key == Key::e_plus || key == Key::e_minus)) {
    if (m_zoom_mode == ZoomMode::e_disabled) return false;
    EaseZoomBy(key == Key::e_plus ? s_zoom_step : 1 / s_zoom_step, {width / 2, height / 2});
    return true;
  }
  const double page = height * s_page_share;
  switch (key) {
    case Key::e_left:
      return EaseBy({-s_arrow_step, 0});
    case Key::e_right:
      return EaseBy({s_arrow_step, 0});
    case Key::e_up:
      return EaseBy({0, -s_arrow_step});
    case Key::e_down:
      return EaseBy({0, s_arrow_step});
    case Key::e_page_up:
      return EaseBy({0, -page});
    case Key::e_page_down:
      return EaseBy({0, page});
    case Key::e_space:
      return EaseBy({0, modifiers.shift ? -page : page});
    case Key::e_home:
      // The whole extent is more than enough from any offset, and Limit cuts the target to the
      // edge.
      return EaseBy({0, -GetExtentHeight()});
    case Key::e_end:
      return EaseBy({0, GetExtentHeight()});
    default:
      return false;
  }
}

bool ScrollViewerImpl::OnFrame(Time now) {
  const bool is_fading = ContentControlImpl::OnFrame(now);
  if (!m_motion.IsMoving()) return is_fading;
  // Read before Advance, which may end the motion; the last step of a zoom must still be placed
  // around its point.
  const bool is_zooming = m_motion.IsZooming(), is_inertial = m_motion.IsInertial();
  const View view = m_motion.Advance(now);
  // A zoom works out its offsets anew from the fixed place and content point, so the point stays
  // put while the factor changes.
  const View limited =
      is_zooming ? GetViewAround(m_motion.GetPlace(), m_motion.GetContentPoint(), view.factor) : Limit(view);
  // A fling ends at the edge.
  const View old_view = GetView();
  // Both conditions count: the limit cut something off and the view no longer moves. A slanting
  // fling that has met one edge thus goes on along the other axis.
  if (is_inertial && limited == old_view && limited != view) m_motion.Stop();
  SetView(limited);
  return is_fading || m_motion.IsMoving();
}

void ScrollViewerImpl::RaiseEvents(FrameStep step) {
  ContentControlImpl::RaiseEvents(step);
  if (step != FrameStep::e_views) return;
  const View view = GetView();
  const bool has_changed = std::exchange(m_reported_view, view) != view;
  const bool is_intermediate = IsBusy();
  // An unchanged view is reported only at rest, and only if a final event is owed. An intermediate
  // event leaves that debt and a final one settles it, so rest is reported once.
  if (!has_changed && (is_intermediate || !m_owes_final_event)) return;
  m_owes_final_event = is_intermediate;
  ViewChanging.Raise({m_motion.IsInertial()});
  ViewChanged.Raise({is_intermediate});
}

// Creates or removes the bar to match the setting. Whether an existing bar is seen is up to
// UpdateBars.
void ScrollViewerImpl::ShowBar(Ref<ScrollBar>& bar, bool is_horizontal, ScrollBarVisibility visibility) {
  const bool is_needed =
      visibility == ScrollBarVisibility::e_auto || visibility == ScrollBarVisibility::e_visible;
  if (is_needed == (bar != nullptr)) return;
  if (!is_needed) {
    RemoveChild(IndexOfChild(bar.get()));
    bar = nullptr;
    return;
  }
  bar = Make<ScrollBar>();
  if (is_horizontal) bar->SetOrientation(Orientation::e_horizontal);
  // The bars live no longer than the viewer.
  bar->ValueChanged.Add([this, is_horizontal](double value) {
    // UpdateBars sets values too, and those must not come back as input from the user.
    if (m_is_updating_bars) return;
    View view = GetView();
    (is_horizontal ? view.x : view.y) = value;
    StopMotion();
    SetView(Limit(view));
  });
  // Holding the thumb counts as a gesture, so events stay intermediate meanwhile. It ends without
  // speed and starts no fling.
  bar->Pressed.Add([this](bool is_pressed) {
    if (is_pressed) {
      BeginGesture();
    } else {
      EndGesture({});
    }
  });
  AddChild(bar);
}

void ScrollViewerImpl::UpdateBars() {
  // The bars raise ValueChanged within the calls below. The old flag is restored, not cleared, so
  // that a nested call doesn't lift the guard early.
  const bool was_updating = std::exchange(m_is_updating_bars, true);
  const View view = GetView();
  const auto update = [](const Ref<ScrollBar>& bar, ScrollBarVisibility visibility, double maximum,
                         double viewport, double value) {
    if (!bar) return;
    // The maximum comes before the value, which the bar would otherwise cut to its old maximum.
    bar->SetMaximum(maximum);
    bar->SetViewportSize(viewport);
    bar->SetValue(value);
    bar->SetSmallChange(s_wheel_step);
    bar->SetLargeChange(viewport * s_page_share);
    // An automatic bar collapses when there is nothing to scroll, while one set to visible stays.
    bar->SetVisibility(maximum > 0 || visibility == ScrollBarVisibility::e_visible ? Visibility::e_visible
                                                                                   : Visibility::e_collapsed);
  };
  update(m_horizontal_bar, m_horizontal_bar_visibility, GetScrollableWidth(), GetViewportWidth(), view.x);
  update(m_vertical_bar, m_vertical_bar_visibility, GetScrollableHeight(), GetViewportHeight(), view.y);
  m_is_updating_bars = was_updating;
}

Size ScrollViewerImpl::Measure(const Size& available) {
  ShowBar(m_horizontal_bar, true, m_horizontal_bar_visibility);
  ShowBar(m_vertical_bar, false, m_vertical_bar_visibility);
  for (const Ref<ScrollBar>& bar : {m_horizontal_bar, m_vertical_bar})
    if (bar) MeasureChild(*bar, available);
  if (!m_content) return {};
  constexpr double infinity = std::numeric_limits<double>::infinity();
  // Measured without bounds or zoom, so the full extent is known. The viewer asks for the zoomed
  // size, at most what is available: content of 1000 at factor 0.5 asks for 500 of 800, at factor
  // 1 for all 800.
  const Size size = MeasureChild(*m_content, {infinity, infinity});
  return {std::min(size.width * m_view.factor, available.width),
          std::min(size.height * m_view.factor, available.height)};
}

void ScrollViewerImpl::Arrange(const Size& size) {
  if (m_content) {
    // Small content is stretched to the viewer's size. Offset and zoom play no part here;
    // GetPlacement adds them.
    const Size needed = m_content->GetDesiredSize();
    ArrangeChild(*m_content,
                 {0, 0, std::max(needed.width, size.width), std::max(needed.height, size.height)});
  }
  // Sizes may have shrunk, so the stored view is cut to the new range before the bars take it
  // over.
  m_view = GetView();
  UpdateBars();
  // Depends on UpdateBars above, which sets the visibility that HasBothBars reads. In 600 by 400,
  // two bars are 588 and 388 long and leave a corner of 12 by 12.
  const double corner = HasBothBars() ? s_bar_width : 0;
  if (m_horizontal_bar)
    ArrangeChild(*m_horizontal_bar, {0, size.height - s_bar_width, size.width - corner, s_bar_width});
  if (m_vertical_bar)
    ArrangeChild(*m_vertical_bar, {size.width - s_bar_width, 0, s_bar_width, size.height - corner});
}

bool ScrollViewerImpl::HasBothBars() const {
  return m_horizontal_bar && m_vertical_bar && m_horizontal_bar->GetVisibility() == Visibility::e_visible &&
         m_vertical_bar->GetVisibility() == Visibility::e_visible;
}

void ScrollViewerImpl::AddToScene(SceneBuilder& scene, const SceneSpace& space) {
  ContentControlImpl::AddToScene(scene, space);
  const Size size = GetActualSize();
  // Neither bar covers the corner, so it is filled after the base's part, or content would show
  // there.
  if (HasBothBars())
    scene.AddFill(space, {size.width - s_bar_width, size.height - s_bar_width, s_bar_width, s_bar_width},
                  s_track_color);
}

// Only the content moves and zooms; the bars keep the placement of the base. An offset of 100
// shifts the content by -100.
Placement ScrollViewerImpl::GetPlacement(const Element& child) const {
  if (&child != m_content.get()) return ContentControlImpl::GetPlacement(child);
  const View view = Limit(m_view);
  const Point centring = GetCentring(view.factor);
  return {centring.x - view.x, centring.y - view.y, view.factor};
}

namespace {

struct ScrollViewerStatics final : ScrollViewer::Statics {
  Ref<ScrollViewer> New() override { return Make<ScrollViewerImpl>(); }
};
folivex::Internal::Registration<ScrollViewerStatics> scroll_viewer_registration;

}  // namespace

}  // namespace folivex::Xaml
