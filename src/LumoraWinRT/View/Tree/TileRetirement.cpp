#include "LumoraWinRT/View/Tree/TileLayer.h"

namespace folivex::Internal {

void TileLayer::RetireEntry(Entries::iterator place) {
  Entry& retired = m_retired[place->first];
  if (retired.image) Drop(retired);
  retired = place->second;
  m_live.erase(place);
}

void TileLayer::ShiftBy(double vertical) {
  for (const Entries* const entries : {&m_live, &m_retired}) {
    for (const auto& [name, entry] : *entries) {
      if (entry.layer == m_tree.GetCurrent().tiles)
        entry.image->SetCanvasTop(entry.image->GetCanvasTop() + vertical);
    }
  }
}

void TileLayer::Retire(int key) {
  for (auto place = m_live.begin(); place != m_live.end();) {
    const auto next = std::next(place);
    if (place->first.first == key) RetireEntry(place);
    place = next;
  }
}

void TileLayer::RescaleRetired(double factor, double dx, double dy) {
  constexpr int front = 999;
  for (const auto& [name, entry] : m_retired) {
    if (entry.layer != m_tree.GetCurrent().tiles) continue;
    Xaml::ImageImpl& image = *entry.image;
    image.SetWidth(factor * image.GetWidth());
    image.SetHeight(factor * image.GetHeight());
    image.SetCanvasLeft(factor * image.GetCanvasLeft() + dx);
    image.SetCanvasTop(factor * image.GetCanvasTop() + dy);
    image.SetCanvasZIndex(front);
  }
}

void TileLayer::Sweep() {
  for (const auto& [name, entry] : m_retired) Drop(entry);
  m_retired.clear();
}

}  // namespace folivex::Internal
