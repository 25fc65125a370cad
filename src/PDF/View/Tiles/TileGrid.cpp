/*
 * Does the arithmetic of a canvas cut into squares, and of how many such squares a view may hold.
 * Ids run row by row, so column and row come from the remainder and quotient by the column count,
 * and lists built in that order ascend, which FindGap's binary search needs.
 */
#include "PDF/View/Tiles/TileGrid.h"

#include <algorithm>

#include "Common/Numbers.h"

namespace flx::PDF {

namespace {

// The tiles of a very narrow view cost more to keep books on than their pixels do.
constexpr std::int64_t s_max_tile_budget = 4096;

// Rounds up without overflow: 1000 pixels in tiles of 256 give 999 / 256 + 1 = 4. The length must
// be above 0.
int CountTiles(int length, int tile_size) { return (length - 1) / tile_size + 1; }

std::int64_t GetArea(const IntBox& box) { return std::int64_t{box.Width()} * box.Height(); }

}  // namespace

int TileGrid::GetColumnCount() const { return CountTiles(width, tile_size); }

int TileGrid::GetRowCount() const { return CountTiles(height, tile_size); }

IntBox TileGrid::GetTileRect(TileId id) const {
  const int left = static_cast<int>(id % GetColumnCount()) * tile_size;
  const int top = static_cast<int>(id / GetColumnCount()) * tile_size;
  return {left, top, left + std::min(tile_size, width - left), top + std::min(tile_size, height - top)};
}

std::vector<TileId> TileGrid::GetTilesInRect(const Rect& rect) const {
  const auto locate = [this](double position, int length) {
    return static_cast<int>(Common::Clip(position, 0, length - 1)) / tile_size;
  };
  const int first_column = locate(rect.x1, width), last_column = locate(rect.x2, width);
  std::vector<TileId> ids;
  // The row is 64 bits wide so that its product with the column count can't overflow an int.
  for (TileId row = locate(rect.y1, height); row <= locate(rect.y2, height); ++row) {
    for (int column = first_column; column <= last_column; ++column)
      ids.push_back(row * GetColumnCount() + column);
  }
  return ids;
}

IntBox TileGrid::GetCover(std::span<const TileId> ids) const {
  IntBox cover;
  for (const TileId id : ids) cover = Union(cover, GetTileRect(id));
  return cover;
}

std::optional<IntBox> TileGrid::FindGap(std::span<const TileId> ids) const {
  const IntBox cover = GetCover(ids);
  IntBox gap;
  std::int64_t area = 0;
  // Edges count in GetTilesInRect, so the last pixel is passed instead of the end: a cover up to
  // 512 would otherwise bring in the column that starts there.
  for (const TileId id : GetTilesInRect(Rect(cover.x1, cover.y1, cover.x2 - 1, cover.y2 - 1))) {
    if (std::binary_search(ids.begin(), ids.end(), id)) continue;
    gap = Union(gap, GetTileRect(id));
    area += GetArea(GetTileRect(id));
  }
  // The missing tiles form a rectangle just when their areas add up to their common box. In a grid
  // of 2 by 2, holding 0, 1 and 2 leaves tile 3, which passes; holding 0 and 3 leaves a diagonal,
  // half of its box, which doesn't.
  if (area == 0 || area != GetArea(gap)) return std::nullopt;
  return gap;
}

TileBudget TileBudget::Compute(int view_width, int view_height, double bytes) {
  TileBudget budget;
  // Half the view's width, rounded up. A view of 1000 by 1600 gets tiles of 500, so 2 columns and
  // 4 rows, and touches up to 3 by 5 = 15 when it lies across the grid.
  const int side = budget.tile_size = CountTiles(view_width, 2);
  const std::int64_t columns = CountTiles(view_width, side), rows = CountTiles(view_height, side);
  budget.tiles_per_view = (rows + 1) * (columns + 1);
  const double bytes_per_row = 4.0 * side * side * static_cast<double>(columns);
  // Only whole rows are paid for. In that view a row takes 2,000,000 bytes, so 40,000,000 bytes
  // give 20 rows or 40 tiles, and a maximum of 40 + 15 - 8 = 47.
  const std::int64_t rows_that_fit = std::clamp(Common::SaturatedInteger<std::int64_t>(bytes / bytes_per_row),
                                                std::int64_t{0}, s_max_tile_budget / columns);
  budget.tile_budget = std::max(rows_that_fit * columns, budget.tiles_per_view);
  budget.max_tiles = budget.tile_budget + budget.tiles_per_view - rows * columns;
  return budget;
}

std::int64_t TileBudget::GetPrefetchCount(bool is_continuous) const {
  return is_continuous ? tile_budget : std::max(tile_budget - tiles_per_view, tiles_per_view);
}

}  // namespace flx::PDF
