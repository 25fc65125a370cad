// Selecting and searching text.
#include "LumoraWinRT/View/PDFViewCtrlImpl.h"

namespace folivex::Internal {

void PDFViewCtrlImpl::SelectAll() { ThrowNotBuilt(); }
bool PDFViewCtrlImpl::SelectByRect(double /*x1*/, double /*y1*/, double /*x2*/, double /*y2*/) {
  ThrowNotBuilt();
}
bool PDFViewCtrlImpl::SelectTextRange(double /*x1*/, double /*y1*/, double /*x2*/, double /*y2*/,
                                      bool /*snap_start*/, bool /*snap_end*/) {
  ThrowNotBuilt();
}
bool PDFViewCtrlImpl::SelectByPages(double /*x1*/, double /*y1*/, std::int32_t /*page1*/, double /*x2*/,
                                    double /*y2*/, std::int32_t /*page2*/) {
  ThrowNotBuilt();
}
bool PDFViewCtrlImpl::SelectByHighlights(const Ref<PDF::Highlights>& /*highlights*/) { ThrowNotBuilt(); }
bool PDFViewCtrlImpl::SelectBySelection(const Ref<PDF::PDFViewCtrlSelection>& /*selection*/) {
  ThrowNotBuilt();
}
void PDFViewCtrlImpl::ClearSelection() { ThrowNotBuilt(); }
bool PDFViewCtrlImpl::HasSelection() { ThrowNotBuilt(); }
bool PDFViewCtrlImpl::HasSelectionOnPage(std::int32_t /*page*/) { ThrowNotBuilt(); }
std::int32_t PDFViewCtrlImpl::GetFirstSelectedPage() { ThrowNotBuilt(); }
std::int32_t PDFViewCtrlImpl::GetLastSelectedPage() { ThrowNotBuilt(); }
Ref<PDF::PDFViewCtrlSelection> PDFViewCtrlImpl::GetSelection() { ThrowNotBuilt(); }
Ref<PDF::PDFViewCtrlSelection> PDFViewCtrlImpl::GetPageSelection(std::int32_t /*page*/) { ThrowNotBuilt(); }
void PDFViewCtrlImpl::CopySelectionToClipboard() { ThrowNotBuilt(); }
void PDFViewCtrlImpl::SetSelectionMode(std::int32_t /*mode*/) { ThrowNotBuilt(); }
Ref<IAsyncOperation<Ref<PDF::PDFViewCtrlSelection>>> PDFViewCtrlImpl::FindTextAsync(const String& /*pattern*/,
                                                                                    bool /*match_case*/,
                                                                                    bool /*match_whole_word*/,
                                                                                    bool /*search_up*/,
                                                                                    bool /*reg_exp*/) {
  ThrowNotBuilt();
}
void PDFViewCtrlImpl::CancelFindText() { ThrowNotBuilt(); }
std::int32_t PDFViewCtrlImpl::GetFindTextProgress() { ThrowNotBuilt(); }
double PDFViewCtrlImpl::GetFindTextProgressRatio() { ThrowNotBuilt(); }

void PDFViewCtrlImpl::Take(const EngineInbox::SearchReport& /*report*/) { m_is_searching = false; }

}  // namespace folivex::Internal
