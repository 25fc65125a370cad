// The zoom and the position that apps set.
#include "LumoraWinRT/View/PDFViewCtrlImpl.h"

namespace folivex::Internal {

double PDFViewCtrlImpl::GetZoom() {
  return CallEngine([&](ViewEngine& engine) { return engine.GetZoom() / m_context.scale; });
}

bool PDFViewCtrlImpl::SetZoom(double /*zoom*/) { ThrowNotBuilt(); }
bool PDFViewCtrlImpl::SetZoomAtPoint(std::int32_t /*x*/, std::int32_t /*y*/, double /*zoom*/) {
  ThrowNotBuilt();
}
bool PDFViewCtrlImpl::ZoomToBlockAt(std::int32_t /*x*/, std::int32_t /*y*/) { ThrowNotBuilt(); }
bool PDFViewCtrlImpl::ZoomToPageRect(std::int32_t /*page*/, const Ref<PDF::Rect>& /*rect*/) {
  ThrowNotBuilt();
}
void PDFViewCtrlImpl::SetZoomLimits(std::int32_t /*mode*/, double /*minimum*/, double /*maximum*/) {
  ThrowNotBuilt();
}
void PDFViewCtrlImpl::SetZoomEnabled(bool /*enable*/) { ThrowNotBuilt(); }
bool PDFViewCtrlImpl::IsZoomEnabled() { ThrowNotBuilt(); }
void PDFViewCtrlImpl::SetScrollEnabled(bool /*enable*/) { ThrowNotBuilt(); }
bool PDFViewCtrlImpl::IsScrollEnabled() { ThrowNotBuilt(); }
double PDFViewCtrlImpl::GetHScrollPosition() {
  return CallEngine([&](ViewEngine& engine) { return engine.GetHScrollPos() / m_context.scale; });
}

double PDFViewCtrlImpl::GetVScrollPosition() {
  return CallEngine([&](ViewEngine& engine) { return engine.GetVScrollPos() / m_context.scale; });
}

void PDFViewCtrlImpl::SetHScrollPosition(double position) {
  CallEngine([&](ViewEngine& engine) {
    engine.SetHScrollPos(position * m_context.scale);
    SyncScrollViewerToEngine();
    RefreshView();
  });
}

void PDFViewCtrlImpl::SetVScrollPosition(double position) {
  CallEngine([&](ViewEngine& engine) {
    engine.SetVScrollPos(position * m_context.scale);
    SyncScrollViewerToEngine();
    RefreshView();
  });
}

double PDFViewCtrlImpl::GetHScrollViewerOffset() { ThrowNotBuilt(); }
double PDFViewCtrlImpl::GetVScrollViewerOffset() { ThrowNotBuilt(); }

}  // namespace folivex::Internal
