// The scroll viewer and the engine follow each other.
#include <algorithm>
#include <cmath>

#include "LumoraWinRT/View/PDFViewCtrlImpl.h"

namespace folivex::Internal {

// Makes the given layers the current ones and moves the two view handlers over to their viewer,
// which must not be null.
void PDFViewCtrlImpl::AttachLayers(const Layers& layers) {
  // A token belongs to the viewer that gave it out. Both have to be returned before SetCurrent,
  // after which GetCurrent names the new viewer, and before they are overwritten below. At the
  // first call there is no old viewer.
  if (const Ref<Xaml::ScrollViewerImpl>& old_viewer = m_tree.GetCurrent().viewer) {
    old_viewer->ViewChanging.Remove(m_view_changing_token);
    old_viewer->ViewChanged.Remove(m_view_changed_token);
  }
  // The old one's last event doesn't come here any more.
  m_is_view_moving = false;
  m_tree.SetCurrent(layers);
  Xaml::ScrollViewerImpl& viewer = *layers.viewer;
  // In continuous mode the viewer holds just a window of the canvas, so its own bars would show a
  // wrong length; m_scroll_bars stands for the whole there.
  if (!m_context.IsContinuous()) {
    viewer.SetHorizontalScrollBarVisibility(m_scroll_bars.GetMode());
    viewer.SetVerticalScrollBarVisibility(m_scroll_bars.GetMode());
  }
  // Comes before the handlers are added, so a change of view that the limits raise at once doesn't
  // reach them.
  ApplyZoomLimits();
  m_view_changing_token = viewer.ViewChanging.Add(Handle(&PDFViewCtrlImpl::OnViewChanging));
  m_view_changed_token = viewer.ViewChanged.Add(Handle(&PDFViewCtrlImpl::OnViewChanged));
  viewer.SetIsTabStop(m_is_tab_stop);
}

void PDFViewCtrlImpl::ApplyZoomLimits() {
  const Ref<Xaml::ScrollViewerImpl>& viewer = m_tree.GetCurrent().viewer;
  if (!viewer) return;
  // Relative limits depend on the reference zoom, which can change with the layout. That is why
  // FollowLayout applies them again.
  const double reference_zoom = m_zoom_limits.GetMode() == e_limit_relative ? GetRefViewZoom() : 1;
  m_zoom_limits.Apply(*viewer, GetZoom(), reference_zoom);
}

void PDFViewCtrlImpl::SyncScrollViewerToEngine() {
  AbandonZoom();
  m_jump_guard.Clear();
  if (!m_context.IsContinuous()) {
    const int index = m_items.GetClampedItemIndex(m_context.engine->GetSpreadEndPage());
    // Set up before the flag is raised, so the flag falls again on every way out of the block,
    // also when SetSelectedIndex throws.
    const flx::Common::ScopeExit leave([this] { m_is_own_selection = false; });
    m_is_own_selection = true;
    if (m_items.GetView()->GetSelectedIndex() != index) m_items.GetView()->SetSelectedIndex(index);
  }
  ShowEnginePosition();
}

void PDFViewCtrlImpl::ShowEnginePosition() {
  // A scroll viewer keeps its offsets within its content, so the canvas needs its new size before
  // ChangeView.
  UpdateCanvasSize();
  const Ref<Xaml::ScrollViewerImpl>& viewer = m_tree.GetCurrent().viewer;
  if (!viewer) return;
  // Whole pixels, as the tiles are drawn.
  const auto visible = m_context.engine->GetViewport().GetVisiblePixels();
  // From pixels on the canvas to an offset in the window: at a scale of 2 and with a window that
  // starts at 1000, a visible.y1 of 5000 gives 2500 - 1000 = 1500. A negative start counts as 0.
  // The factor returns to 1, as the engine's zoom is already in the content.
  viewer->ChangeView(std::max(visible.x1, 0) / m_context.scale,
                     std::max(visible.y1, 0) / m_context.scale - m_window.GetOffset(), 1);
  if (m_context.IsContinuous()) m_scroll_bars.FollowView(*viewer, m_window);
}

void PDFViewCtrlImpl::MoveWindow(const TallWindow& window) {
  // What is shown keeps its place on the canvas, so in the window it moves the opposite way: from
  // a start of 1000 to one of 1500 the shift is -500.
  const double shift = m_window.GetOffset() - window.GetOffset();
  m_window = window;
  if (shift == 0) return;
  m_tiles.ShiftBy(shift);
  // Page canvases aren't shifted but dropped; the next PlaceVisiblePageCanvases brings them back
  // at their new place.
  m_pages.Clear();
}

void PDFViewCtrlImpl::FollowLayout() {
  SyncScrollViewerToEngine();
  ClearAndPlacePageCanvases();
  ApplyZoomLimits();
  RefreshView();
}

void PDFViewCtrlImpl::FollowLayoutFrom(double old_zoom) {
  FollowLayout();
  // Sent after the layout is done, so a handler that asks for the zoom or the position gets the
  // new ones.
  if (m_context.engine->GetZoom() != old_zoom) Notify(OnScale);
}

// --- The user moves the view

void PDFViewCtrlImpl::OnViewChanging(const Xaml::ScrollViewerViewChangingEventArgs& args) {
  m_jump_guard.OnViewChanging(args.is_inertial);
}

void PDFViewCtrlImpl::OnViewChanged(const ViewChange& change) {
  // In a swipe the engine may be on another item already.
  if (!mp_binding || !IsOnSelectedItem()) return;
  m_is_view_moving = change.is_intermediate;
  const Ref<Xaml::ScrollViewerImpl> viewer = m_tree.GetCurrent().viewer;
  if (m_jump_guard.Allows(*viewer, !change.is_intermediate)) {
    // A factor other than 1 is a zoom that the engine hasn't taken over yet. FollowPan reads the
    // offsets as unmagnified and would scroll the engine to the wrong place.
    if (m_zoom_gesture.IsOpen() || viewer->GetZoomFactor() != 1) {
      m_zoom_gesture.Change(m_context.engine->GetViewport(), !change.is_intermediate);
    } else {
      FollowPan();
    }
  }
  if (m_context.IsContinuous()) {
    SlideWindow(change);
    m_scroll_bars.Show();
    m_scroll_bars.FollowView(*viewer, m_window);
  }
  PlaceVisiblePageCanvases();
  Notify(PDFViewCtrl::OnViewChanged, Ref<Xaml::ScrollViewer>(viewer), change);
}

void PDFViewCtrlImpl::FollowPan() {
  ViewEngine& engine = *m_context.engine;
  Xaml::ScrollViewerImpl& viewer = *m_tree.GetCurrent().viewer;
  // As the viewer's content is placed.
  const auto get_pixel = [&](double offset) { return std::ceil(offset * m_context.scale - 0.5); };
  const double x = get_pixel(viewer.GetHorizontalOffset());
  const double y = get_pixel(viewer.GetVerticalOffset() + m_window.GetOffset());
  const auto visible = engine.GetViewport().GetVisiblePixels();
  // The same lower bound as in ShowEnginePosition, so a position set there isn't taken for a move.
  // Without it a visible.x1 of -40 against an offset of 0 would scroll by 40.
  const double dx = x - std::max(visible.x1, 0), dy = y - std::max(visible.y1, 0);
  if (dx != 0 || dy != 0) {
    engine.ScrollTo(x, y);
    m_tree.ScrollRetired(dx / m_context.scale, dy / m_context.scale);
  }
  NotifyPageNumberChanged(engine.GetCurrentPage());
  if (engine.IsFinishedRendering()) RefreshView();
}

void PDFViewCtrlImpl::SlideWindow(const ViewChange& change) {
  if (m_window.GetRange() == 0 || m_zoom_gesture.IsOpen()) return;
  Xaml::ScrollViewerImpl& viewer = *m_tree.GetCurrent().viewer;
  // What moves by itself would stop, so it goes on until it has to.
  constexpr double end = 2;
  const double offset = viewer.GetVerticalOffset();
  // With a scrollable height of 5000 the window stays put from 2 to 4998 while the view moves. The
  // event that ends a movement gets past this line wherever it stops.
  if (change.is_intermediate && offset >= end && offset <= viewer.GetScrollableHeight() - end) return;
  const double old_start = m_window.GetOffset();
  TallWindow window = m_window;
  window.FollowView(offset);
  MoveWindow(window);
  // Keeps the same place in sight: offset 4000 in a window from 1000 is 5000 on the canvas, so in
  // a window from 3000 the offset must be 2000.
  if (old_start != m_window.GetOffset())
    viewer.ScrollToVerticalOffset(offset + old_start - m_window.GetOffset());
}

void PDFViewCtrlImpl::OnScrollBarsMoved(double horizontal, double vertical) {
  Xaml::ScrollViewerImpl& viewer = *m_tree.GetContinuous().viewer;
  if (!m_zoom_gesture.IsOpen()) {
    TallWindow window = m_window;
    window.FollowJump(vertical);
    MoveWindow(window);
  }
  m_jump_guard.Clear();
  // The bars give a position on the whole canvas, from which the window's start is taken,
  // magnified like the content. The empty last argument leaves the zoom factor alone.
  viewer.ChangeView(horizontal, vertical - viewer.GetZoomFactor() * m_window.GetOffset(), {});
}

void PDFViewCtrlImpl::OnJumpGuardTimer() {
  m_jump_guard.Clear();
  // Otherwise the place would stay blank.
  if (m_tree.GetCurrent().viewer) OnViewChanged({});
}

bool PDFViewCtrlImpl::OnKey(Xaml::Key key, const Xaml::Modifiers& modifiers) {
  const bool is_home = key == Xaml::Key::e_home;
  // The viewer by itself would get no further than the ends of its window, so Home and End are
  // handled here in continuous mode.
  if (modifiers.alt || (!is_home && key != Xaml::Key::e_end) || !mp_binding || !m_context.IsContinuous() ||
      !m_tree.GetContinuous().viewer->CanPan(false))
    return ContentControlImpl::OnKey(key, modifiers);
  Run([&] {
    // Has to come first, since SetVScrollPosition leads to SyncScrollViewerToEngine, which
    // abandons an open zoom.
    OnZoomCommitTimer();
    SetVScrollPosition(is_home ? 0 : GetCanvasHeight());
  });
  return true;
}

// --- The pages around the view

std::vector<PageRect> PDFViewCtrlImpl::GetPagesAroundView() const {
  const ViewEngine& engine = *m_context.engine;
  if (!engine.GetDoc()) return {};
  constexpr double margin = 2;
  const bool is_magnified = m_zoom_gesture.IsOpen();
  flx::PDF::Rect view = engine.GetVisibleCanvasRect();
  // During a zoom gesture the engine's visible rectangle is out of date, so the view is taken from
  // the viewer's corners, moved by the window's start and turned into pixels.
  if (is_magnified) {
    Xaml::ScrollViewerImpl& viewer = *m_tree.GetCurrent().viewer;
    const Xaml::Point start = viewer.GetContentPoint({});
    const Xaml::Point end = viewer.GetContentPoint({viewer.GetViewportWidth(), viewer.GetViewportHeight()});
    const double scale = m_context.scale, top = m_window.GetOffset();
    view = {start.x * scale, (start.y + top) * scale, end.x * scale, (end.y + top) * scale};
  }
  const double width = (view.x2 - view.x1) * margin, height = (view.y2 - view.y1) * margin;
  // Two view sizes are added on each side, five in all: a view from 1000 to 1800 gives an area
  // from -600 to 3400.
  const flx::PDF::Rect area(view.x1 - width, view.y1 - height, view.x2 + width, view.y2 + height);
  std::vector<double> numbers;
  engine.GetPageRects(is_magnified ? m_zoom_gesture.GetLayout() : engine.GetViewport(), area, numbers);
  return ToPageRects(numbers, m_context.scale);
}

void PDFViewCtrlImpl::PlaceVisiblePageCanvases() {
  // They would hide the old picture.
  if (m_tree.HasRetired()) return;
  const std::vector<PageRect> pages = GetPagesAroundView();
  if (m_context.IsContinuous()) m_pages.KeepOnly(pages);
  m_pages.Place(pages);
}

void PDFViewCtrlImpl::ClearAndPlacePageCanvases() {
  m_pages.Clear();
  PlaceVisiblePageCanvases();
  PlaceCanvasesBeside();
}

}  // namespace folivex::Internal
