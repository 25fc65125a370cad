#pragma once
#include <map>
#include <span>

#include <folivex/Runtime/Color.h>

#include "LumoraWinRT/View/Tree/FlipItems.h"
#include "LumoraWinRT/View/Tree/TallWindow.h"
#include "Platform/Xaml/Image.h"

namespace folivex::Internal {

// The paper of the pages in and near the view, and on it their previews, which show until the tiles have
// come.
class PageCanvases {
public:
  PageCanvases(const ViewContext& context, FlipItems& items, const ContentTree& tree,
               const TallWindow& window);

  // For the papers to come.
  void SetColor(const Color& color) { m_color = color; }
  // Makes those that are missing.
  void Place(std::span<const PageRect> pages);
  void KeepOnly(std::span<const PageRect> pages);
  void KeepRange(int first, int last);
  void Remove(int page);
  void Clear();

  // --- Previews. One whose page has no paper waits for it.

  void PlacePreview(flx::PDF::Tile preview);
  void RemovePreview(int page);
  void RemoveAllPreviews();

private:
  struct Paper {
    Ref<Xaml::CanvasImpl> canvas, layer;
  };

  // If both are there.
  void ShowPreview(int page);

  const ViewContext& m_context;
  FlipItems& m_items;
  const ContentTree& m_tree;
  const TallWindow& m_window;
  Color m_color = {255, 255, 255, 255};
  std::map<int, Paper> m_papers;
  std::map<int, Ref<Xaml::ImageImpl>> m_previews;
};

}  // namespace folivex::Internal
