#include "PDF/View/Tiles/TilePrefetch.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "PDF/Render/PDFAGG/Coverage/ClipStack.h"

namespace flx::PDF {

namespace {

// Anything thinner isn't worth a cell.
constexpr double s_min_cell_side = 0.5;

// A rectangle along one axis.
struct Span {
  double GetLength() const { return high - low; }
  void Grow(double amount) {
    low -= amount / 2;
    high += amount / 2;
  }
  // Moves it between 0 and the limit, and cuts what doesn't fit.
  void FitInto(double limit) {
    const double length = std::min(GetLength(), limit);
    low = std::clamp(low, 0.0, limit - length);
    high = low + length;
  }

  double low, high;
};

// What one side loses at the edge of the canvas, the other gains.
Rect ChooseRegion(const TileGrid& grid, const Rect& visible, double area) {
  const double centre_x = (visible.x1 + visible.x2) / 2, centre_y = (visible.y1 + visible.y2) / 2;
  Span x = {centre_x, centre_x}, y = {centre_y, centre_y};
  x.Grow(std::sqrt(area));
  x.FitInto(grid.width);
  y.Grow(area / x.GetLength());
  y.FitInto(grid.height);
  x.Grow(area / y.GetLength() - x.GetLength());
  x.FitInto(grid.width);
  return Rect(x.low, y.low, x.high, y.high);
}

// The visible span first, then pieces of its length on both sides up to the ends of the region.
std::vector<Span> CutIntoViews(Span region, Span visible) {
  const double step = visible.GetLength();
  std::vector<Span> spans = {visible};
  for (double low = visible.high; region.high - low >= s_min_cell_side; low = spans.back().high)
    spans.push_back({low, std::min(low + step, region.high)});
  for (double high = visible.low; high - region.low >= s_min_cell_side; high = spans.back().low)
    spans.push_back({std::max(high - step, region.low), high});
  return spans;
}

// Four times the square of the distance between the centres, which orders them as well.
double MeasureDistance(const Rect& first, const Rect& second) {
  const double dx = first.x1 + first.x2 - second.x1 - second.x2;
  const double dy = first.y1 + first.y2 - second.y1 - second.y2;
  return dx * dx + dy * dy;
}

// Nearest first, without the visible one.
std::vector<Rect> CutIntoCells(const Rect& region, const Rect& visible) {
  if (std::min(visible.x2 - visible.x1, visible.y2 - visible.y1) < s_min_cell_side) return {};
  const std::vector<Span> columns = CutIntoViews({region.x1, region.x2}, {visible.x1, visible.x2});
  std::vector<Rect> cells;
  for (const Span& row : CutIntoViews({region.y1, region.y2}, {visible.y1, visible.y2})) {
    for (const Span& column : columns) cells.emplace_back(column.low, row.low, column.high, row.high);
  }
  cells.erase(cells.begin());
  std::stable_sort(cells.begin(), cells.end(), [&](const Rect& first, const Rect& second) {
    return MeasureDistance(first, visible) < MeasureDistance(second, visible);
  });
  return cells;
}

}  // namespace

PrefetchState ComputePrefetch(const TileGrid& grid, const Rect& visible, std::int64_t count) {
  const std::vector<TileId> visible_tiles = grid.GetTilesInRect(visible);
  std::set<TileId> chosen(visible_tiles.begin(), visible_tiles.end());
  const auto has_room = [&] { return std::ssize(chosen) < count; };
  const double area = static_cast<double>(count) * grid.tile_size * grid.tile_size;

  PrefetchState state;
  for (const Rect& rect : CutIntoCells(ChooseRegion(grid, visible, area), visible)) {
    if (!has_room()) break;
    PrefetchState::Cell cell = {rect};
    // Tiles beyond the count would push out others of the region, which would then be drawn again and again.
    for (const TileId id : grid.GetTilesInRect(rect)) {
      if (has_room() && chosen.insert(id).second) cell.tiles.push_back(id);
    }
    state.tiles.insert(state.tiles.end(), cell.tiles.begin(), cell.tiles.end());
    state.cells.push_back(std::move(cell));
  }
  const auto measure = [&](TileId id) { return MeasureDistance(ToRect(grid.GetTileRect(id)), visible); };
  std::stable_sort(state.tiles.begin(), state.tiles.end(),
                   [&](TileId first, TileId second) { return measure(first) > measure(second); });
  state.tiles.insert(state.tiles.end(), visible_tiles.begin(), visible_tiles.end());
  return state;
}

std::vector<int> GetSpreadsToPrefetch(int key, int last_key, int pages_per_spread, const TileBudget& budget) {
  std::vector<int> keys;
  const auto has_room = [&] { return budget.tiles_per_view * (std::ssize(keys) + 1) < budget.max_tiles; };
  const int reach = std::max(last_key - key, key - 1);
  for (int distance = pages_per_spread; distance <= reach && has_room(); distance += pages_per_spread) {
    if (distance <= last_key - key) keys.push_back(key + distance);
    if (distance < key && has_room()) keys.push_back(key - distance);
  }
  return keys;
}

double GetSpreadDistance(int key, int current_key) {
  return key < current_key ? current_key - key + 0.5 : key - current_key;
}

}  // namespace flx::PDF
