// Turning pages, sizes and actions.
#include "LumoraWinRT/View/PDFViewCtrlImpl.h"

namespace folivex::Internal {

std::int32_t PDFViewCtrlImpl::GetPageCount() {
  return CallEngine([&](ViewEngine& engine) { return engine.GetPageCount(); });
}

std::int32_t PDFViewCtrlImpl::GetCurrentPage() {
  return CallEngine([&](ViewEngine& engine) { return engine.GetCurrentPage(); });
}

bool PDFViewCtrlImpl::GotoFirstPage() { ThrowNotBuilt(); }
bool PDFViewCtrlImpl::GotoLastPage() { ThrowNotBuilt(); }
bool PDFViewCtrlImpl::GotoNextPage() {
  return CallEngine([&](ViewEngine& engine) {
    const bool is_done = engine.GotoNextPage();
    FollowLayout();
    return is_done;
  });
}

bool PDFViewCtrlImpl::GotoPreviousPage() { ThrowNotBuilt(); }
std::vector<std::int32_t> PDFViewCtrlImpl::GetVisiblePages() {
  return CallEngine([&](ViewEngine& engine) { return engine.GetVisiblePages(); });
}

void PDFViewCtrlImpl::RotateClockwise() {
  CallEngine([&](ViewEngine& engine) {
    engine.RotateClockwise();
    RebuildContent();
    Notify(OnLayoutChanged);
  });
}

void PDFViewCtrlImpl::RotateCounterClockwise() { ThrowNotBuilt(); }
std::int32_t PDFViewCtrlImpl::GetRotation() {
  return CallEngine([&](ViewEngine& engine) { return static_cast<std::int32_t>(engine.GetRotation()); });
}

void PDFViewCtrlImpl::UpdatePageLayout() { ThrowNotBuilt(); }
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

void PDFViewCtrlImpl::ExecuteAction(const Ref<PDF::Action>& /*action*/) { ThrowNotBuilt(); }

}  // namespace folivex::Internal
