/*
 * Keeps one plain coloured canvas per page in the pages layer and records it in m_papers with the
 * layer it was put in. Place fills in what is missing, while KeepOnly, KeepRange and Clear thin
 * the map out through Remove. The canvas and its map entry therefore go together, and calling
 * Place again with the same pages adds nothing.
 */
#include "LumoraWinRT/View/PageCanvases.h"

#include <algorithm>

namespace folivex::Internal {

PageCanvases::PageCanvases(const ViewContext& context, FlipItems& items, const ContentTree& tree,
                           const TallWindow& window)
    : m_context(context), m_items(items), m_tree(tree), m_window(window) {}

void PageCanvases::Place(std::span<const PageRect> pages) {
  for (const PageRect& page : pages) {
    if (m_papers.contains(page.page)) continue;
    // Continuous modes share the current layers; otherwise the page's flip item supplies them, and
    // a page without an item is passed over.
    const Layers* const layers =
        m_context.IsContinuous() ? &m_tree.GetCurrent() : m_items.FindLayers(m_items.GetItemIndex(page.page));
    if (!layers) continue;
    const Ref<Xaml::CanvasImpl> canvas = Make<Xaml::CanvasImpl>();
    canvas->SetWidth(page.rect.width);
    canvas->SetHeight(page.rect.height);
    canvas->SetCanvasLeft(page.rect.x);
    // The rectangle is in document coordinates, so the window's offset comes off to get the place
    // on the canvas.
    canvas->SetCanvasTop(page.rect.y - m_window.GetOffset());
    canvas->SetBackground(Xaml::SolidColorBrush::New(m_color));
    layers->pages->InsertAt(0, canvas);
    m_papers[page.page] = {canvas, layers->pages};
  }
}

void PageCanvases::KeepOnly(std::span<const PageRect> pages) {
  // Collected first, because Remove erases from the map that the loop is walking.
  std::vector<int> gone;
  for (const auto& [number, paper] : m_papers) {
    const auto is_it = [number = number](const PageRect& page) { return page.page == number; };
    if (std::none_of(pages.begin(), pages.end(), is_it)) gone.push_back(number);
  }
  for (const int page : gone) Remove(page);
}

void PageCanvases::KeepRange(int first, int last) {
  std::vector<int> gone;
  for (const auto& [number, paper] : m_papers)
    if (number < first || number > last) gone.push_back(number);
  for (const int page : gone) Remove(page);
}

void PageCanvases::Remove(int page) {
  const auto found = m_papers.find(page);
  if (found == m_papers.end()) return;
  found->second.canvas->Clear();
  found->second.layer->Remove(found->second.canvas);
  m_papers.erase(found);
}

void PageCanvases::Clear() {
  while (!m_papers.empty()) Remove(m_papers.begin()->first);
}

void PageCanvases::PlacePreview(flx::PDF::Tile /*preview*/) {}
void PageCanvases::RemovePreview(int page) { m_previews.erase(page); }
void PageCanvases::RemoveAllPreviews() { m_previews.clear(); }

}  // namespace folivex::Internal
