#pragma once
#include <map>
#include <mutex>
#include <set>
#include <string>

#include "PDF/View/PDFViewImplTiled.h"
#include "PDF/View/ShownDoc.h"

namespace flx::PDF {

// An app's side of a tiled view: it keeps the tiles, and notes what it was told. It must outlive the view.
class TileLog {
public:
  void Listen(PDFViewImplTiled& view) {
    view.SetTileCallbacks(
        {[](void* self, Tile tile) { static_cast<TileLog*>(self)->Add(std::move(tile)); },
         [](void* self, int key, TileId id, int page) { static_cast<TileLog*>(self)->Remove(key, id, page); },
         this});
  }

  // Since the last call, without their pixels.
  std::vector<Tile> TakeTiles() {
    const std::lock_guard lock(m_mutex);
    return std::exchange(m_delivered, {});
  }
  // Since the last call, as "key:id ".
  std::string TakeRemovals() {
    const std::lock_guard lock(m_mutex);
    return std::exchange(m_removals, {});
  }
  // The keys of the tiles that are held.
  std::set<int> GetKeys() const {
    const std::lock_guard lock(m_mutex);
    std::set<int> keys;
    for (const auto& [name, tile] : m_tiles) keys.insert(tile.key);
    return keys;
  }
  std::int64_t GetCount() const {
    const std::lock_guard lock(m_mutex);
    return std::ssize(m_tiles);
  }
  // The most that were held at once since the last call.
  std::int64_t TakePeak() {
    const std::lock_guard lock(m_mutex);
    return std::exchange(m_peak, 0);
  }

  // A box of a grid's canvas. The borders lie on top, so that they are seen too.
  Picture Stitch(int key, const IntBox& box) const {
    const std::lock_guard lock(m_mutex);
    Picture picture(box.Width(), box.Height());
    for (auto entry = m_tiles.rbegin(); entry != m_tiles.rend(); ++entry) {
      const Tile& tile = entry->second;
      const IntBox part =
          Intersection(box, IntBox{0, 0, tile.width, tile.height}.Shifted(tile.left, tile.top));
      for (int y = part.y1; tile.key == key && y < part.y2; ++y) {
        std::copy_n(&tile.pixels.at(4 * ((y - tile.top) * tile.width + part.x1 - tile.left)),
                    4 * part.Width(), picture.GetSurface().Pixel(part.x1 - box.x1, y - box.y1));
      }
    }
    return picture;
  }

private:
  void Add(Tile tile) {
    if (tile.preview_page > 0) return;
    const std::lock_guard lock(m_mutex);
    std::vector<std::uint8_t> pixels = std::move(tile.pixels);
    m_delivered.push_back(tile);
    (m_tiles[{tile.key, tile.id}] = tile).pixels = std::move(pixels);
    m_peak = std::max<std::int64_t>(m_peak, std::ssize(m_tiles));
  }
  void Remove(int key, TileId id, int preview_page) {
    if (preview_page > 0) return;
    const std::lock_guard lock(m_mutex);
    m_removals += std::to_string(key) + ':' + std::to_string(id) + ' ';
    std::erase_if(m_tiles, [&](const auto& entry) {
      return (key == s_all_grids || key == entry.second.key) && (id == s_all_tiles || id == entry.second.id);
    });
  }

  mutable std::mutex m_mutex;
  std::map<std::pair<int, TileId>, Tile> m_tiles;
  std::vector<Tile> m_delivered;
  std::string m_removals;
  std::int64_t m_peak = 0;
};

// A document in a tiled view that hasn't drawn yet. At the default size tiles have 102 pixels a side, and
// pages of 200 units fit at zoom 1.
struct TiledDoc {
  explicit TiledDoc(PDFDoc shown_doc, PagePresentationMode mode = e_single_continuous, int width = 204,
                    int height = 160)
      : doc(std::move(shown_doc)) {
    tiles.Listen(view);
    passes.Listen(view);
    view.SetMemoryBudget(0);
    view.SetPagePresentationMode(mode);
    view.SetDoc(doc);
    view.OnSize(width, height, false);
    tiles.TakeRemovals();
  }
  explicit TiledDoc(int page_count, PagePresentationMode mode = e_single_continuous,
                    const PageEntries& get_entries = {})
      : TiledDoc(PDFDoc(MakeNumberedFile(page_count, get_entries).Bytes()), mode) {}

  // Runs one job, and gives the tiles since the last call.
  std::vector<Tile> DrawNext() {
    view.Refresh();
    view.WaitForRendering();
    return tiles.TakeTiles();
  }
  // Until there is nothing more to draw ahead.
  void DrawAll() {
    for (int jobs = 0; !DrawNext().empty(); ++jobs) ASSERT_LT(jobs, 1000) << "it never comes to rest";
  }

  // The window's picture from the tiles as they are, and drawn in one pass.
  Picture Stitch() const {
    const Rect visible = view.GetVisibleCanvasRect();
    return tiles.Stitch(view.GetSpreadEndPage(),
                        IntBox{0, 0, view.GetViewWidth(), view.GetViewHeight()}.Shifted(
                            static_cast<int>(visible.x1), static_cast<int>(visible.y1)));
  }
  Picture DrawWhole(const CanvasStyle& style = {.has_frames = false}) const {
    return DrawFresh(view.GetViewport(), view.GetViewport().GetVisiblePixels(), style);
  }
  // Draws what is missing first.
  testing::AssertionResult LooksFresh(const CanvasStyle& style = {.has_frames = false}) {
    if (!view.IsFinishedRendering(true)) DrawNext();
    if (!view.IsFinishedRendering(true)) return testing::AssertionFailure() << "tiles are missing";
    return LookAlike(Stitch(), DrawWhole(style));
  }

  PDFDoc doc;
  TileLog tiles;
  PassLog passes;
  PDFViewImplTiled view;
};

}  // namespace flx::PDF
