// The pointer over the pages, and fingers that turn them.
#include "LumoraWinRT/View/PDFViewCtrlImpl.h"

namespace folivex::Internal {

void PDFViewCtrlImpl::OnRootPointerPressed(Xaml::PointerRoutedEventArgs& args) {
  m_swipe.OnPressed(args.device == Xaml::PointerDeviceType::e_touch);
}

void PDFViewCtrlImpl::OnRootPointerMoved(Xaml::PointerRoutedEventArgs& /*args*/) {}
void PDFViewCtrlImpl::OnRootTapped(Xaml::TappedRoutedEventArgs& /*args*/) {}
void PDFViewCtrlImpl::OnFlipHostViewChanged(const ViewChange& /*change*/) {}

}  // namespace folivex::Internal
