#pragma once
#include <optional>
#include <span>
#include <vector>

#include "PDF/Base/Rect.h"
#include "PDF/Render/PDFAGG/Pixels/IntBox.h"
#include "PDF/View/Tiles/Tile.h"

namespace flx::PDF {

// A canvas cut into squares; those of the last column and row are cut to it. All in canvas pixels.
struct TileGrid {
  int GetColumnCount() const;
  int GetRowCount() const;
  std::int64_t GetTileCount() const { return std::int64_t{GetColumnCount()} * GetRowCount(); }
  IntBox GetTileRect(TileId id) const;
  // Ascending. Edges count, and a rectangle outside the canvas is moved into it.
  std::vector<TileId> GetTilesInRect(const Rect& rect) const;
  // The box around the tiles.
  IntBox GetCover(std::span<const TileId> ids) const;
  // The rest of that box, when it is one rectangle. The ids must ascend.
  std::optional<IntBox> FindGap(std::span<const TileId> ids) const;

  friend bool operator==(const TileGrid&, const TileGrid&) = default;

  // All above 0.
  int width = 1, height = 1, tile_size = 1;
};

// Tiles overlap their neighbours to the right and below, so that no seam shows when an app scales them.
inline constexpr int s_tile_border = 1;
inline IntBox AddTileBorder(const IntBox& box) {
  return {box.x1, box.y1, box.x2 + s_tile_border, box.y2 + s_tile_border};
}

// How many tiles a view of some size may hold.
struct TileBudget {
  // The sides must be above 0. The tiles of one view are granted however few the bytes.
  static TileBudget Compute(int view_width, int view_height, double bytes);
  // For the region around the view, its own tiles included. Page by page, some are left for other spreads.
  std::int64_t GetPrefetchCount(bool is_continuous) const;

  int tile_size = 0;
  // The most that the view can touch at once.
  std::int64_t tiles_per_view = 0;
  // What the bytes pay for.
  std::int64_t tile_budget = 0;
  // That, and those that a view touches in addition when it lies across the grid.
  std::int64_t max_tiles = 0;
};

}  // namespace flx::PDF
