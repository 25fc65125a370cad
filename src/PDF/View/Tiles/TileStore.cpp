/*
 * Keeps the books on the tiles that the app holds: a map of grids by key, each with its tiles, and
 * one list of all tiles across the grids, most recently used first. Each tile stores its place in
 * that list, so whatever adds or removes a tile must change both. A grid has to be set before
 * tiles are marked in it. Removals are reported to the app after the books are up to date.
 */
#include "PDF/View/Tiles/TileStore.h"

#include <algorithm>

#include "PDF/View/Tiles/TilePrefetch.h"

namespace flx::PDF {

void TileStore::SetGridIfChanged(int key, const TileCanvas& canvas) {
  if (!HasGrid(key, canvas)) RemoveGrid(key);
  // Does nothing when the same canvas is still there, so its tiles survive.
  m_grids.try_emplace(key, HeldGrid{canvas});
}

void TileStore::MarkDelivered(int key, TileId id, TileState state) {
  const auto [tile, is_new] = m_grids.at(key).tiles.try_emplace(id);
  // Only a new tile goes to the front. One delivered again changes its state but keeps its place,
  // which is for Touch to change.
  if (is_new) tile->second.place = m_lru.insert(m_lru.begin(), {key, id});
  tile->second.state = state;
}

void TileStore::Touch(int key, std::span<const TileId> ids) {
  for (const TileId id : ids) {
    // Splicing moves the node without invalidating the stored place. The last id ends up in front,
    // so a list with the visible tiles last protects them longest from eviction.
    if (const TileInfo* tile = Find(key, id)) m_lru.splice(m_lru.begin(), m_lru, tile->place);
  }
}

void TileStore::InvalidateGrid(int key) {
  // The tiles stay held and the app isn't told, so it can show them until their replacements
  // arrive. Without such a grid the list is empty, and MarkDelivered never meets a missing key.
  for (const TileId id : GetHeldTiles(key)) MarkDelivered(key, id, TileState::e_stale);
}

void TileStore::InvalidateAwaiting() {
  for (auto& [key, grid] : m_grids) {
    for (auto& [id, tile] : grid.tiles) {
      if (tile.state == TileState::e_awaits_page) tile.state = TileState::e_stale;
    }
  }
}

// --- What is held

bool TileStore::HasGrid(int key, const TileCanvas& canvas) const {
  const auto grid = m_grids.find(key);
  return grid != m_grids.end() && grid->second.canvas == canvas;
}

const TileStore::TileInfo* TileStore::Find(int key, TileId id) const {
  const auto grid = m_grids.find(key);
  if (grid == m_grids.end()) return nullptr;
  const auto tile = grid->second.tiles.find(id);
  return tile == grid->second.tiles.end() ? nullptr : &tile->second;
}

std::vector<TileId> TileStore::GetHeldTiles(int key) const {
  std::vector<TileId> ids;
  if (const auto grid = m_grids.find(key); grid != m_grids.end()) {
    for (const auto& [id, tile] : grid->second.tiles) ids.push_back(id);
  }
  return ids;
}

bool TileStore::IsReady(int key, TileId id) const {
  const TileInfo* tile = Find(key, id);
  return tile && tile->state == TileState::e_ready;
}

std::vector<TileId> TileStore::FindMissing(int key, std::vector<TileId> ids) const {
  std::erase_if(ids, [&](TileId id) {
    const TileInfo* tile = Find(key, id);
    // Stale tiles count as missing although they are held; those in any other state don't, so they
    // aren't asked for twice.
    return tile && tile->state != TileState::e_stale;
  });
  return ids;
}

bool TileStore::IsComplete(int key) const {
  const auto grid = m_grids.find(key);
  if (grid == m_grids.end()) return false;
  const auto& [canvas, tiles] = grid->second;
  // The count comes first because tiles never delivered have no entry: 19 ready tiles of 20 aren't
  // complete.
  return std::ssize(tiles) == canvas.grid.GetTileCount() &&
         std::all_of(tiles.begin(), tiles.end(),
                     [](const auto& tile) { return tile.second.state == TileState::e_ready; });
}

// --- Removing

void TileStore::RemoveTile(int key, TileId id) {
  const TileInfo* tile = Find(key, id);
  if (!tile) return;
  // The place is read from the tile's entry, so the list must be changed before the entry is
  // erased.
  m_lru.erase(tile->place);
  m_grids.at(key).tiles.erase(id);
  m_callbacks.Remove(key, id);
}

void TileStore::RemoveGrid(int key) {
  const auto grid = m_grids.extract(key);
  if (!grid) return;
  for (const auto& [id, tile] : grid.mapped().tiles) m_lru.erase(tile.place);
  // Key 0 stands for the continuous modes, and its removal is reported as that of every grid.
  m_callbacks.Remove(key == 0 ? s_all_grids : key, s_all_tiles);
}

void TileStore::RemoveAll() {
  m_grids.clear();
  m_lru.clear();
  m_callbacks.Remove(s_all_grids, s_all_tiles);
}

// Takes the least recently used tiles first, whichever grid they belong to. A grid stays even when
// its last tile goes.
void TileStore::EvictTiles(std::int64_t limit) {
  while (HeldTileCount() > limit && !m_lru.empty()) RemoveTile(m_lru.back().key, m_lru.back().id);
}

bool TileStore::EvictFarSpreads(int current_key, int kept_key, std::int64_t limit) {
  const auto measure = [=](int key) { return GetSpreadDistance(key, current_key); };
  while (HeldTileCount() > limit && !m_grids.empty()) {
    const int first = m_grids.begin()->first, last = m_grids.rbegin()->first;
    // Keys are sorted and the distance grows in both directions, so the farthest spread is at one
    // of the ends. With 10 current, 6 measures 4.5 and 14 measures 4, so 6 goes first.
    const int farthest = measure(first) > measure(last) ? first : last;
    // Spreads no farther than the kept one stay even above the limit, and the result then tells
    // the caller that there is no room.
    if (measure(farthest) <= measure(kept_key)) break;
    RemoveGrid(farthest);
  }
  return HeldTileCount() <= limit;
}

}  // namespace flx::PDF
