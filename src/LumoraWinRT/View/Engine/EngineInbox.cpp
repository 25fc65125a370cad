/*
 * Queues what the engine's callbacks report, and hands it out one item at a time. Tiles and other
 * notices have separate deques under one mutex. An arrival is queued first and then calls Wake,
 * which signals once until the next take. Removals of grid tiles aren't queued but act at once.
 * The wake and removal functions run after the mutex is released, so they may call back into the
 * inbox.
 */
#include "LumoraWinRT/View/Engine/EngineInbox.h"

#include <utility>

namespace folivex::Internal {

using flx::PDF::PageSelection;
using flx::PDF::Tile;
using flx::PDF::TileId;
using flx::PDF::Download::DownloadEvent;

EngineInbox::EngineInbox(BitmapPool& pool, std::function<void()> wake, RemovalHandler on_removal)
    : m_pool(pool), m_wake(std::move(wake)), m_on_removal(std::move(on_removal)) {}

// The engine gets a bare pointer to the inbox along with captureless lambdas, so the inbox must
// stay at its address for as long as the engine can call.
void EngineInbox::Connect(ViewEngine& engine) {
  static constexpr auto inbox_of = [](void* data) -> EngineInbox& {
    return *static_cast<EngineInbox*>(data);
  };
  engine.SetTileCallbacks(
      {.ready = [](void* data, Tile tile) { inbox_of(data).OnTileReady(std::move(tile)); },
       .remove = [](void* data, int key, TileId id,
                    int preview_page) { inbox_of(data).OnRemoveTiles(key, id, preview_page); },
       .data = this,
       .get_memory = [](void* data, std::size_t bytes) { return inbox_of(data).m_pool.Take(bytes); }});
  engine.SetCurrentPageProc([](int, int, void* data) { inbox_of(data).Add(PageChange()); }, this);
  engine.SetDownloadEventCallback(
      [](DownloadEvent::Type type, flx::PDF::PDFDoc* doc, std::uint32_t page, std::uint32_t obj_num,
         const char* message, void* data) {
        inbox_of(data).Add(DownloadReport{type, doc, page, obj_num, message ? message : ""});
      },
      this);
  engine.SetFindTextProc(
      [](bool found, PageSelection match, void* data) { inbox_of(data).OnSearchEnd(found, match); }, this);
}

std::future<PageSelection> EngineInbox::ExpectMatch() {
  const std::lock_guard lock(m_mutex);
  return m_awaited_matches.emplace_back().get_future();
}

void EngineInbox::OnSearchEnd(bool found, const PageSelection& match) {
  // The report is queued before the promise is fulfilled, which is the order that a waiter relies
  // on. The promise gets the match even when nothing was found, and is set outside the mutex so
  // that the waiter can lock it at once.
  Add(SearchReport{found, match});
  std::unique_lock lock(m_mutex);
  if (m_awaited_matches.empty()) return;
  std::promise<PageSelection> promise = std::move(m_awaited_matches.front());
  m_awaited_matches.pop_front();
  lock.unlock();
  promise.set_value(match);
}

void EngineInbox::RequestThumbnail(ViewEngine& engine, int page) {
  engine.GetThumbAsync(
      page,
      [](int number, bool found, const std::uint8_t* pixels, std::uint32_t width, std::uint32_t height,
         void* data) {
        // Nothing is queued in this case, so a request may stay without an answer.
        if (!found) return;
        // Four bytes a pixel: 100 by 50 gives 20000. Starting with size_t makes the whole product
        // use that type.
        static_cast<EngineInbox*>(data)->Add(Thumbnail{number,
                                                       {pixels, pixels + std::size_t{4} * width * height},
                                                       static_cast<int>(width),
                                                       static_cast<int>(height)});
      },
      this);
}

void EngineInbox::OnTileReady(Tile tile) {
  // Previews join the notices, so they keep their order with a later PreviewRemoval.
  if (tile.preview_page > 0) return Add(std::move(tile));
  {
    const std::lock_guard lock(m_mutex);
    m_tiles.push_back(std::move(tile));
  }
  Wake();
}

void EngineInbox::OnRemoveTiles(int key, TileId id, int preview_page) {
  if (preview_page > 0) return Add(PreviewRemoval{preview_page});
  std::deque<Tile> removed;
  {
    const std::lock_guard lock(m_mutex);
    std::deque<Tile> kept;
    for (Tile& tile : m_tiles) {
      // Either all grids go, or one whole grid, or a single tile of it. With key 3 and
      // s_all_tiles, the queued tiles of key 3 go and the others keep their order.
      const bool goes =
          key == flx::PDF::s_all_grids || (tile.key == key && (id == flx::PDF::s_all_tiles || tile.id == id));
      (goes ? removed : kept).push_back(std::move(tile));
    }
    m_tiles = std::move(kept);
  }
  for (Tile& tile : removed) m_pool.Add(std::move(tile.pixels));
  // Runs even if no queued tile matched, since the tiles may already have been taken.
  m_on_removal(key, id);
}

void EngineInbox::Add(Notice notice) {
  {
    const std::lock_guard lock(m_mutex);
    m_notices.push_back(std::move(notice));
  }
  Wake();
}

void EngineInbox::Wake() {
  {
    const std::lock_guard lock(m_mutex);
    // Three arrivals before a take cause one call of m_wake. TakeTile and TakeNotice reset the
    // flag under the same mutex, so an arrival after that wakes again.
    if (std::exchange(m_is_woken, true)) return;
  }
  m_wake();
}

std::optional<Tile> EngineInbox::TakeTile() {
  const std::lock_guard lock(m_mutex);
  m_is_woken = false;
  if (m_tiles.empty()) return std::nullopt;
  Tile tile = std::move(m_tiles.front());
  m_tiles.pop_front();
  return tile;
}

std::optional<EngineInbox::Notice> EngineInbox::TakeNotice() {
  const std::lock_guard lock(m_mutex);
  m_is_woken = false;
  if (m_notices.empty()) return std::nullopt;
  Notice notice = std::move(m_notices.front());
  m_notices.pop_front();
  return notice;
}

bool EngineInbox::IsEmpty() const {
  const std::lock_guard lock(m_mutex);
  return m_tiles.empty() && m_notices.empty();
}

void EngineInbox::Clear() {
  const std::lock_guard lock(m_mutex);
  m_tiles.clear();
  std::erase_if(m_notices, [](Notice& notice) {
    // Search reports stay but are marked, and the awaited promises are left alone, so matching
    // them to reports by position still works.
    auto* const report = std::get_if<SearchReport>(&notice);
    if (report) report->is_outdated = true;
    return !report;
  });
}

}  // namespace folivex::Internal
