#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

namespace flx::PDF {

// Counted row by row within a grid.
using TileId = std::int64_t;
// In a removal, every tile of the grid and every grid.
inline constexpr TileId s_all_tiles = -1;
inline constexpr int s_all_grids = -1;

// A square of the canvas as a tiled view hands it over, or the preview of a page.
struct Tile {
  // Rows without padding of blue, green, red and alpha, premultiplied.
  std::vector<std::uint8_t> pixels = {};
  // In canvas pixels. The size includes a border at the right and the bottom, which the neighbours overlap.
  int left = 0, top = 0, width = 0, height = 0;
  // The grid: 0 in the continuous modes, else the last page of the spread.
  int key = 0;
  TileId id = 0;
  // False while the drawing goes on: the tile will come again.
  bool is_finished = false;
  // It was drawn ahead, and isn't in sight yet.
  bool is_prefetch = false;
  // Tiles come in batches. How many follow this one, and whether it opens its batch.
  int remaining = 0;
  bool is_first = false;
  int canvas_width = 0, canvas_height = 0;
  // Of a whole tile, with the border.
  int tile_size = 0;
  int columns = 0, rows = 0;
  // Of a preview; 0 for a tile.
  int preview_page = 0;
};

// The tile replaces an earlier one of the same key and id.
using TileReadyCallback = void (*)(void* data, Tile tile);
// With a preview page above 0, it is that page's preview that goes.
using RemoveTilesCallback = void (*)(void* data, int key, TileId id, int preview_page);

// A buffer that the app no longer needs, for the next tile. Its size doesn't matter, and its capacity should
// reach the bytes asked for. New memory costs more time than most drawing.
using TileMemoryCallback = std::vector<std::uint8_t> (*)(void* data, std::size_t bytes);

// How tiles reach the app. Each function may be null, and what they throw is dropped.
struct TileCallbacks {
  void Deliver(Tile tile) const noexcept;
  void Remove(int key, TileId id, int preview_page = 0) const noexcept;
  // Empty.
  std::vector<std::uint8_t> GetMemory(std::size_t bytes) const noexcept;

  TileReadyCallback ready = nullptr;
  RemoveTilesCallback remove = nullptr;
  void* data = nullptr;
  // Called like `ready`.
  TileMemoryCallback get_memory = nullptr;
};

}  // namespace flx::PDF
