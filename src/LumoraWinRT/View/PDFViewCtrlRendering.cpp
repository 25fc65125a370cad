// When the view is drawn, and thumbnails.
#include "LumoraWinRT/View/PDFViewCtrlImpl.h"

namespace folivex::Internal {

void PDFViewCtrlImpl::Update(bool all) {
  CallEngine([&](ViewEngine& engine) { engine.Update(all); });
}

void PDFViewCtrlImpl::UpdateRect(const Ref<PDF::Rect>& /*rect*/) { ThrowNotBuilt(); }
void PDFViewCtrlImpl::UpdateField(const Ref<PDF::Field>& /*field*/) { ThrowNotBuilt(); }
void PDFViewCtrlImpl::UpdateAnnot(const Ref<PDF::IAnnot>& /*annot*/, std::int32_t /*page*/) {
  ThrowNotBuilt();
}
void PDFViewCtrlImpl::CancelRendering() { ThrowNotBuilt(); }
bool PDFViewCtrlImpl::IsFinishedRendering(bool visible_region_only) {
  return CallEngine([&](ViewEngine& engine) { return engine.IsFinishedRendering(visible_region_only); });
}

void PDFViewCtrlImpl::SuspendRendering() { ThrowNotBuilt(); }
void PDFViewCtrlImpl::ResumeRendering() { ThrowNotBuilt(); }
void PDFViewCtrlImpl::SetRenderRefreshEnabled(bool /*enable*/) { ThrowNotBuilt(); }
bool PDFViewCtrlImpl::GetRenderRefreshEnabled() { ThrowNotBuilt(); }
void PDFViewCtrlImpl::SetRenderRefreshInterval(std::chrono::milliseconds /*interval*/) { ThrowNotBuilt(); }
void PDFViewCtrlImpl::SetupThumbnails(bool /*use_embedded*/, bool /*generate*/, bool /*use_disk_cache*/,
                                      std::int32_t /*max_side_length*/, std::uint64_t /*max_cache_bytes*/,
                                      double /*max_cache_fraction*/) {
  ThrowNotBuilt();
}
void PDFViewCtrlImpl::ClearThumbCache() { ThrowNotBuilt(); }
void PDFViewCtrlImpl::GetThumbAsync(std::int32_t /*page*/) { ThrowNotBuilt(); }
void PDFViewCtrlImpl::CancelAllThumbRequests() { ThrowNotBuilt(); }
void PDFViewCtrlImpl::DetachDocument() { ThrowNotBuilt(); }
void PDFViewCtrlImpl::ReattachDocument(const Ref<PDF::PDFDoc>& /*doc*/) { ThrowNotBuilt(); }

void PDFViewCtrlImpl::RestartRenderRefresh(int /*intervals*/) {}
void PDFViewCtrlImpl::OnRenderRefreshTimer() {}

}  // namespace folivex::Internal
