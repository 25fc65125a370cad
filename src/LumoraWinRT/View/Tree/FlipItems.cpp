/*
 * Maps pages to the items of a flip view and back, and makes the layers of an item on demand.
 * Rebuild fixes the reading direction and the item count, and GetItemIndex and GetFirstPage then
 * convert between the two numberings. Those conversions read the engine's mode afresh, so a change
 * of mode needs a Rebuild before they agree with the items. In continuous modes the view gets no
 * items and pages map to index 0.
 */
#include "LumoraWinRT/View/Tree/FlipItems.h"

#include <algorithm>

namespace folivex::Internal {

FlipItems::FlipItems(const ViewContext& context) : m_context(context), m_view(Make<Xaml::FlipView>()) {}

int FlipItems::CountItems() const {
  const std::int64_t page_count = m_context.engine->GetPageCount();
  std::int64_t count = page_count;
  // Five pages make three items either way: 1, 2-3, 4-5 with a cover, or 1-2, 3-4, 5 without. Four
  // pages make three with a cover and two without. An empty document still gets one item.
  if (flx::PDF::IsFacing(m_context.GetMode()))
    count = flx::PDF::HasCover(m_context.GetMode()) ? page_count / 2 + 1 : (page_count + 1) / 2;
  return static_cast<int>(std::max<std::int64_t>(count, 1));
}

void FlipItems::Rebuild() {
  m_layers.clear();
  m_buttons.clear();
  m_pages_to_drop.clear();
  // Taken over only here, so that the index arithmetic keeps matching the items that exist.
  m_right_to_left = m_next_right_to_left;
  m_view = Make<Xaml::FlipView>();
  m_view->SetWidth(m_context.width);
  m_view->SetHeight(m_context.height);
  if (m_context.IsContinuous()) return;
  m_view->SetIsReadBackwards(m_right_to_left);
  // Runs when an item is asked for, and files its layers under the index so that FindLayers can
  // reach them.
  m_view->SetItems(CountItems(), [this](int index) {
    Layers layers = Layers::Make(Make<Xaml::ScrollViewerImpl>());
    layers.viewer->SetZoomMode(Xaml::ZoomMode::e_enabled);
    layers.viewer->SetWidth(m_context.width);
    layers.viewer->SetHeight(m_context.height);
    layers.SetSize(m_context.width, m_context.height);
    layers.overlay->SetTag(String("AC_" + std::to_string(index)));
    return Ref<Xaml::UIElement>(m_layers.insert_or_assign(index, std::move(layers)).first->second.viewer);
  });
}

Layers* FlipItems::FindLayers(int index) {
  if (index < 0 || index >= GetCount()) return nullptr;
  // Called for its effect: it has the item made if need be, and with it the map entry that at()
  // relies on.
  m_view->GetItem(index);
  return &m_layers.at(index);
}

int FlipItems::GetItemIndex(int page) const {
  const flx::PDF::PagePresentationMode mode = m_context.GetMode();
  if (flx::PDF::IsContinuous(mode)) return 0;
  // Page 5 is on item 4 singly, on 5 / 2 = 2 with a cover, and on (5 - 1) / 2 = 2 in plain pairs.
  // Read from right to left with three items, 2 becomes 3 - 1 - 2 = 0.
  const int index = !flx::PDF::IsFacing(mode)  ? page - 1
                    : flx::PDF::HasCover(mode) ? page / 2
                                               : (page - 1) / 2;
  return m_right_to_left ? GetCount() - 1 - index : index;
}

int FlipItems::GetClampedItemIndex(int page) const {
  return m_context.IsContinuous() ? 0 : std::min(GetItemIndex(page), GetCount() - 1);
}

int FlipItems::GetFirstPage(int index) const {
  const flx::PDF::PagePresentationMode mode = m_context.GetMode();
  if (flx::PDF::IsContinuous(mode)) return m_context.engine->GetCurrentPage();
  // Mirrored back first, since the formulas below count from the start of the document.
  if (m_right_to_left) index = GetCount() - 1 - index;
  if (!flx::PDF::IsFacing(mode)) return index + 1;
  // With a cover, item 0 gives page 1 through the max and item 2 gives page 4; without one, item 2
  // gives page 5.
  return flx::PDF::HasCover(mode) ? std::max(2 * index, 1) : 2 * index + 1;
}

std::vector<int> FlipItems::GetPages(int index) const {
  const flx::PDF::PagePresentationMode mode = m_context.GetMode();
  if (flx::PDF::IsContinuous(mode)) return {};
  const int first = GetFirstPage(index);
  std::vector<int> pages = {first};
  const bool is_cover = flx::PDF::HasCover(mode) && first == 1;
  // The cover stands alone, and so does a last page that has no partner.
  if (flx::PDF::IsFacing(mode) && !is_cover && first < m_context.engine->GetPageCount())
    pages.push_back(first + 1);
  return pages;
}

std::vector<PageRect> FlipItems::GetSpreadRects(int page) const {
  const ViewEngine& engine = *m_context.engine;
  if (page < 1 || page > engine.GetPageCount()) return {};
  // Tried out on a copy, which leaves the engine's work alone.
  flx::PDF::Viewport spread = engine.GetViewport();
  // The mode must be set before going to the page, so that the copy lays out a single spread and
  // not the continuous column.
  spread.SetViewMode(engine.GetPageRefViewMode());
  spread.GoToPage(page);
  std::vector<double> numbers;
  engine.GetPageRects(spread,
                      {0, 0, static_cast<double>(spread.GetWidth()), static_cast<double>(spread.GetHeight())},
                      numbers);
  return ToPageRects(numbers, m_context.scale);
}

void FlipItems::QueuePagesToDrop() {
  const std::vector<int> pages = GetPages(m_view->GetSelectedIndex());
  // Adds to what is already queued; the set drops duplicates, and TakePagesToDrop empties it.
  m_pages_to_drop.insert(pages.begin(), pages.end());
}

void FlipItems::DiscoverButtons(bool are_visible) {
  // Buttons found once are kept until Rebuild makes another view.
  if (!m_buttons.empty()) return;
  const Ref<Xaml::UIElement> grid = m_view->GetVisualChild(0);
  const Ref<Xaml::UIElement> border = grid->GetVisualChild(0);
  const Ref<Xaml::UIElement> parts = border->GetVisualChild(0);
  for (int i = 0; i < parts->GetVisualChildrenCount(); ++i)
    if (const auto button = parts->GetVisualChild(i).As<Xaml::Button>()) m_buttons.emplace_back(button);
  ShowButtons(are_visible);
}

void FlipItems::ShowButtons(bool are_visible) {
  for (const Ref<Xaml::UIElement>& button : m_buttons) {
    button->SetOpacity(are_visible ? 1 : 0);
    // An invisible button would otherwise still take taps.
    button->SetIsHitTestVisible(are_visible);
  }
}

}  // namespace folivex::Internal
