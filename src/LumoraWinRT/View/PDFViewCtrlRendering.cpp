// When the view is drawn, and thumbnails.
#include <algorithm>
#include <cmath>

#include "LumoraWinRT/View/PDFViewCtrlImpl.h"
#include "PDF/Annots/Annot.h"
#include "PDF/Forms/Field.h"

namespace folivex::Internal {

using flx::PDF::RasterizerBase;

// --- Drawing again

void PDFViewCtrlImpl::Update(bool all) {
  CallEngine([&](ViewEngine& engine) {
    engine.Update(all);
    // Two intervals pass before OnRenderRefreshTimer first asks for a partial picture, which
    // leaves the new drawing more time to finish. With an interval of 1 s that is after 2 s.
    RestartRenderRefresh(2);
  });
}

void PDFViewCtrlImpl::UpdateRect(const Ref<PDF::Rect>& rect) {
  CallEngine([&](ViewEngine& engine) {
    const flx::PDF::Rect& core_rect = Use(rect);
    const double x1 = core_rect.x1 * m_context.scale, y1 = core_rect.y1 * m_context.scale;
    const double x2 = core_rect.x2 * m_context.scale, y2 = core_rect.y2 * m_context.scale;
    // A sum is NaN as soon as one term is, so one test covers four values. A rectangle from minus
    // to plus infinity is dropped as well, since adding the two gives NaN.
    if (std::isnan(x1 + y1 + x2 + y2)) return;
    engine.UpdateRect({x1, y1, x2, y2});
  });
}

void PDFViewCtrlImpl::UpdateField(const Ref<PDF::Field>& field) {
  CallEngine([&](ViewEngine& engine) { engine.UpdateField(Use(field)); });
}

void PDFViewCtrlImpl::UpdateAnnot(const Ref<PDF::IAnnot>& annot, std::int32_t page) {
  CallEngine([&](ViewEngine& engine) {
    engine.UpdateAnnot(Use(annot), page);
    RestartRenderRefresh(2);
  });
}

void PDFViewCtrlImpl::CancelRendering() {
  CallEngine([](ViewEngine& engine) { engine.CancelRendering(); });
}

bool PDFViewCtrlImpl::IsFinishedRendering(bool visible_region_only) {
  return CallEngine([&](ViewEngine& engine) { return engine.IsFinishedRendering(visible_region_only); });
}

// --- Suspending

void PDFViewCtrlImpl::SuspendRendering() {
  CallEngine([&](ViewEngine& engine) {
    // The flag is set even without a document, so FindTextAsync refuses from then on. A second
    // call ends here.
    if (std::exchange(m_is_suspended, true) || !engine.GetDoc()) return;
    engine.CancelRendering();
    engine.CancelAllThumbRequests();
    engine.CancelFindText();
    engine.ShrinkToVisible();
    m_tiles.Sweep();
    m_bitmap_pool.Clear();
    m_pages.Clear();
  });
}

void PDFViewCtrlImpl::ResumeRendering() {
  CallEngine([&](ViewEngine&) {
    // Suspending doesn't nest: one call here ends however many calls of SuspendRendering came
    // before, and without one nothing happens.
    if (!std::exchange(m_is_suspended, false)) return;
    // Those that came meanwhile weren't shown.
    m_pages.RemoveAllPreviews();
    RefreshView();
    PlaceVisiblePageCanvases();
  });
}

// --- Pages that take long

void PDFViewCtrlImpl::SetRenderRefreshEnabled(bool enable) {
  CallEngine([&](ViewEngine&) {
    m_is_render_refresh_enabled = enable;
    // RestartRenderRefresh returns at once when refreshing is off, so a running timer has to be
    // stopped here.
    m_render_refresh_timer->Stop();
    RestartRenderRefresh(1);
  });
}

bool PDFViewCtrlImpl::GetRenderRefreshEnabled() {
  return Call([&] { return m_is_render_refresh_enabled; });
}

void PDFViewCtrlImpl::SetRenderRefreshInterval(std::chrono::milliseconds interval) {
  CallEngine([&](ViewEngine&) {
    constexpr std::chrono::milliseconds shortest(10), longest = std::chrono::hours(24);
    // Zero and negative intervals become 10 ms, two days become 24 hours. The upper limit also
    // keeps the doubled interval of RestartRenderRefresh(2) at 48 hours or less, far from
    // overflow.
    m_render_refresh_interval = std::clamp(interval, shortest, longest);
    RestartRenderRefresh(1);
  });
}

// Callers needn't ask whether refreshing is on. With an interval of 750 ms, 2 makes the timer wait
// 1500 ms.
void PDFViewCtrlImpl::RestartRenderRefresh(int intervals) {
  if (!m_is_render_refresh_enabled) return;
  m_render_refresh_timer->SetInterval(intervals * m_render_refresh_interval);
  m_render_refresh_timer->Start();
}

void PDFViewCtrlImpl::OnRenderRefreshTimer() {
  // A refresh of the next document starts it again.
  if (!mp_binding) return m_render_refresh_timer->Stop();
  // The timer isn't stopped here, so refreshing goes on once OnViewChanged or AttachLayers has
  // cleared the flag.
  if (m_is_view_moving) return;
  // Brings an interval that Update or UpdateAnnot has doubled back to a single one.
  RestartRenderRefresh(1);
  ViewEngine& engine = *m_context.engine;
  // With inverted colours the partial picture is left out, but the timer has been started again
  // already, so a later change of the mode is noticed.
  if (engine.GetPostProcessMode() != RasterizerBase::e_postprocess_invert) engine.UpdatePartialBuffer();
}

// --- Thumbnails

void PDFViewCtrlImpl::SetupThumbnails(bool use_embedded, bool generate, bool use_disk_cache,
                                      std::int32_t max_side_length, std::uint64_t max_cache_bytes,
                                      double max_cache_fraction) {
  CallEngine([&](ViewEngine& engine) {
    engine.CancelRendering();
    engine.SetupThumbnails(use_embedded, generate, use_disk_cache, max_side_length, max_cache_bytes,
                           max_cache_fraction);
    RefreshView();
  });
}

void PDFViewCtrlImpl::ClearThumbCache() {
  CallEngine([](ViewEngine& engine) { engine.ClearThumbCache(); });
}

void PDFViewCtrlImpl::GetThumbAsync(std::int32_t page) {
  CallEngine([&](ViewEngine& engine) { mp_inbox->RequestThumbnail(engine, page); });
}

void PDFViewCtrlImpl::CancelAllThumbRequests() {
  Call([&] {
    if (m_context.engine) m_context.engine->CancelAllThumbRequests();
  });
}

// --- Letting go of the document

void PDFViewCtrlImpl::DetachDocument() {
  CallEngine([&](ViewEngine& engine) {
    // A second call would otherwise save the state of an empty engine over the one that
    // ReattachDocument needs.
    if (!engine.GetDoc()) return;
    AbandonZoom();
    // Zoom and position are kept in the engine's pixels, so ReattachDocument gives them back
    // without scaling. They are read after AbandonZoom and before the document is closed.
    m_saved_view = {.page = engine.GetCurrentPage(),
                    .page_count = engine.GetPageCount(),
                    .zoom = engine.GetZoom(),
                    .x = engine.GetHScrollPos(),
                    .y = engine.GetVScrollPos(),
                    .rotation = engine.GetRotation(),
                    .mode = engine.GetPageViewMode()};
    // Only what is retired stays on display.
    m_tiles.Sweep();
    m_tiles.Retire(engine.GetSpreadEndPage());
    CloseEngineDocument();
    BindDocument(nullptr);
    m_is_set_doc_pending = false;
    SetIsHitTestVisible(false);
  });
}

void PDFViewCtrlImpl::ReattachDocument(const Ref<PDF::PDFDoc>& doc) {
  CallEngine([&](ViewEngine& engine) {
    OpenDocument(doc);
    ResizeEngine();
    const std::optional<SavedView> saved = m_saved_view;
    if (saved) {
      while (engine.GetRotation() != saved->rotation) engine.RotateClockwise();
      // The page comes before the mode, as a fitting mode fits the zoom to the current page.
      engine.SetCurrentPage(saved->page);
      if (saved->mode != flx::PDF::e_free_zoom) engine.SetPageViewMode(saved->mode);
      // It may have been fitted to another page.
      if (!flx::Common::AlmostEqual(engine.GetZoom(), saved->zoom)) engine.SetZoom(saved->zoom, false);
      // The position comes last, because a new page, mode or zoom would move it.
      engine.SetHScrollPos(saved->x);
      engine.SetVScrollPos(saved->y);
    }
    // Outside continuous mode the items can stay if the page count is the same as when the
    // document was detached: 12 pages then and 12 now keep them, 13 now or no saved view builds
    // them anew.
    if (!m_context.IsContinuous() && !(saved && saved->page_count == engine.GetPageCount())) {
      RebuildContent();
    } else {
      FollowLayout();
    }
  });
}

}  // namespace folivex::Internal
