// The pointer over the pages, and fingers that turn them.
#include <algorithm>

#include "LumoraWinRT/View/PDFViewCtrlImpl.h"

namespace folivex::Internal {

void PDFViewCtrlImpl::OnRootPointerPressed(Xaml::PointerRoutedEventArgs& args) {
  const bool is_touch = args.device == Xaml::PointerDeviceType::e_touch;
  m_swipe.OnPressed(is_touch);
  if (!is_touch) return;
  const Ref<Xaml::ScrollViewerImpl>& viewer = m_tree.GetCurrent().viewer;
  m_scroll_bars.SetTouchStyle(true);
  if (m_context.IsContinuous()) {
    if (m_scroll_bars.GetMode() == Xaml::ScrollBarVisibility::e_auto) m_scroll_bars.Show();
    // The finger has stopped the view, which may have come far.
    if (m_is_view_moving) SlideWindow({});
  }
  if (viewer) m_jump_guard.Arm(viewer->GetVerticalOffset());
}

void PDFViewCtrlImpl::OnRootPointerMoved(Xaml::PointerRoutedEventArgs& args) {
  if (args.device == Xaml::PointerDeviceType::e_touch) return;
  m_scroll_bars.SetTouchStyle(false);
  if (m_context.IsContinuous()) m_scroll_bars.Show();
}

// What turned a page isn't meant for the app too.
void PDFViewCtrlImpl::OnRootTapped(Xaml::TappedRoutedEventArgs& args) {
  if (!m_swipe.IsPressed()) args.handled = true;
}

void PDFViewCtrlImpl::OnFlipHostViewChanged(const ViewChange& change) {
  if (!m_swipe.IsActive() || !mp_binding || m_context.IsContinuous()) return;
  ViewEngine& engine = *m_context.engine;
  const Ref<Xaml::FlipView>& flip_view = m_items.GetView();
  // An item counts from half its way on.
  const int nearest = static_cast<int>(flip_view->GetHost()->GetHorizontalOffset() - 2 + 0.49);
  const int index = std::clamp(nearest, 0, m_items.GetCount() - 1);
  if (index != m_items.GetClampedItemIndex(engine.GetSpreadEndPage())) {
    AbandonZoom();
    m_swipe.SetHasTurned();
    engine.SetCurrentPage(m_items.GetFirstPage(index));
    NotifyPageNumberChanged(engine.GetCurrentPage());
    RefreshView();
  }
  if (change.is_intermediate) return;
  const bool has_turned = m_swipe.HasTurned();
  m_swipe.End();
  if (has_turned) DropOldPicture();
  // The reader has come back, but the engine has fitted the page anew. Else the selection follows.
  if (has_turned && index == flip_view->GetSelectedIndex()) ApplyCurrentPage(engine.GetCurrentPage());
}

}  // namespace folivex::Internal
