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

bool PDFViewCtrlImpl::TurnPage(bool (ViewEngine::*turn)()) {
  return CallEngine([&](ViewEngine& engine) {
    const int old_page = engine.GetCurrentPage();
    (engine.*turn)();
    if (engine.GetCurrentPage() == old_page) {
      RefreshView();
      return false;
    }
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
    Notify(OnLayoutChanged);
  });
}

std::int32_t PDFViewCtrlImpl::GetRotation() {
  return CallEngine([](ViewEngine& engine) { return static_cast<std::int32_t>(engine.GetRotation()); });
}

void PDFViewCtrlImpl::UpdatePageLayout() {
  CallEngine([&](ViewEngine& engine) {
    const int old_page_count = engine.GetPageCount();
    engine.UpdatePageLayout();
    m_pages.RemoveAllPreviews();
    if (engine.GetPageCount() != old_page_count && !m_context.IsContinuous()) {
      RebuildContent();
    } else {
      FollowLayout();
    }
  });
}

double PDFViewCtrlImpl::GetCanvasWidth() {
  return CallEngine([&](ViewEngine& engine) { return engine.GetLayoutWidth() / m_context.scale; });
}

double PDFViewCtrlImpl::GetCanvasHeight() {
  return CallEngine([&](ViewEngine& engine) { return engine.GetLayoutHeight() / m_context.scale; });
}

std::int32_t PDFViewCtrlImpl::GetViewWidth() {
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
  CallEngine([&](ViewEngine&) { Use(action); });
  const auto self = RefTo(this);
  // Outside of the calls, since the handler may end the view.
  OnAction.Raise(self, args);
  if (!m_context.engine) return;
  CallEngine([&](ViewEngine& engine) {
    const double old_zoom = engine.GetZoom();
    const int old_page = engine.GetCurrentPage();
    if (!args->GetHandled()) engine.ExecuteAction(Use(action));
    const double zoom = GetZoom(), allowed_zoom = GetAllowedZoom(zoom);
    if (allowed_zoom != zoom) engine.SetZoom(allowed_zoom * m_context.scale, false);
    const bool has_zoomed = engine.GetZoom() != old_zoom;
    if (args->GetHandled() && !has_zoomed) return;
    if (engine.GetCurrentPage() != old_page) m_requested_page = engine.GetCurrentPage();
    FollowLayout();
    if (has_zoomed) Notify(OnScale);
  });
}

}  // namespace folivex::Internal
