#pragma once
#include <vector>

#include "PDF/View/Tiles/TileGrid.h"

namespace flx::PDF {

// What is worth drawing around the visible part of a canvas.
struct PrefetchState {
  // A job's worth: a piece of the region, at most as large as the view.
  struct Cell {
    Rect rect;
    // Those of its tiles that no nearer cell has, as far as the count allows. Ascending.
    std::vector<TileId> tiles = {};
  };

  // Nearest first.
  std::vector<Cell> cells;
  // Of the cells and the view, in the order in which they could be spared: the farthest first, the visible
  // ones last.
  std::vector<TileId> tiles;
};

// A region of `count` tiles, the visible ones among them, as square as the canvas allows.
PrefetchState ComputePrefetch(const TileGrid& grid, const Rect& visible, std::int64_t count);

// The keys of the spreads that are worth drawing ahead: the next, the previous, the second next and so on.
std::vector<int> GetSpreadsToPrefetch(int key, int last_key, int pages_per_spread, const TileBudget& budget);

// Readers go on more often than back, so of two spreads that are equally far the earlier one is farther.
double GetSpreadDistance(int key, int current_key);

}  // namespace flx::PDF
