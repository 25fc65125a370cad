#pragma once
#include <map>
#include <set>
#include <utility>
#include <vector>

#include "LumoraWinRT/View/Engine/ViewContext.h"
#include "LumoraWinRT/View/Tree/ContentTree.h"

namespace folivex::Internal {

// The flip view with an item for each page or pair, and which page is shown by which item. Items count from
// 0.
class FlipItems {
public:
  explicit FlipItems(const ViewContext& context);

  // Makes a new flip view, without a selected item, for the pages and the mode that the engine has now.
  void Rebuild();
  const Ref<Xaml::FlipView>& GetView() const { return m_view; }
  int GetCount() const { return m_view->GetItemCount(); }
  // Makes the item when it is first asked for. Null when there is none.
  Layers* FindLayers(int index);

  // --- Pages and items. In a continuous mode everything is on item 0.

  // Counts from the next Rebuild on: the items then run from the last page to the first.
  void SetRightToLeft(bool right_to_left) { m_next_right_to_left = right_to_left; }
  bool IsRightToLeft() const { return m_next_right_to_left; }
  // Of a page beyond the document too.
  int GetItemIndex(int page) const;
  int GetClampedItemIndex(int page) const;
  int GetFirstPage(int index) const;
  // Those that exist.
  std::vector<int> GetPages(int index) const;
  // How the pages will lie once the reader has turned to this one.
  std::vector<PageRect> GetSpreadRects(int page) const;

  // --- Pages whose canvases are of another zoom, and go when the reader turns on

  // Those of the selected item.
  void QueuePagesToDrop();
  std::set<int> TakePagesToDrop() { return std::exchange(m_pages_to_drop, {}); }

  // --- The arrows

  // Once the view has been loaded.
  void DiscoverButtons(bool are_visible);
  void ShowButtons(bool are_visible);

private:
  int CountItems() const;

  const ViewContext& m_context;
  Ref<Xaml::FlipView> m_view;
  std::map<int, Layers> m_layers;
  bool m_right_to_left = false, m_next_right_to_left = false;
  std::set<int> m_pages_to_drop;
  std::vector<Ref<Xaml::UIElement>> m_buttons;
};

}  // namespace folivex::Internal
