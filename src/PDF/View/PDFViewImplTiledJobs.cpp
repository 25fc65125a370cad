// Which tiles are drawn next, and how they reach the app. What is in sight always comes first.
#include <algorithm>
#include <new>

#include "PDF/PDFDoc.h"
#include "PDF/Render/PDFAGG/Coverage/ClipStack.h"
#include "PDF/View/Drawing/IgnoringFailure.h"
#include "PDF/View/PDFViewImplTiled.h"
#include "PDF/View/Tiles/TilePrefetch.h"

namespace flx::PDF {

namespace {

// While so much of the view is drawn or under way, scrolling leaves the running job alone.
constexpr double s_enough_coverage = 0.5;

// What is left to draw of the box around the tiles. The borders of the tiles before the gap reach into it.
std::optional<EdgeStrips> GetStrips(const TileGrid& grid, std::span<const TileId> tiles) {
  // Without a gap there are no strips to limit the job. Otherwise each side's strip runs from the
  // cover to the gap, plus the border: a cover ending at 1024 and a gap ending at 768 give 256
  // plus the border. A side where the gap reaches the cover stays 0, so no border is added there.
  const std::optional<IntBox> gap = grid.FindGap(tiles);
  if (!gap) return std::nullopt;
  const IntBox cover = grid.GetCover(tiles);
  const auto widen = [](double margin) { return margin > 0 ? margin + s_tile_border : 0; };
  return EdgeStrips{widen(gap->x1 - cover.x1), widen(gap->y1 - cover.y1), widen(cover.x2 - gap->x2),
                    widen(cover.y2 - gap->y2)};
}

std::vector<std::uint8_t> CopyPixels(const Surface& surface, const IntBox& box,
                                     const TileCallbacks& callbacks) {
  // Four bytes a pixel, so 256 by 256 pixels take 262144. Starting with a size_t keeps the product
  // from overflowing int.
  const std::size_t size = std::size_t{4} * box.Width() * box.Height();
  std::vector<std::uint8_t> pixels = callbacks.GetMemory(size);
  // Reserving once means that the rows are appended without growing the buffer. A failed
  // allocation at the end of a job is caught in on_end.
  pixels.reserve(size);
  for (int y = box.y1; y < box.y2; ++y)
    pixels.insert(pixels.end(), surface.Pixel(box.x1, y), surface.Pixel(box.x2, y));
  return pixels;
}

}  // namespace

void PDFViewImplTiled::UpdateTiles() {
  if (!m_viewport.CanShow()) return;
  // The current page comes first, because the spread's key, and so the grid that is checked and
  // filled below, depends on it.
  m_viewport.UpdateCurrentPage();
  RequestVisiblePages();
  MakePreviews();
  DropMismatchedTiles();
  if (!KeepJobForUpdate()) {
    CancelRendering();
    // The document lock is taken before the tile mutex, and that order must be kept. ChooseJob
    // needs both, as it builds the job from the pages and changes the store.
    const DocLock doc_lock(&GetDoc()->GetSDFDoc(), false);
    std::unique_lock lock(m_tile_mutex);
    std::optional<RenderJob> job = ChooseJob();
    // Released before the start, because the hooks take this mutex on the render thread. By then
    // ChooseJob has filled m_job, which they read.
    lock.unlock();
    if (job) m_render_thread.Start(std::move(*job));
  }
  NotifyPageAndZoom();
}

// --- The running job

std::vector<TileId> PDFViewImplTiled::GetVisibleTiles() const {
  return GetTileCanvas(m_viewport).grid.GetTilesInRect(GetVisibleCanvasRect());
}

std::vector<TileId> PDFViewImplTiled::FindMissingVisibleTiles() const {
  return m_store.FindMissing(GetSpreadEndPage(), GetVisibleTiles());
}

// An app that refreshes now and then must not make a slow page start over each time.
bool PDFViewImplTiled::KeepJobForUpdate() {
  const std::lock_guard lock(m_tile_mutex);
  if (!m_job) return false;
  const std::vector<TileId> missing = FindMissingVisibleTiles();
  // With nothing missing in sight, any running job may go on, even one drawing ahead.
  if (missing.empty()) return true;
  // The job must cover all that is missing. If it draws tiles A, B and C, it is kept while B and C
  // are missing, but not when B and D are. Both lists must be in ascending order for
  // std::includes.
  if (m_job->key != GetSpreadEndPage() || m_job->outcome == TileState::e_stale ||
      !std::includes(m_job->tiles.begin(), m_job->tiles.end(), missing.begin(), missing.end()))
    return false;
  // The view now waits for these tiles, so the job is no longer silent and its end will be
  // reported.
  m_job->is_prefetch = false;
  return true;
}

bool PDFViewImplTiled::KeepJobForScroll() {
  // Asked before locking, since it takes the same mutex.
  if (!DoTilesMatch()) return false;
  const std::lock_guard lock(m_tile_mutex);
  // The order of the tests matters: GetReadyCoverage reads m_job without checking it, and uses its
  // grid for the current spread's tiles.
  if (!m_job || m_job->key != GetSpreadEndPage() || GetReadyCoverage() < s_enough_coverage) return false;
  m_job->is_prefetch = false;
  return true;
}

// The share of the view whose tiles are ready, or in the job.
double PDFViewImplTiled::GetReadyCoverage() const {
  const Rect visible = GetVisibleCanvasRect();
  double missing_area = 0;
  for (const TileId id : FindMissingVisibleTiles()) {
    if (!std::binary_search(m_job->tiles.begin(), m_job->tiles.end(), id))
      missing_area += GetOverlapArea(ToRect(m_job->grid.GetTileRect(id)), visible);
  }
  return 1 - missing_area / GetViewWidth() / GetViewHeight();
}

// --- The next job

std::optional<RenderJob> PDFViewImplTiled::ChooseJob() {
  const int key = GetSpreadEndPage();
  const TileBudget budget = GetTileBudget();
  const PrefetchState ahead = ComputePrefetch(GetTileCanvas(m_viewport).grid, GetVisibleCanvasRect(),
                                              budget.GetPrefetchCount(key == 0));
  // Touched before any job is prepared, because preparing one may evict tiles.
  m_store.Touch(key, ahead.tiles);

  if (auto job = PrepareRenderJob(m_viewport, FindMissingVisibleTiles(), false)) return job;
  for (const PrefetchState::Cell& cell : ahead.cells) {
    if (auto job = PrepareRenderJob(m_viewport, m_store.FindMissing(key, cell.tiles), true)) return job;
  }
  // A continuous layout has one grid, so there are no other spreads to draw ahead.
  if (key == 0) return std::nullopt;
  const int pages_per_spread = IsFacing(GetPagePresentationMode()) ? 2 : 1;
  for (const int next :
       GetSpreadsToPrefetch(key, GetSpreadEndPage(GetPageCount()), pages_per_spread, budget)) {
    if (auto job = PrefetchSpread(next)) return job;
  }
  return std::nullopt;
}

// What a turn to the spread would show, worked out on a copy of the viewport.
std::optional<RenderJob> PDFViewImplTiled::PrefetchSpread(int key) {
  if (m_store.IsComplete(key)) return std::nullopt;
  Viewport spread = m_viewport;
  spread.SetViewMode(m_ref_view_mode);
  // The key can be one above the page count: with 5 pages in pairs without a cover, key 6 goes to
  // page 5. PrepareRenderJob works out 6 again from that page.
  spread.GoToPage(std::min(key, GetPageCount()));
  const TileCanvas canvas = GetTileCanvas(spread);
  // The grid must be in the store before it is asked what is missing from it.
  m_store.SetGridIfChanged(key, canvas);
  const std::vector<TileId> visible = canvas.grid.GetTilesInRect(GetVisibleCanvasRect(spread));
  return PrepareRenderJob(spread, m_store.FindMissing(key, visible), true);
}

std::optional<RenderJob> PDFViewImplTiled::PrepareRenderJob(const Viewport& viewport,
                                                            std::vector<TileId> tiles, bool is_prefetch) {
  if (tiles.empty()) return std::nullopt;
  // The key comes from the viewport passed in, so a copy turned to another spread yields that
  // spread's key.
  const int key = GetSpreadEndPage(viewport.GetCurrentPage());
  const TileCanvas canvas = GetTileCanvas(viewport);
  // The area is in canvas pixels and includes the borders. MakeJob gets it shifted by the origin,
  // in layout pixels.
  const IntBox area = AddTileBorder(canvas.grid.GetCover(tiles));
  RenderJob job = MakeJob(viewport, area.Shifted(canvas.origin_x, canvas.origin_y));
  const std::vector<int> missing_pages = FindMissingPages(job);
  // Nothing is drawn ahead while its pages are still missing. MakeRoom comes last, so a job
  // refused for that reason evicts nothing.
  if ((is_prefetch && !missing_pages.empty()) || !MakeRoom(key, tiles)) return std::nullopt;

  m_awaited_pages.insert(missing_pages.begin(), missing_pages.end());
  // Tiles with missing pages are delivered all the same, but are remembered as waiting for them.
  const TileState outcome = missing_pages.empty() ? TileState::e_ready : TileState::e_awaits_page;
  // The buffer is shared by successive jobs, so the previous job must have ended, as UpdateTiles
  // ensures by cancelling first.
  job.target = m_job_pixels.MakeSurface(area.Width(), area.Height(), 4);
  job.strips = GetStrips(canvas.grid, tiles);
  AddHooks(job);
  // The tiles are moved away here, so everything that reads them comes earlier.
  m_job = TileJob{key, canvas.grid, std::move(tiles), is_prefetch, outcome, area, job.target};
  return job;
}

std::vector<int> PDFViewImplTiled::FindMissingPages(const RenderJob& job) const {
  std::vector<int> missing;
  for (const JobPage& page : job.pages) {
    if (!IsPageAvailable(page.number)) missing.push_back(page.number);
  }
  return missing;
}

// Far spreads go first. Only the current spread may take the room of single tiles, and always gets it.
bool PDFViewImplTiled::MakeRoom(int key, std::span<const TileId> tiles) {
  // Tiles that are already held take no extra room. With a budget of 40 and 6 tiles of which 2 are
  // held, the others may keep 36.
  const auto is_new = [&](TileId id) { return !m_store.IsHeld(key, id); };
  const std::int64_t limit = GetTileBudget().max_tiles - std::count_if(tiles.begin(), tiles.end(), is_new);
  if (m_store.EvictFarSpreads(GetSpreadEndPage(), key, limit)) return true;
  if (key != GetSpreadEndPage()) return false;
  m_store.EvictTiles(limit);
  return true;
}

// --- On the render thread

void PDFViewImplTiled::AddHooks(RenderJob& job) {
  // The app's callbacks are copied when the job is made, so replacing them affects only later
  // jobs. They are called without the mutex, and is_prefetch is read under it because the driving
  // thread may clear it meanwhile.
  job.on_begin = [this, begin = m_callbacks.render_begin] {
    std::unique_lock lock(m_tile_mutex);
    const bool is_prefetch = m_job->is_prefetch;
    lock.unlock();
    if (begin && !is_prefetch) begin.proc(begin.data);
  };
  job.on_partial = [this, shows_thumbs = m_uses_embedded_thumbs] {
    const std::lock_guard lock(m_tile_mutex);
    // Blank tiles would cover the thumbnails that the app shows meanwhile.
    if (m_job->outcome == TileState::e_ready || !shows_thumbs) DeliverTiles(*m_job, false);
  };
  job.on_end = [this, finish = m_callbacks.render_finish](bool cancelled) {
    std::unique_lock lock(m_tile_mutex);
    // Taken out whether the job was cancelled or not, so that no one keeps a job that has ended.
    // The copy also fixes is_prefetch for the report below.
    const TileJob ended = *std::exchange(m_job, std::nullopt);
    try {
      if (!cancelled) DeliverTiles(ended, true);
    } catch (const std::bad_alloc&) {
      // Those that are missing will be drawn again.
      cancelled = true;
      const std::exception_ptr failure = std::current_exception();
      IgnoringFailure([&] { m_render_thread.GetRasterizer().GetRasterizer().ReportFailure(failure); });
    }
    lock.unlock();
    if (finish && !ended.is_prefetch) finish.proc(finish.data, cancelled);
  };
}

void PDFViewImplTiled::DeliverTiles(const TileJob& job, bool is_finished) {
  // Counts down, so of three tiles the first reports 2 and the last 0, which tells the app that
  // the batch is complete.
  int remaining = static_cast<int>(job.tiles.size());
  for (const TileId id : job.tiles) {
    // This box is in canvas pixels, as the app needs it. For copying it is shifted by the corner
    // of the job's area, where the job's pixels begin.
    const IntBox box = AddTileBorder(job.grid.GetTileRect(id));
    m_tile_callbacks.Deliver(
        {.pixels = CopyPixels(job.pixels, box.Shifted(-job.area.x1, -job.area.y1), m_tile_callbacks),
         .left = box.x1,
         .top = box.y1,
         .width = box.Width(),
         .height = box.Height(),
         .key = job.key,
         .id = id,
         .is_finished = is_finished,
         .is_prefetch = job.is_prefetch,
         .remaining = --remaining,
         .is_first = id == job.tiles.front(),
         .canvas_width = job.grid.width,
         .canvas_height = job.grid.height,
         .tile_size = job.grid.tile_size + s_tile_border,
         .columns = job.grid.GetColumnCount(),
         .rows = job.grid.GetRowCount()});
    // Marked only after delivery, so a tile whose copy failed is not taken for delivered. Partial
    // tiles count as stale until the finished ones replace them.
    m_store.MarkDelivered(job.key, id, is_finished ? job.outcome : TileState::e_stale);
  }
}

}  // namespace flx::PDF
