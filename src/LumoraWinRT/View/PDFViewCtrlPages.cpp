// The current page, and the item that shows it.
#include <algorithm>

#include "LumoraWinRT/View/PDFViewCtrlImpl.h"

namespace folivex::Internal {

bool PDFViewCtrlImpl::SetCurrentPage(std::int32_t page) {
  return CallEngine([&](ViewEngine&) {
    const bool is_done = ApplyCurrentPage(page);
    // Noted even when the answer is false: while page changes are blocked, this is the page to
    // show once the new content is on display.
    m_requested_page = page;
    return is_done;
  });
}

bool PDFViewCtrlImpl::ApplyCurrentPage(int page) {
  if (m_are_page_changes_blocked) return false;
  const bool is_done = m_context.engine->SetCurrentPage(page);
  // Done even if the engine has refused the page, so that viewer, limits and tiles agree with
  // wherever it is now.
  SyncScrollViewerToEngine();
  ApplyZoomLimits();
  RefreshView();
  if (!is_done) return false;
  // Those that were made before the reader came here may be of another size.
  for (const int shown : m_items.GetPages(m_items.GetItemIndex(page))) m_pages.Remove(shown);
  PlaceVisiblePageCanvases();
  PlaceCanvasesBeside();
  return true;
}

bool PDFViewCtrlImpl::IsOnSelectedItem() const {
  return m_context.IsContinuous() || m_items.GetView()->GetSelectedIndex() ==
                                         m_items.GetClampedItemIndex(m_context.engine->GetSpreadEndPage());
}

void PDFViewCtrlImpl::NotifyPageNumberChanged(int page) {
  // Without a document m_reported_page stays untouched, so the first page of the next one isn't
  // mistaken for a repetition.
  if (page == m_reported_page || !mp_binding) return;
  m_reported_page = page;
  Notify(OnPageNumberChanged, page, m_context.engine->GetPageCount());
}

void PDFViewCtrlImpl::OnFlipSelectionChanged() {
  const int index = m_items.GetView()->GetSelectedIndex();
  const Layers* const layers = m_items.FindLayers(index);
  if (!layers) return;
  m_swipe.OnSelectionChanged();
  for (const int page : m_items.TakePagesToDrop()) m_pages.Remove(page);
  AbandonZoom();
  // A copy, since AttachLayers makes other layers the current ones.
  const Layers left = m_tree.GetCurrent();
  AttachLayers(*layers);
  if (left.viewer && left.viewer != layers->viewer) {
    // The viewer left behind goes back to its corner and to a magnification of 1, so that it isn't
    // still zoomed when the reader returns.
    left.viewer->ChangeView(0, 0, 1);
    left.SetSize(m_context.width, m_context.height);
  }
  // When the control has selected the item itself, the page must not be applied a second time.
  if (m_is_own_selection) return;
  const std::vector<int> pages = m_items.GetPages(index);
  const int current = m_context.engine->GetCurrentPage();
  // An item may show several pages. If it holds 4 and 5 and the engine is on 5, it stays there and
  // isn't taken back to 4.
  const bool is_current_here = std::find(pages.begin(), pages.end(), current) != pages.end();
  ApplyCurrentPage(is_current_here ? current : m_items.GetFirstPage(index));
}

// So that none is blank when it is drawn into sight.
void PDFViewCtrlImpl::PlaceCanvasesBeside() {
  if (m_context.IsContinuous() || !m_context.engine->GetDoc()) return;
  const int index = m_items.GetView()->GetSelectedIndex();
  std::vector<int> pages;
  for (const int item : {index - 1, index, index + 1}) {
    if (item < 0 || item >= m_items.GetCount()) continue;
    for (const int page : m_items.GetPages(item)) pages.push_back(page);
    if (item != index) m_pages.Place(m_items.GetSpreadRects(m_items.GetFirstPage(item)));
  }
  // With 2 to 7 on the three items, the canvases from 2 to 7 are kept. Without pages both
  // iterators are the end and must not be read.
  const auto [first, last] = std::minmax_element(pages.begin(), pages.end());
  if (first != pages.end()) m_pages.KeepRange(*first, *last);
}

}  // namespace folivex::Internal
