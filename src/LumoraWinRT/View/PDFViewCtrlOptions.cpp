// How pages look.
#include "LumoraWinRT/View/PDFViewCtrlImpl.h"

namespace folivex::Internal {

void PDFViewCtrlImpl::SetAntiAliasing(bool /*on*/) { ThrowNotBuilt(); }
void PDFViewCtrlImpl::SetPathHinting(bool /*on*/) { ThrowNotBuilt(); }
void PDFViewCtrlImpl::SetThinLineAdjustment(bool /*grid_fit*/, bool /*stroke_adjust*/) { ThrowNotBuilt(); }
void PDFViewCtrlImpl::SetGamma(double /*gamma*/) { ThrowNotBuilt(); }
void PDFViewCtrlImpl::SetOverprint(std::int32_t /*mode*/) { ThrowNotBuilt(); }
void PDFViewCtrlImpl::SetImageSmoothing(bool /*on*/) { ThrowNotBuilt(); }
void PDFViewCtrlImpl::SetCaching(bool /*on*/) { ThrowNotBuilt(); }
void PDFViewCtrlImpl::SetDrawAnnotations(bool /*on*/) { ThrowNotBuilt(); }
void PDFViewCtrlImpl::SetHighlightFields(bool /*on*/) { ThrowNotBuilt(); }
void PDFViewCtrlImpl::SetOCGContext(const Ref<PDF::OCG::Context>& /*context*/) { ThrowNotBuilt(); }
Ref<PDF::OCG::Context> PDFViewCtrlImpl::GetOCGContext() { ThrowNotBuilt(); }
void PDFViewCtrlImpl::SetTileMemoryBudget(std::uint64_t /*megabytes*/) { ThrowNotBuilt(); }
void PDFViewCtrlImpl::SetPageBorderVisibility(bool /*visible*/) { ThrowNotBuilt(); }
void PDFViewCtrlImpl::SetPageBackdropMode(bool /*on*/) { ThrowNotBuilt(); }
void PDFViewCtrlImpl::SetPageColor(const Color& /*color*/) { ThrowNotBuilt(); }
void PDFViewCtrlImpl::SetBackgroundColor(const Color& color) {
  Call([&] { m_tree.GetRoot()->SetBackground(Xaml::SolidColorBrush::New(color)); });
}

void PDFViewCtrlImpl::SetHorizontalAlign(std::int32_t /*alignment*/) { ThrowNotBuilt(); }
void PDFViewCtrlImpl::SetVerticalAlign(std::int32_t /*alignment*/) { ThrowNotBuilt(); }
void PDFViewCtrlImpl::SetPageSpacing(std::int32_t /*column_gap*/, std::int32_t /*row_gap*/,
                                     std::int32_t /*horizontal_margin*/, std::int32_t /*vertical_margin*/) {
  ThrowNotBuilt();
}
void PDFViewCtrlImpl::SetScrollBarMode(Xaml::ScrollBarVisibility /*mode*/) { ThrowNotBuilt(); }
void PDFViewCtrlImpl::SetScrollViewerIsTabStop(bool /*is_tab_stop*/) { ThrowNotBuilt(); }
void PDFViewCtrlImpl::SetRightToLeftLanguage(bool /*right_to_left*/) { ThrowNotBuilt(); }
bool PDFViewCtrlImpl::GetRightToLeftLanguage() { ThrowNotBuilt(); }

}  // namespace folivex::Internal
