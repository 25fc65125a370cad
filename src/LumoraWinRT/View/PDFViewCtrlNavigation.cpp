// Turning pages, sizes and actions.
#include "LumoraWinRT/View/Companions.h"
#include "LumoraWinRT/View/PDFViewCtrlImpl.h"

namespace folivex::Internal {

std::int32_t PDFViewCtrlImpl::GetPageCount() {
  return CallEngine([](ViewEngine& engine) { return engine.GetPageCount(); });
}

std::int32_t PDFViewCtrlImpl::GetCurrentPage() {
  return CallEngine([](ViewEngine& engine) { return engine.GetCurrentPage(); });
}

std::vector<std::int32_t> PDFViewCtrlImpl::GetVisiblePages() {
  return CallEngine([](ViewEngine& engine) { return engine.GetVisiblePages(); });
}

// --- Turning pages

bool PDFViewCtrlImpl::GotoFirstPage() { return TurnPage(&ViewEngine::GotoFirstPage); }
bool PDFViewCtrlImpl::GotoLastPage() { return TurnPage(&ViewEngine::GotoLastPage); }
bool PDFViewCtrlImpl::GotoNextPage() { return TurnPage(&ViewEngine::GotoNextPage); }
bool PDFViewCtrlImpl::GotoPreviousPage() { return TurnPage(&ViewEngine::GotoPreviousPage); }

// Success is judged by the page number before and after, not by what the engine's function
// answers. On the last page, for example, GotoNextPage leaves the number as it was, and the answer
// is false.
bool PDFViewCtrlImpl::TurnPage(bool (ViewEngine::*turn)()) {
  return CallEngine([&](ViewEngine& engine) {
    const int old_page = engine.GetCurrentPage();
    (engine.*turn)();
    if (engine.GetCurrentPage() == old_page) {
      RefreshView();
      return false;
    }
    // Keeps the page asked for last in step, or a change of the presentation mode that ends later
    // would go back to an older one.
    m_requested_page = engine.GetCurrentPage();
    FollowLayout();
    return true;
  });
}

// --- Layout

void PDFViewCtrlImpl::RotateClockwise() { Rotate(&ViewEngine::RotateClockwise); }
void PDFViewCtrlImpl::RotateCounterClockwise() { Rotate(&ViewEngine::RotateCounterClockwise); }

void PDFViewCtrlImpl::Rotate(void (ViewEngine::*rotate)()) {
  CallEngine([&](ViewEngine& engine) {
    (engine.*rotate)();
    RebuildContent();
    // The event is only noted here. It is raised when the outermost call is done, so its handler
    // finds the content already rebuilt.
    Notify(OnLayoutChanged);
  });
}

std::int32_t PDFViewCtrlImpl::GetRotation() {
  return CallEngine([](ViewEngine& engine) { return static_cast<std::int32_t>(engine.GetRotation()); });
}

void PDFViewCtrlImpl::UpdatePageLayout() {
  CallEngine([&](ViewEngine& engine) {
    // Both values must be read before the engine lays out anew, since they decide below how much
    // has to follow.
    const int old_page_count = engine.GetPageCount();
    const double old_zoom = engine.GetZoom();
    engine.UpdatePageLayout();
    m_pages.RemoveAllPreviews();
    // Outside of continuous mode the pages are spread over flip items, so going from 3 pages to 4
    // needs new content. With the same count, or in continuous mode, it is enough to follow the
    // layout.
    if (engine.GetPageCount() != old_page_count && !m_context.IsContinuous()) {
      RebuildContent();
    } else {
      FollowLayoutFrom(old_zoom);
    }
  });
}

double PDFViewCtrlImpl::GetCanvasWidth() {
  // The engine measures in pixels, the app in units of the view: 1500 pixels at a scale of 1.5 are
  // 1000.
  return CallEngine([&](ViewEngine& engine) { return engine.GetLayoutWidth() / m_context.scale; });
}

double PDFViewCtrlImpl::GetCanvasHeight() {
  return CallEngine([&](ViewEngine& engine) { return engine.GetLayoutHeight() / m_context.scale; });
}

std::int32_t PDFViewCtrlImpl::GetViewWidth() {
  // The cast drops the fraction: 1001 pixels at a scale of 1.5 give 667.
  return CallEngine(
      [&](ViewEngine& engine) { return static_cast<std::int32_t>(engine.GetViewWidth() / m_context.scale); });
}

std::int32_t PDFViewCtrlImpl::GetViewHeight() {
  return CallEngine([&](ViewEngine& engine) {
    return static_cast<std::int32_t>(engine.GetViewHeight() / m_context.scale);
  });
}

// --- Actions

void PDFViewCtrlImpl::ExecuteAction(const Ref<PDF::Action>& action) {
  const Ref<PDF::ActionEventArgs> args = MakeActionEventArgs(action);
  // Changes nothing, but a wrong thread, a closed control or an engine that is gone throws here,
  // before the app hears of the action.
  CallEngine([&](ViewEngine&) { Use(action); });
  const auto self = RefTo(this);
  // Outside of the calls, since the handler may end the view.
  OnAction.Raise(self, args);
  // The handler may have released the engine or dealt with the action itself. Either way there is
  // nothing left to do.
  if (!m_context.engine || args->GetHandled()) return;
  CallEngine([&](ViewEngine& engine) {
    const double old_zoom = engine.GetZoom();
    const int old_page = engine.GetCurrentPage();
    engine.ExecuteAction(Use(action));
    // The limits are for a zoom that the action names. What is fitted to the view may lie outside.
    if (engine.GetZoom() != old_zoom && engine.GetPageViewMode() == flx::PDF::e_free_zoom)
      engine.SetZoom(GetAllowedZoom(GetZoom()) * m_context.scale, false);
    // An action that leaves the page alone must not replace the page that was asked for last.
    if (engine.GetCurrentPage() != old_page) m_requested_page = engine.GetCurrentPage();
    FollowLayoutFrom(old_zoom);
  });
}

}  // namespace folivex::Internal
