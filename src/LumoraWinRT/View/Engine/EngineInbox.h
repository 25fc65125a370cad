#pragma once
#include <cstdint>
#include <deque>
#include <functional>
#include <future>
#include <mutex>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "LumoraWinRT/View/Engine/BitmapPool.h"
#include "LumoraWinRT/View/Engine/ViewContext.h"

namespace folivex::Internal {

// All that the engine's threads have to say, in order, until the UI thread takes it. It knows nothing of the
// control, and outlives the engine.
class EngineInbox {
public:
  // Another page may be current.
  struct PageChange {};
  struct PreviewRemoval {
    int page;
  };
  // Of a DownloadEvent. The document is only for comparing.
  struct DownloadReport {
    int type;
    flx::PDF::PDFDoc* doc;
    std::uint32_t page, obj_num;
    std::string message;
  };
  struct SearchReport {
    bool found;
    flx::PDF::PageSelection match;
    // The view has another document by now, or none.
    bool is_outdated = false;
  };
  struct Thumbnail {
    int page;
    std::vector<std::uint8_t> pixels;
    int width, height;
  };
  // A Tile here is the preview of a page.
  using Notice =
      std::variant<PageChange, flx::PDF::Tile, PreviewRemoval, DownloadReport, SearchReport, Thumbnail>;
  using RemovalHandler = std::function<void(int key, flx::PDF::TileId id)>;

  // `wake` is called on any thread when there is something to take. Removals come on the UI thread, while the
  // engine holds its tile mutex: they act on the tiles that were taken, and must not call the engine.
  EngineInbox(BitmapPool& pool, std::function<void()> wake, RemovalHandler on_removal);

  // From now on the engine's callbacks end here.
  void Connect(ViewEngine& engine);
  // For each search before it begins. The result can be had on any thread, after the report was put here.
  std::future<flx::PDF::PageSelection> ExpectMatch();
  // The answer comes as a Thumbnail, if there is one.
  void RequestThumbnail(ViewEngine& engine, int page);

  // On the UI thread. Tiles are apart from the rest, since they may have to wait for the end of a gesture.
  std::optional<flx::PDF::Tile> TakeTile();
  std::optional<Notice> TakeNotice();
  // Whether the control has taken all that was said.
  bool IsEmpty() const;
  // Have them called for again, after some were left.
  void Wake();
  // For each time that the view gets or loses a document: drops everything but the reports of searches.
  void Clear();

private:
  void Add(Notice notice);
  void OnSearchEnd(bool found, const flx::PDF::PageSelection& match);
  void OnTileReady(flx::PDF::Tile tile);
  void OnRemoveTiles(int key, flx::PDF::TileId id, int preview_page);

  BitmapPool& m_pool;
  const std::function<void()> m_wake;
  const RemovalHandler m_on_removal;

  mutable std::mutex m_mutex;
  std::deque<flx::PDF::Tile> m_tiles;
  std::deque<Notice> m_notices;
  // Of the searches that have no report yet, which come in order.
  std::deque<std::promise<flx::PDF::PageSelection>> m_awaited_matches;
  bool m_is_woken = false;
};

}  // namespace folivex::Internal
