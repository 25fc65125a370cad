/*
 * Builds the element tree around the pages and switches it between the flip view and the
 * continuous viewer. Layers::Make fills a viewer with its stacked canvases, and the tree keeps
 * such sets for the continuous viewer and for whatever is current. Showing a mode changes only the
 * root's children, so the caller still has to name the current layers through SetCurrent.
 */
#include "LumoraWinRT/View/Tree/ContentTree.h"

#include <utility>

namespace folivex::Internal {

Layers Layers::Make(Ref<Xaml::ScrollViewerImpl> viewer) {
  Layers layers = {std::move(viewer), folivex::Make<Xaml::CanvasImpl>(), folivex::Make<Xaml::CanvasImpl>(),
                   folivex::Make<Xaml::CanvasImpl>(), folivex::Make<Xaml::CanvasImpl>()};
  // Later children are drawn above earlier ones, so this order puts the tiles over the paper and
  // the overlay on top.
  for (const Ref<Xaml::CanvasImpl>& layer : {layers.pages, layers.tiles, layers.overlay})
    layers.content->Append(layer);
  // So that the pointer meets it everywhere.
  layers.overlay->SetBackground(Xaml::SolidColorBrush::New({}));
  layers.viewer->SetContent(layers.content);
  return layers;
}

void Layers::SetSize(double width, double height) const {
  for (const Ref<Xaml::CanvasImpl>& canvas : {content, overlay, tiles, pages}) {
    canvas->SetWidth(width);
    canvas->SetHeight(height);
  }
}

ContentTree::ContentTree(const Ref<Xaml::GridImpl>& scroll_bar_host)
    : m_root(Make<Xaml::GridImpl>()), m_outer_grid(Make<Xaml::GridImpl>()) {
  m_continuous = Layers::Make(MakeContinuousViewer());
  m_outer_grid->Append(m_continuous.viewer);
  m_outer_grid->Append(scroll_bar_host);
  PrepareStandby();
}

void ContentTree::SetCurrent(const Layers& layers) {
  m_current = layers;
  // The overlay may be another one, and has to come along when the viewers are swapped.
  if (layers.viewer == m_continuous.viewer) m_continuous = layers;
}

void ContentTree::SetSize(double width, double height) {
  const auto set_size = [&](Xaml::Element& element) {
    element.SetWidth(width);
    element.SetHeight(height);
  };
  set_size(*m_outer_grid);
  // The scroll bar host is a child of this grid too and gets the same size.
  for (const Ref<Xaml::Element>& child : m_outer_grid->GetVisualChildren()) set_size(*child);
}

void ContentTree::ShowItems(const Ref<Xaml::FlipView>& flip_view) {
  m_root->Clear();
  m_root->Append(flip_view);
}

void ContentTree::ShowContinuous(const Ref<Xaml::FlipView>& flip_view) {
  m_root->Clear();
  flip_view->SetOpacity(0);
  // Opacity alone would leave it catching the pointer.
  flip_view->SetIsHitTestVisible(false);
  m_root->Append(flip_view);
  m_root->Append(m_outer_grid);
  // The viewer is kept but its content is replaced; m_current holds the former canvases until
  // SetCurrent is called.
  m_continuous = Layers::Make(m_continuous.viewer);
}

}  // namespace folivex::Internal
