// The zoom and the position that apps set.
#include <algorithm>
#include <cmath>

#include "LumoraWinRT/View/PDFViewCtrlImpl.h"

namespace folivex::Internal {

// --- The zoom

double PDFViewCtrlImpl::GetZoom() {
  // The engine's zoom contains the display scale, the one apps see doesn't: 3 in the engine at a
  // scale of 2 is 1.5 here.
  return CallEngine([&](ViewEngine& engine) { return engine.GetZoom() / m_context.scale; });
}

bool PDFViewCtrlImpl::SetZoom(double zoom) {
  return CallEngine([&](ViewEngine& engine) {
    constexpr double least_change = 0.01;
    const double allowed_zoom = GetAllowedZoom(zoom);
    // From 1 to 1.005 is too little to lay out again. Written as a negated comparison, so a NaN
    // ends here too, since comparing with it is false.
    if (!(std::abs(allowed_zoom - GetZoom()) >= least_change)) return false;
    return ShowNewZoom(engine.SetZoom(allowed_zoom * m_context.scale, false));
  });
}

bool PDFViewCtrlImpl::SetZoomAtPoint(std::int32_t x, std::int32_t y, double zoom) {
  return CallEngine([&](ViewEngine& engine) {
    // No least change is asked for here, unlike in SetZoom: the engine's answer decides whether
    // ShowNewZoom goes on.
    return ShowNewZoom(engine.SetZoom(m_context.ToPixels(x), m_context.ToPixels(y),
                                      GetAllowedZoom(zoom) * m_context.scale, false));
  });
}

bool PDFViewCtrlImpl::ZoomToBlockAt(std::int32_t x, std::int32_t y) {
  return CallEngine([&](ViewEngine& engine) {
    // The engine chooses the zoom itself, so the limits come in afterwards, in ShowNewZoom.
    return ShowNewZoom(engine.SmartZoom(m_context.ToPixels(x), m_context.ToPixels(y)));
  });
}

bool PDFViewCtrlImpl::ZoomToPageRect(std::int32_t page, const Ref<PDF::Rect>& rect) {
  return CallEngine([&](ViewEngine& engine) {
    const flx::PDF::Rect& core_rect = Use(rect);
    const double corners[] = {core_rect.x1, core_rect.y1, core_rect.x2, core_rect.y2};
    // One corner that is NaN or infinite refuses the whole rectangle before the engine sees it.
    if (!std::all_of(std::begin(corners), std::end(corners),
                     [](double value) { return std::isfinite(value); }))
      return false;
    if (!ShowNewZoom(engine.ShowRect(page, core_rect))) return false;
    // Set after ShowNewZoom has succeeded, so a refused call leaves the earlier request in place.
    m_requested_page = page;
    return true;
  });
}

double PDFViewCtrlImpl::GetAllowedZoom(double zoom) const {
  // The reference zoom is asked for only when there is a document; without one relative limits are
  // clamped against 1.
  const bool is_relative = m_zoom_limits.GetMode() == e_limit_relative && m_context.engine->GetDoc();
  return m_zoom_limits.Clamp(zoom, is_relative ? GetRefViewZoom() : 1);
}

bool PDFViewCtrlImpl::ShowNewZoom(bool has_changed) {
  if (!has_changed) return false;
  ViewEngine& engine = *m_context.engine;
  // What fits something to the view may go too far.
  const double zoom = GetZoom(), allowed_zoom = GetAllowedZoom(zoom);
  // Only the upper limit is enforced: with a maximum of 4, a fit that gave 6 is set to 4, while
  // one below the minimum stays, so that what was fitted remains in sight. This calls the engine
  // directly, as the control's own SetZoom would lead back here.
  if (allowed_zoom < zoom) engine.SetZoom(allowed_zoom * m_context.scale, false);
  m_items.QueuePagesToDrop();
  FollowLayout();
  Notify(OnScale);
  return true;
}

void PDFViewCtrlImpl::SetZoomLimits(std::int32_t mode, double minimum, double maximum) {
  CallEngine([&](ViewEngine& engine) {
    // Kept even without a document. AttachLayers applies them to the viewer that comes later.
    m_zoom_limits.Set(mode, minimum, maximum, m_context.scale);
    if (engine.GetDoc()) ApplyZoomLimits();
  });
}

// --- What the user may do

void PDFViewCtrlImpl::SetZoomEnabled(bool enable) {
  Call([&] {
    const Layers& layers = m_tree.GetCurrent();
    if (!layers.viewer) return;
    layers.overlay->SetManipulationMode(enable ? Xaml::ManipulationModes::e_system
                                               : Xaml::ManipulationModes::e_none);
    layers.viewer->SetZoomMode(enable ? Xaml::ZoomMode::e_enabled : Xaml::ZoomMode::e_disabled);
  });
}

bool PDFViewCtrlImpl::IsZoomEnabled() {
  return Call([&] {
    const Layers& layers = m_tree.GetCurrent();
    // Without a viewer the answer is false.
    return layers.viewer && layers.viewer->GetZoomMode() == Xaml::ZoomMode::e_enabled;
  });
}

void PDFViewCtrlImpl::SetScrollEnabled(bool enable) {
  Call([&] {
    const Layers& layers = m_tree.GetCurrent();
    if (!layers.viewer) return;
    const auto manipulation = enable ? Xaml::ManipulationModes::e_system : Xaml::ManipulationModes::e_none;
    layers.overlay->SetManipulationMode(manipulation);
    // Turning pages by swiping is scrolling too, so the flip view has to follow the same setting
    // as the viewer.
    m_items.GetView()->SetManipulationMode(manipulation);
    const auto mode = enable ? Xaml::ScrollMode::e_auto : Xaml::ScrollMode::e_disabled;
    layers.viewer->SetHorizontalScrollMode(mode);
    layers.viewer->SetVerticalScrollMode(mode);
    // Enabling doesn't force the buttons on; they appear only if their own visibility setting asks
    // for them as well.
    m_items.ShowButtons(enable && GetFlipViewButtonVisibility() == Xaml::Visibility::e_visible);
  });
}

bool PDFViewCtrlImpl::IsScrollEnabled() {
  return Call([&] {
    const Ref<Xaml::ScrollViewerImpl>& viewer = m_tree.GetCurrent().viewer;
    // Both directions must be free: one that is disabled makes the answer false.
    return viewer && viewer->GetHorizontalScrollMode() != Xaml::ScrollMode::e_disabled &&
           viewer->GetVerticalScrollMode() != Xaml::ScrollMode::e_disabled;
  });
}

// --- The position

double PDFViewCtrlImpl::GetHScrollPosition() {
  return CallEngine([&](ViewEngine& engine) { return engine.GetHScrollPos() / m_context.scale; });
}

double PDFViewCtrlImpl::GetVScrollPosition() {
  return CallEngine([&](ViewEngine& engine) { return engine.GetVScrollPos() / m_context.scale; });
}

void PDFViewCtrlImpl::SetHScrollPosition(double position) {
  SetScrollPosition(&ViewEngine::SetHScrollPos, position);
}

void PDFViewCtrlImpl::SetVScrollPosition(double position) {
  SetScrollPosition(&ViewEngine::SetVScrollPos, position);
}

// The member pointer picks the axis, so both setters share the check, the scaling and the order of
// steps.
void PDFViewCtrlImpl::SetScrollPosition(void (ViewEngine::*set)(double), double position) {
  CallEngine([&](ViewEngine& engine) {
    // A NaN leaves the view where it is.
    if (std::isnan(position)) return;
    (engine.*set)(position * m_context.scale);
    // The viewer is placed from the engine's position and not from the argument, so both agree
    // even if the engine has settled on another value.
    SyncScrollViewerToEngine();
    RefreshView();
  });
}

// The window slides vertically only, so horizontally the viewer's offset and the position on the
// canvas are the same.
double PDFViewCtrlImpl::GetHScrollViewerOffset() { return GetHScrollPosition(); }

double PDFViewCtrlImpl::GetVScrollViewerOffset() {
  return Call([&] {
    const Ref<Xaml::ScrollViewerImpl>& viewer = m_tree.GetCurrent().viewer;
    // Takes off the window's start, magnified as in OnScrollBarsMoved: at factor 1 a position of
    // 6000 in a window from 4000 is an offset of 2000.
    return viewer ? GetVScrollPosition() - viewer->GetZoomFactor() * m_window.GetOffset() : 0;
  });
}

}  // namespace folivex::Internal
