// The user magnifies the view, and the engine draws it anew.
#include <algorithm>
#include <cmath>

#include "LumoraWinRT/View/PDFViewCtrlImpl.h"

namespace folivex::Internal {

using flx::PDF::Viewport;

namespace {

// Where the page lies on the canvas of the tiles, in pixels.
Xaml::Point GetPageCorner(const Viewport& viewport, int page) {
  const auto visible = viewport.GetVisiblePixels();
  const flx::PDF::Rect page_rect = viewport.GetPageRectOnCanvas(page);
  // A canvas smaller than the view begins in its middle.
  return {page_rect.x1 * viewport.GetZoom() - std::min(visible.x1, 0),
          page_rect.y1 * viewport.GetZoom() - std::min(visible.y1, 0)};
}

// Of those within the distance. The current one when there is none.
int FindNearestPage(const ViewEngine& engine, const Viewport& viewport, const Xaml::Point& pixel,
                    double distance) {
  std::vector<double> numbers;
  engine.GetPageRects(
      viewport, {pixel.x - distance, pixel.y - distance, pixel.x + distance, pixel.y + distance}, numbers);
  int nearest = viewport.GetCurrentPage();
  for (const auto& [page, rect] : ToPageRects(numbers, 1)) {
    const double dx = std::max({rect.x - pixel.x, pixel.x - rect.x - rect.width, 0.0});
    const double dy = std::max({rect.y - pixel.y, pixel.y - rect.y - rect.height, 0.0});
    if (std::hypot(dx, dy) >= distance) continue;
    distance = std::hypot(dx, dy);
    nearest = page;
  }
  return nearest;
}

// As the engine would limit it.
double LimitZoom(const ViewEngine& engine, double zoom) {
  Viewport viewport = engine.GetViewport();
  viewport.SetZoom(std::clamp(zoom, Viewport::s_min_zoom, Viewport::s_max_zoom));
  return viewport.GetZoom();
}

}  // namespace

void PDFViewCtrlImpl::OnZoomCommitTimer() {
  m_jump_guard.Clear();
  m_zoom_gesture.GetTimer()->Stop();
  if (!m_zoom_gesture.IsOpen()) return;
  ViewEngine& engine = *m_context.engine;
  const double factor = m_tree.GetCurrent().viewer->GetZoomFactor();
  const double zoom = LimitZoom(engine, m_zoom_gesture.GetLayout().GetZoom() * factor);
  // A smaller change isn't worth a new picture.
  constexpr double least_change = 0.0001;
  const bool is_other_zoom = std::abs(zoom / engine.GetZoom() - 1) > least_change;
  if (is_other_zoom) {
    // Until the first tile comes, those that were retired before are all there is to see.
    if (!m_zoom_gesture.IsPending()) DropOldPicture();
    // First, since the engine then removes the live ones.
    m_tiles.Retire(engine.GetSpreadEndPage());
    m_items.QueuePagesToDrop();
    engine.SetZoom(zoom, false);
  }
  MoveEngineToView();
  m_zoom_gesture.Commit(is_other_zoom);
  if (!m_zoom_gesture.IsPending()) SyncScrollViewerToEngine();
  NotifyPageNumberChanged(engine.GetCurrentPage());
  RefreshView();
  TakeTiles();
}

// Gaps between pages don't grow with the zoom, so a place keeps its distance from a page, not from the
// canvas's corner.
void PDFViewCtrlImpl::MoveEngineToView() {
  ViewEngine& engine = *m_context.engine;
  const Xaml::ScrollViewerImpl& viewer = *m_tree.GetCurrent().viewer;
  const Viewport& old_layout = m_zoom_gesture.GetLayout();
  const double width = engine.GetViewWidth(), height = engine.GetViewHeight();
  Xaml::Point middle = viewer.GetContentPoint({width / m_context.scale / 2, height / m_context.scale / 2});
  middle = {middle.x * m_context.scale, (middle.y + m_window.GetOffset()) * m_context.scale};

  const int page = FindNearestPage(engine, old_layout, middle, std::max(width, height));
  const Xaml::Point old_corner = GetPageCorner(old_layout, page);
  const Xaml::Point corner = GetPageCorner(engine.GetViewport(), page);
  const double growth = engine.GetZoom() / old_layout.GetZoom();
  engine.ScrollTo(std::round(corner.x + (middle.x - old_corner.x) * growth - width / 2),
                  std::round(corner.y + (middle.y - old_corner.y) * growth - height / 2));
}

void PDFViewCtrlImpl::FinishZoom() {
  if (m_context.IsContinuous()) {
    m_zoom_gesture.Finish();
    m_tree.SwapInStandby();
    AttachLayers(m_tree.GetContinuous());
    ShowEnginePosition();
  } else {
    const Ref<Xaml::ScrollViewerImpl> viewer = m_tree.GetCurrent().viewer;
    const Xaml::Point old_place = viewer->GetContentPoint({});
    const double factor = viewer->GetZoomFactor();
    m_zoom_gesture.Finish();
    ShowEnginePosition();
    // The old picture stays where it is on the screen.
    const Xaml::Point place = viewer->GetContentPoint({});
    m_tiles.RescaleRetired(factor, place.x - old_place.x * factor, place.y - old_place.y * factor);
    ClearAndPlacePageCanvases();
  }
  ApplyZoomLimits();
  Notify(OnScale);
}

void PDFViewCtrlImpl::AbandonZoom() {
  if (!m_zoom_gesture.IsOpen() && !m_zoom_gesture.IsReplacing()) return;
  DropOldPicture();
  // The engine may have another zoom by now.
  m_pages.Clear();
  m_zoom_gesture.Clear();
  m_tree.GetCurrent().viewer->ZoomToFactor(1);
  // For the tiles that had to wait.
  mp_inbox->Wake();
}

void PDFViewCtrlImpl::DropOldPicture() {
  m_zoom_gesture.EndReplacing();
  m_tiles.Sweep();
  if (!m_tree.HasRetired()) return;
  // They lie under the old picture.
  m_pages.Clear();
  m_tree.DropRetired();
}

}  // namespace folivex::Internal
