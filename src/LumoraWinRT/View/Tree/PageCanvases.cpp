/*
 * Keeps the paper of each placed page, and on it a preview image if one has arrived. Papers and
 * previews live in separate maps and may come in either order: Place and PlacePreview both end in
 * ShowPreview, which joins them once both exist. Removing a paper leaves its preview in
 * m_previews, so the image returns when the page is placed again. RemovePreview and
 * RemoveAllPreviews are what discard the images.
 */
#include "LumoraWinRT/View/Tree/PageCanvases.h"

#include <algorithm>

namespace folivex::Internal {

PageCanvases::PageCanvases(const ViewContext& context, FlipItems& items, const ContentTree& tree,
                           const TallWindow& window)
    : m_context(context), m_items(items), m_tree(tree), m_window(window) {}

void PageCanvases::Place(std::span<const PageRect> pages) {
  for (const PageRect& page : pages) {
    if (m_papers.contains(page.page)) continue;
    const Layers* const layers =
        m_context.IsContinuous() ? &m_tree.GetCurrent() : m_items.FindLayers(m_items.GetItemIndex(page.page));
    // Such a page isn't recorded, so a later Place tries it again.
    if (!layers) continue;
    const Ref<Xaml::CanvasImpl> canvas = Make<Xaml::CanvasImpl>();
    canvas->SetWidth(page.rect.width);
    canvas->SetHeight(page.rect.height);
    canvas->SetCanvasLeft(page.rect.x);
    canvas->SetCanvasTop(page.rect.y - m_window.GetOffset());
    canvas->SetBackground(Xaml::SolidColorBrush::New(m_color));
    // Goes beneath the papers already in the layer.
    layers->pages->InsertAt(0, canvas);
    m_papers[page.page] = {canvas, layers->pages};
    ShowPreview(page.page);
  }
}

void PageCanvases::KeepOnly(std::span<const PageRect> pages) {
  // Gathered before removal, since erasing an entry inside the loop would invalidate the iterator
  // in use.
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
  // Lets go of the preview image first: an element can have only one parent, and this one may be
  // appended to a new paper later.
  found->second.canvas->Clear();
  found->second.layer->Remove(found->second.canvas);
  m_papers.erase(found);
}

void PageCanvases::Clear() {
  while (!m_papers.empty()) Remove(m_papers.begin()->first);
}

void PageCanvases::PlacePreview(flx::PDF::Tile preview) {
  const int page = preview.preview_page;
  // The page may have changed since.
  RemovePreview(page);
  const Ref<Xaml::ImageImpl> image = Make<Xaml::ImageImpl>();
  // The pixels are moved out of the tile, which is why it is taken by value.
  image->SetSource(Xaml::WriteableBitmap::New(preview.width, preview.height, std::move(preview.pixels)));
  m_previews[page] = image;
  ShowPreview(page);
}

void PageCanvases::ShowPreview(int page) {
  const auto paper = m_papers.find(page);
  const auto preview = m_previews.find(page);
  if (paper == m_papers.end() || preview == m_previews.end()) return;
  const double width = paper->second.canvas->GetWidth(), height = paper->second.canvas->GetHeight();
  Xaml::ImageImpl& image = *preview->second;
  // It lies as the page does in the document.
  const int turns = m_context.engine->GetRotation();
  // The image keeps its unrotated shape, so a quarter turn to either side swaps the paper's width
  // and height.
  image.SetWidth(turns % 2 == 0 ? width : height);
  image.SetHeight(turns % 2 == 0 ? height : width);
  // Turning about the top left corner swings the image off the paper, and the shift brings it
  // back. On a paper of 600 by 800 with one turn, the image is 800 by 600, covers x from -600 to 0
  // once turned, and is moved right by 600.
  image.SetRenderTransform({turns, turns == 1 || turns == 2 ? width : 0, turns >= 2 ? height : 0});
  paper->second.canvas->Append(preview->second);
}

void PageCanvases::RemovePreview(int page) {
  const auto preview = m_previews.find(page);
  if (preview == m_previews.end()) return;
  // Without a paper the image was only waiting, and there is nothing to detach.
  if (const auto paper = m_papers.find(page); paper != m_papers.end())
    paper->second.canvas->Remove(preview->second);
  m_previews.erase(preview);
}

void PageCanvases::RemoveAllPreviews() {
  // Or else they never come again.
  if (m_context.engine) m_context.engine->RemovePreviews();
  while (!m_previews.empty()) RemovePreview(m_previews.begin()->first);
}

}  // namespace folivex::Internal
