#include "LumoraWinRT/View/Tree/TileLayer.h"

#include <utility>

namespace folivex::Internal {

TileLayer::TileLayer(const ViewContext& context, BitmapPool& pool, FlipItems& items, const ContentTree& tree,
                     const TallWindow& window)
    : m_context(context), m_pool(pool), m_items(items), m_tree(tree), m_window(window) {}

void TileLayer::Place(flx::PDF::Tile tile) {
  const Layers* const layers = m_context.IsContinuous()
                                   ? &m_tree.GetCurrent()
                                   : m_items.FindLayers(m_items.GetClampedItemIndex(tile.key));
  if (!layers || !layers->tiles) return m_pool.Add(std::move(tile.pixels));
  Entry& entry = m_live[{tile.key, tile.id}];
  if (entry.layer != layers->tiles) {
    if (entry.image) Drop(entry);
    entry = {Make<Xaml::ImageImpl>(), layers->tiles};
    entry.layer->Append(entry.image);
  }
  m_pool.Recycle(*entry.image);
  entry.image->SetSource(Xaml::WriteableBitmap::New(tile.width, tile.height, std::move(tile.pixels)));
  entry.image->SetWidth(tile.width / m_context.scale);
  entry.image->SetHeight(tile.height / m_context.scale);
  entry.image->SetCanvasLeft(tile.left / m_context.scale);
  entry.image->SetCanvasTop(tile.top / m_context.scale - m_window.GetOffset());
}

void TileLayer::Remove(int key, flx::PDF::TileId id) {
  if (id != flx::PDF::s_all_tiles) {
    const auto found = m_live.find({key, id});
    if (found != m_live.end()) RetireEntry(found);
    return;
  }
  std::erase_if(m_live, [&](const auto& live) {
    if (key != flx::PDF::s_all_grids && live.first.first != key) return false;
    Drop(live.second);
    return true;
  });
}

void TileLayer::Drop(const Entry& entry) {
  entry.layer->Remove(entry.image);
  m_pool.Recycle(*entry.image);
}

}  // namespace folivex::Internal
