#include "PDF/View/Tile.h"

#include <utility>

namespace flx::PDF {

// The view's books on its tiles must stay right whatever the app does.

void TileCallbacks::Deliver(Tile tile) const noexcept {
  try {
    if (ready) ready(data, std::move(tile));
  } catch (...) {
  }
}

void TileCallbacks::Remove(int key, TileId id, int preview_page) const noexcept {
  try {
    if (remove) remove(data, key, id, preview_page);
  } catch (...) {
  }
}

}  // namespace flx::PDF
