// Building the tree anew, for another document, mode or size.
#include "LumoraWinRT/View/PDFViewCtrlImpl.h"

namespace folivex::Internal {

void PDFViewCtrlImpl::RebuildContent() {
  ViewEngine& engine = *m_context.engine;
  // The zoom, the guard and the swipe belong to the tree that is about to be replaced, so they end
  // before it goes.
  AbandonZoom();
  m_jump_guard.Clear();
  m_swipe.End();
  // Both drop the tiles: the engine sends none again that it believes to be here.
  engine.ResetTiles();
  m_tiles.RemoveAll();
  m_pages.Clear();

  m_items.Rebuild();
  m_is_content_loaded = false;
  const Ref<Xaml::FlipView>& flip_view = m_items.GetView();
  // The handlers are added before the view enters the tree, so that its first Loaded can't be
  // missed.
  flip_view->Loaded.Add(Handle(&PDFViewCtrlImpl::OnContentLoaded));
  flip_view->SelectionChanged.Add(Handle(&PDFViewCtrlImpl::OnFlipSelectionChanged));
  flip_view->GetHost()->ViewChanged.Add(Handle(&PDFViewCtrlImpl::OnFlipHostViewChanged));
  if (m_context.IsContinuous()) {
    m_tree.ShowContinuous(flip_view);
    AttachLayers(m_tree.GetContinuous());
  } else {
    m_scroll_bars.ShowAtOnce();
    m_tree.ShowItems(flip_view);
  }
  SyncScrollViewerToEngine();
  // With a new document pending, OnContentLoaded refreshes instead.
  if (!m_is_set_doc_pending) RefreshView();
}

// Comes again whenever the control returns to a tree.
void PDFViewCtrlImpl::OnContentLoaded() {
  if (std::exchange(m_is_content_loaded, true)) return;
  m_items.DiscoverButtons(GetFlipViewButtonVisibility() == Xaml::Visibility::e_visible);
  // A page that was asked for while page changes were blocked is applied now that the items are
  // there to show it.
  if (std::exchange(m_are_page_changes_blocked, false)) ApplyCurrentPage(m_requested_page);
  ClearAndPlacePageCanvases();
  // Clears the flag as it asks, so OnSetDoc is raised once for a document.
  if (!std::exchange(m_is_set_doc_pending, false)) return;
  RefreshView();
  Notify(OnSetDoc);
}

void PDFViewCtrlImpl::PrepareContentForDocument() {
  // No page has this number, so page 1 of the next document differs from what was reported last.
  m_reported_page = -1;
  m_tiles.RemoveAll();
  m_pages.Clear();
  m_pages.RemoveAllPreviews();
}

void PDFViewCtrlImpl::LayOutDocument() {
  ViewEngine& engine = *m_context.engine;
  // A control without a size yet is left to OnSizeChanged.
  if (m_context.width > 0 && m_context.height > 0) {
    ResizeEngine();
    Notify(OnSize);
  }
  if (!m_context.IsContinuous()) engine.SetPageViewMode(engine.GetPageRefViewMode());
  engine.SetCurrentPage(1);
  m_requested_page = 1;
  RebuildContent();
  SetVScrollPosition(0);
  NotifyPageNumberChanged(1);
}

}  // namespace folivex::Internal
