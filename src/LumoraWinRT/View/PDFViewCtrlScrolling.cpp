// The scroll viewer and the engine follow each other.
#include <cmath>

#include "LumoraWinRT/View/PDFViewCtrlImpl.h"

namespace folivex::Internal {

void PDFViewCtrlImpl::AttachLayers(const Layers& layers) {
  if (const Ref<Xaml::ScrollViewerImpl>& old_viewer = m_tree.GetCurrent().viewer) {
    old_viewer->ViewChanging.Remove(m_view_changing_token);
    old_viewer->ViewChanged.Remove(m_view_changed_token);
  }
  m_tree.SetCurrent(layers);
  Xaml::ScrollViewerImpl& viewer = *layers.viewer;
  if (!m_context.IsContinuous()) {
    viewer.SetHorizontalScrollBarVisibility(m_scroll_bars.GetMode());
    viewer.SetVerticalScrollBarVisibility(m_scroll_bars.GetMode());
  }
  ApplyZoomLimits();
  m_view_changing_token = viewer.ViewChanging.Add(Handle(&PDFViewCtrlImpl::OnViewChanging));
  m_view_changed_token = viewer.ViewChanged.Add(Handle(&PDFViewCtrlImpl::OnViewChanged));
  viewer.SetIsTabStop(m_is_tab_stop);
}

void PDFViewCtrlImpl::ApplyZoomLimits() {
  const Ref<Xaml::ScrollViewerImpl>& viewer = m_tree.GetCurrent().viewer;
  if (!viewer) return;
  const double reference_zoom = m_zoom_limits.GetMode() == e_limit_relative ? GetRefViewZoom() : 1;
  m_zoom_limits.Apply(*viewer, GetZoom(), reference_zoom);
}

void PDFViewCtrlImpl::SyncScrollViewerToEngine() {
  ViewEngine& engine = *m_context.engine;
  m_jump_guard.Clear();
  if (!m_context.IsContinuous()) {
    const int index = m_items.GetClampedItemIndex(engine.GetSpreadEndPage());
    if (m_items.GetView()->GetSelectedIndex() != index) {
      m_is_own_selection = true;
      m_items.GetView()->SetSelectedIndex(index);
    }
    m_is_own_selection = false;
  }
  UpdateCanvasSize();
  const Ref<Xaml::ScrollViewerImpl>& viewer = m_tree.GetCurrent().viewer;
  if (!viewer) return;
  viewer->ChangeView(GetHScrollPosition(), GetVScrollPosition() - m_window.GetOffset(), {});
  if (m_context.IsContinuous()) m_scroll_bars.FollowView(*viewer, m_window);
}

void PDFViewCtrlImpl::FollowLayout() {
  SyncScrollViewerToEngine();
  ClearAndPlacePageCanvases();
  ApplyZoomLimits();
  RefreshView();
}

void PDFViewCtrlImpl::OnViewChanging(const Xaml::ScrollViewerViewChangingEventArgs& /*args*/) {}

void PDFViewCtrlImpl::OnViewChanged(const ViewChange& change) {
  if (!mp_binding) return;
  const Ref<Xaml::ScrollViewerImpl> viewer = m_tree.GetCurrent().viewer;
  if (std::abs(viewer->GetZoomFactor() - 1) > 0.0001) {
    FollowZoom(change);
  } else {
    FollowPan(change);
  }
  if (m_context.IsContinuous()) m_scroll_bars.FollowView(*viewer, m_window);
  PlaceVisiblePageCanvases();
  Notify(PDFViewCtrl::OnViewChanged, Ref<Xaml::ScrollViewer>(viewer), change);
}

void PDFViewCtrlImpl::FollowPan(const ViewChange& /*change*/) {
  ViewEngine& engine = *m_context.engine;
  Xaml::ScrollViewerImpl& viewer = *m_tree.GetCurrent().viewer;
  const auto get_distance = [&](double offset, double position) {
    return flx::Common::Round(std::round(offset * m_context.scale) - position);
  };
  const int dx = get_distance(viewer.GetHorizontalOffset(), engine.GetHScrollPos());
  const int dy = get_distance(viewer.GetVerticalOffset() + m_window.GetOffset(), engine.GetVScrollPos());
  engine.Scroll(dx, dy, false);
  NotifyPageNumberChanged(engine.GetCurrentPage());
  if (engine.IsFinishedRendering()) RefreshView();
}

void PDFViewCtrlImpl::OnScrollBarsMoved(double /*horizontal*/, double /*vertical*/) {}
void PDFViewCtrlImpl::OnJumpGuardTimer() { m_jump_guard.Clear(); }

// --- The pages around the view

std::vector<PageRect> PDFViewCtrlImpl::GetPagesAroundView() const {
  const ViewEngine& engine = *m_context.engine;
  if (!engine.GetDoc()) return {};
  constexpr double margin = 2;
  const flx::PDF::Rect view = engine.GetVisibleCanvasRect();
  const double width = (view.x2 - view.x1) * margin, height = (view.y2 - view.y1) * margin;
  const flx::PDF::Rect area(view.x1 - width, view.y1 - height, view.x2 + width, view.y2 + height);
  std::vector<double> numbers;
  engine.GetPageRects(area, numbers);
  return ToPageRects(numbers, m_context.scale);
}

void PDFViewCtrlImpl::PlaceVisiblePageCanvases() {
  const std::vector<PageRect> pages = GetPagesAroundView();
  if (m_context.IsContinuous()) m_pages.KeepOnly(pages);
  m_pages.Place(pages);
}

void PDFViewCtrlImpl::ClearAndPlacePageCanvases() {
  m_pages.Clear();
  PlaceVisiblePageCanvases();
}

}  // namespace folivex::Internal
