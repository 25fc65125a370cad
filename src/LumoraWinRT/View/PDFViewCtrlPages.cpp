// The current page, and the item that shows it.
#include <algorithm>

#include "LumoraWinRT/View/PDFViewCtrlImpl.h"

namespace folivex::Internal {

bool PDFViewCtrlImpl::SetCurrentPage(std::int32_t page) {
  return CallEngine([&](ViewEngine&) {
    const bool is_done = ApplyCurrentPage(page);
    m_requested_page = page;
    return is_done;
  });
}

bool PDFViewCtrlImpl::ApplyCurrentPage(int page) {
  if (m_are_page_changes_blocked) return false;
  const bool is_done = m_context.engine->SetCurrentPage(page);
  SyncScrollViewerToEngine();
  ApplyZoomLimits();
  RefreshView();
  if (is_done) PlaceVisiblePageCanvases();
  return is_done;
}

void PDFViewCtrlImpl::NotifyPageNumberChanged(int page) {
  if (page == m_reported_page || !mp_binding) return;
  m_reported_page = page;
  Notify(OnPageNumberChanged, page, m_context.engine->GetPageCount());
}

void PDFViewCtrlImpl::OnFlipSelectionChanged() {
  const int index = m_items.GetView()->GetSelectedIndex();
  const Layers* const layers = m_items.FindLayers(index);
  if (!layers) return;
  for (const int page : m_items.TakePagesToDrop()) m_pages.Remove(page);
  AttachLayers(*layers);
  if (std::exchange(m_is_own_selection, false)) return;
  ApplyCurrentPage(std::max(m_items.GetFirstPage(index), 1));
}

}  // namespace folivex::Internal
