#pragma once
#include <list>
#include <map>
#include <span>
#include <vector>

#include "PDF/View/Tiles/TileGrid.h"

namespace flx::PDF {

// How the pages lie on a grid. Tiles of different canvases don't join.
struct TileCanvas {
  friend bool operator==(const TileCanvas&, const TileCanvas&) = default;

  TileGrid grid;
  double zoom = 1;
  // Of the canvas in the pixels of the layout: below 0 where the view is larger and aligns the pages.
  int origin_x = 0, origin_y = 0;
};

enum class TileState {
  // To be drawn again.
  e_stale,
  // It shows the placeholder of a page. Until that has arrived, drawing it again would bring nothing new.
  e_awaits_page,
  e_ready
};

// The books on the tiles that the app holds; the pixels are the app's. It is told of each tile that goes.
// Guarding the store is up to the view.
class TileStore {
public:
  explicit TileStore(const TileCallbacks& callbacks) : m_callbacks(callbacks) {}

  // Makes the grid when it is missing. One of another canvas loses its tiles.
  void SetGridIfChanged(int key, const TileCanvas& canvas);
  // The app got the tile.
  void MarkDelivered(int key, TileId id, TileState state);
  // Of the held ones among them, the last is then the last to be evicted.
  void Touch(int key, std::span<const TileId> ids);
  // The tiles stay until they are drawn again.
  void InvalidateGrid(int key);
  // Those of all grids that await a page.
  void InvalidateAwaiting();

  bool HasGrid(int key, const TileCanvas& canvas) const;
  std::int64_t HeldTileCount() const { return std::ssize(m_lru); }
  std::vector<TileId> GetHeldTiles(int key) const;
  bool IsHeld(int key, TileId id) const { return Find(key, id) != nullptr; }
  bool IsReady(int key, TileId id) const;
  // Those that are stale, or not held.
  std::vector<TileId> FindMissing(int key, std::vector<TileId> ids) const;
  // Every tile of the grid is ready.
  bool IsComplete(int key) const;

  void RemoveTile(int key, TileId id);
  // The grid of the continuous modes, key 0, is reported as all.
  void RemoveGrid(int key);
  void RemoveOtherGrids(int kept_key) { EvictFarSpreads(kept_key, kept_key, -1); }
  void RemoveAll();
  // Down to the limit, the least recently used first.
  void EvictTiles(std::int64_t limit);
  // Whole grids that lie farther from the current spread than the kept one, the farthest first. False when
  // that doesn't reach the limit.
  bool EvictFarSpreads(int current_key, int kept_key, std::int64_t limit);

private:
  struct TileName {
    int key;
    TileId id;
  };
  // The most recently used tile is at the front.
  using TileLRU = std::list<TileName>;
  struct TileInfo {
    TileState state;
    TileLRU::iterator place;
  };
  struct HeldGrid {
    TileCanvas canvas;
    std::map<TileId, TileInfo> tiles = {};
  };

  const TileInfo* Find(int key, TileId id) const;

  const TileCallbacks& m_callbacks;
  std::map<int, HeldGrid> m_grids;
  TileLRU m_lru;
};

}  // namespace flx::PDF
