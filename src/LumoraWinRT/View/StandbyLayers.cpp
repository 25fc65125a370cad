/*
 * Builds the scroll viewer of the continuous modes, which scrolls both ways and can zoom.
 */
#include "LumoraWinRT/View/ContentTree.h"

namespace folivex::Internal {

Ref<Xaml::ScrollViewerImpl> ContentTree::MakeContinuousViewer() {
  const Ref<Xaml::ScrollViewerImpl> viewer = Make<Xaml::ScrollViewerImpl>();
  // Hidden rather than disabled: the content may still be larger than the viewport and scroll,
  // only without visible bars.
  viewer->SetHorizontalScrollBarVisibility(Xaml::ScrollBarVisibility::e_hidden);
  viewer->SetVerticalScrollBarVisibility(Xaml::ScrollBarVisibility::e_hidden);
  viewer->SetHorizontalScrollMode(Xaml::ScrollMode::e_enabled);
  viewer->SetVerticalScrollMode(Xaml::ScrollMode::e_enabled);
  viewer->SetZoomMode(Xaml::ZoomMode::e_enabled);
  return viewer;
}

void ContentTree::PrepareStandby() {}
void ContentTree::SwapInStandby() {}
void ContentTree::DropRetired() {}

}  // namespace folivex::Internal
