#pragma once
#include <mutex>
#include <optional>
#include <set>
#include <vector>

#include "PDF/Render/PDFAGG/Pixels/SurfaceBuffer.h"
#include "PDF/View/PDFViewImpl.h"
#include "PDF/View/Thumbnails/ViewThumbnails.h"
#include "PDF/View/Tiles/TileStore.h"

namespace flx::PDF {

// The view engine for apps that scroll by themselves. It has no buffer: it cuts the canvas into square tiles,
// draws those in sight and then those around them, and hands each over. The app keeps and moves them until it
// is told to drop them, which a memory budget decides.
//
//   view.SetTileCallbacks({OnTileReady, OnRemoveTiles, this});
//   view.SetDoc(doc);
//   view.OnSize(800, 1000);
//   view.Refresh();  // after the last tile of each finished batch, to go on drawing ahead
//
// The canvas here is at least as large as the view, and begins at 0. Page by page, each spread has its own.
// The render-begin and render-finish callbacks are optional, and silent about what is drawn ahead. Changes of
// page and zoom are reported on the driving thread.
class PDFViewImplTiled : public PDFViewImpl {
public:
  using ThumbViewMgr = PDF::ThumbViewMgr;

  PDFViewImplTiled();
  ~PDFViewImplTiled() override;

  // Tiles come on the render thread, removals on the driving one. Both come with the tile mutex held, so they
  // must not call the view. Previews come and go in the same way, but beside them, under a mutex of their
  // own.
  void SetTileCallbacks(const TileCallbacks& callbacks);

  // The bytes that the app may spend on tiles; see TileBudget. It counts from the next job on.
  void SetMemoryBudget(double bytes) { m_memory_budget = bytes; }
  // All 0 while the view has no size.
  TileBudget GetTileBudget() const;
  // Drops every tile that is out of sight, and the previews.
  void ShrinkToVisible();
  // For apps that have dropped theirs: both come again, the tiles with the next Refresh.
  void ResetTiles();
  void RemovePreviews() { m_thumbnails.RemovePreviews(); }

  // --- The document

  // Closes the previous one first.
  void SetDoc(PDFDoc& doc) override;
  void CloseDoc() override;
  void UpdatePageLayout(int page = -1) override;
  // For apps that lock the document by themselves to change it: the first before the lock, the other after
  // the change.
  void StopWork() override;
  void OnDocChanged() override;
  // OnPageDownloaded draws nothing here: call Refresh after it.
  void OpenURLAsync(const char* url, const char* password = nullptr, bool hand_over = false,
                    const UString& cache_path = {}, const HTTPRequestOptions* options = nullptr) override;

  // --- Drawing

  // Starts on the visible tiles that are missing, or else on the nearest ones out of sight.
  void UpdateTiles();
  void Refresh() override { UpdateTiles(); }
  // Drops every tile.
  void OnSize(int width, int height, bool render = true) override;
  // Draws the tiles in sight again, and with `rebuild` drops all others too.
  void Update(bool rebuild = false) override;
  // A page of another spread loses all its tiles.
  void UpdateRect(const Rect& screen_rect, int page = -1) override;
  // Page by page, the tiles of its spread stay until they have been drawn again.
  void UpdatePage(int page) override;
  // With `visible_only`: whether the app has the final tiles of all that is in sight.
  bool IsFinishedRendering(bool visible_only = false) const override;

  // --- Thumbnails (PDFViewImplTiledThumbs.cpp). Each update also has previews made of the nearest pages.

  // Whether a page's own thumbnail is used, whether others are drawn, and whether those are kept on disk. The
  // size is that of the longer side in pixels, the fraction one of the free disk space; 0 leaves each as it
  // is.
  void SetupThumbnails(bool use_embedded, bool generate, bool use_disk_cache, int size = 0,
                       std::uint64_t max_disk_bytes = 0, double max_disk_fraction = 0);
  // From any thread; does nothing without a document. There is exactly one answer, unless the view is
  // destroyed first. It may ask and cancel, but must not drive the view. LockDoc and CloseDoc cancel too.
  void GetThumbAsync(int page, ThumbAsyncProc proc, void* data);
  void CancelAllThumbRequests() { m_thumbnails.CancelAllRequests(); }
  void ClearThumbCache() { m_thumbnails.ClearDiskCache(); }
  // Costs the thumbnails, and leaves the tiles.
  void SetPostProcessMode(RasterizerBase::ColorPostProcessMode mode) override;

  // --- Layout and position

  // A free zoom is ignored.
  void SetPageRefViewMode(PageViewMode mode) override;
  PageViewMode GetPageRefViewMode() const override { return m_ref_view_mode; }
  void SetPageSpacing(int column_spacing, int row_spacing, int horizontal_margin,
                      int vertical_margin) override;
  void SetHorizontalAlign(int alignment) override;

  // Draws nothing without `update`.
  void Scroll(int dx, int dy, bool update = true) override;
  // The pixel of the canvas at the view's corner. Draws nothing.
  void ScrollTo(double x, double y);
  double GetHScrollPos() const override;
  double GetVScrollPos() const override;
  bool SetCurrentPage(int page) override;
  bool ShowPagePoint(int page, double x, double y, bool center = false) override;

  // --- What lies where, in canvas pixels

  int GetCanvasWidth() const;
  int GetCanvasHeight() const;
  // The key of the page's grid; below 1 stands for the current page.
  int GetSpreadEndPage(int page = -1) const;
  // In whole pixels.
  Rect GetVisibleCanvasRect() const override { return GetVisibleCanvasRect(m_viewport); }
  using PDFViewImpl::GetVisiblePages;
  std::vector<int> GetVisiblePages(const Rect& rect) const override;
  // Five numbers for each page that meets the rectangle: the page, and its left, top, right and bottom.
  void GetPageRects(const Rect& rect, std::vector<double>& pages) const {
    GetPageRects(m_viewport, rect, pages);
  }
  // The same for another position or layout, tried out on a copy of GetViewport().
  void GetPageRects(const Viewport& viewport, const Rect& rect, std::vector<double>& pages) const;

protected:
  void RequestRender(const std::optional<Rect>& = {}) override { UpdateTiles(); }
  bool DoSetZoom(int x, int y, double zoom, bool update) override;
  void OnPictureChanged() override { ResetTiles(); }
  void OnPageArrived(int page, bool have_pages_moved) override;
  void ForgetDoc() override;

private:
  // What the tiles of all grids depend on.
  struct Arrangement {
    friend bool operator==(const Arrangement&, const Arrangement&) = default;

    int width = 0, height = 0;
    PagePresentationMode mode = {};
    Page::Rotate rotation = {};
    int alignment = 0;
    bool right_to_left = false;
    std::array<double, 4> spacing = {};
  };

  // The tiles that the render thread is drawing, in one pass.
  struct TileJob {
    int key;
    TileGrid grid;
    // Ascending.
    std::vector<TileId> tiles;
    bool is_prefetch;
    // What they will be once they are finished.
    TileState outcome;
    // The pixels show this part of the canvas.
    IntBox area;
    Surface pixels;
  };

  Arrangement GetArrangement() const;
  TileCanvas GetTileCanvas(const Viewport& viewport) const;
  Rect GetVisibleCanvasRect(const Viewport& viewport) const;
  // Whether the tiles were made for the layout and zoom that the view has now.
  bool DoTilesMatch() const;
  void DropMismatchedTiles();
  void LeaveSpreadFor(int page);
  void RemoveSpread(int key);
  void MakePreviews();

  // --- Jobs (PDFViewImplTiledJobs.cpp)

  bool KeepJobForUpdate();
  bool KeepJobForScroll();
  std::vector<int> FindMissingPages(const RenderJob& job) const;
  void AddHooks(RenderJob& job);
  std::vector<TileId> GetVisibleTiles() const;
  // The rest run with the tile mutex held.
  std::vector<TileId> FindMissingVisibleTiles() const;
  double GetReadyCoverage() const;
  // None when there is nothing to draw, or it can't be drawn ahead now.
  std::optional<RenderJob> ChooseJob();
  std::optional<RenderJob> PrefetchSpread(int key);
  std::optional<RenderJob> PrepareRenderJob(const Viewport& viewport, std::vector<TileId> tiles,
                                            bool is_prefetch);
  bool MakeRoom(int key, std::span<const TileId> tiles);
  void DeliverTiles(const TileJob& job, bool is_finished);

  double m_memory_budget = 8 << 20;
  PageViewMode m_ref_view_mode = e_fit_page;
  Arrangement m_arrangement;
  // Those whose placeholders have gone into tiles.
  std::set<int> m_awaited_pages;
  // The running job's, and kept for the next.
  SurfaceBuffer m_job_pixels{SurfaceBuffer::e_filled_whole};

  // Guards what follows. A job's grid is only removed after the job has been cancelled.
  mutable std::mutex m_tile_mutex;
  TileCallbacks m_tile_callbacks;
  TileStore m_store{m_tile_callbacks};
  std::optional<TileJob> m_job;

  // Has mutexes of its own.
  ViewThumbnails m_thumbnails;
};

}  // namespace flx::PDF
