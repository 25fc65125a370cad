#include "PDF/View/Tiles/Tile.h"

#include <utility>

#include "PDF/View/Drawing/IgnoringFailure.h"

namespace flx::PDF {

// The view's books on its tiles must stay right whatever the app does.

void TileCallbacks::Deliver(Tile tile) const noexcept {
  if (ready) IgnoringFailure([&] { ready(data, std::move(tile)); });
}

std::vector<std::uint8_t> TileCallbacks::GetMemory(std::size_t bytes) const noexcept {
  std::vector<std::uint8_t> memory;
  if (get_memory) IgnoringFailure([&] { memory = get_memory(data, bytes); });
  memory.clear();
  return memory;
}

void TileCallbacks::Remove(int key, TileId id, int preview_page) const noexcept {
  if (remove) IgnoringFailure([&] { remove(data, key, id, preview_page); });
}

}  // namespace flx::PDF
