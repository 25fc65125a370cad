// The tiled view's operations, and which tiles each of them costs.
#include "PDF/View/PDFViewImplTiled.h"

#include <algorithm>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "PDF/Render/PDFAGG/Coverage/ClipStack.h"

namespace flx::PDF {

namespace {

// The longer of view and layout: with a view 800 wide, a layout of 600 gives 800 and one of 1200
// gives 1200. The tiles therefore always cover the whole view.
int GetCanvasSide(const Viewport& viewport, Axis axis) {
  const int view_side = axis == e_horizontal ? viewport.GetWidth() : viewport.GetHeight();
  return std::max(view_side, Common::Round(viewport.GetLayoutSize(axis)));
}

Rect Shifted(const Rect& rect, double dx, double dy) {
  return {rect.x1 + dx, rect.y1 + dy, rect.x2 + dx, rect.y2 + dy};
}

}  // namespace

PDFViewImplTiled::PDFViewImplTiled() {
  m_viewport.SetSpacing(3, 3, 0, 0);
  m_style.has_frames = false;
}

// The render thread uses this class's members.
PDFViewImplTiled::~PDFViewImplTiled() {
  // Both calls stand in the body because members are destroyed only after it.
  m_thumbnails.Silence();
  Shutdown();
}

void PDFViewImplTiled::SetTileCallbacks(const TileCallbacks& callbacks) {
  // The thumbnails get theirs before the tile mutex is taken, so their own mutexes are never
  // nested inside it here.
  m_thumbnails.SetCallbacks(callbacks);
  const std::lock_guard lock(m_tile_mutex);
  m_tile_callbacks = callbacks;
}

TileBudget PDFViewImplTiled::GetTileBudget() const {
  if (GetViewWidth() < 1 || GetViewHeight() < 1) return {};
  return TileBudget::Compute(GetViewWidth(), GetViewHeight(), m_memory_budget);
}

// --- Which tiles still hold

PDFViewImplTiled::Arrangement PDFViewImplTiled::GetArrangement() const {
  // Zoom is left out on purpose: it is compared through each grid's canvas, so a new zoom doesn't
  // by itself condemn the grids of other spreads.
  const PageLayoutView& layout = m_viewport.GetLayout();
  return {GetViewWidth(),
          GetViewHeight(),
          GetPagePresentationMode(),
          m_viewport.GetRotation(),
          GetHorizontalAlign(),
          m_viewport.IsRightToLeft(),
          {layout.column_spacing, layout.row_spacing, layout.horizontal_margin, layout.vertical_margin}};
}

// The origin is the layout pixel at which the canvas begins. If a layout 600 wide is centred in a
// view of 800, the visible pixels start at -100, so the origin is -100 and layout pixel 0 lies at
// canvas pixel 100. Once the visible pixels start at 0 or beyond, the origin is 0.
TileCanvas PDFViewImplTiled::GetTileCanvas(const Viewport& viewport) const {
  const IntBox visible = viewport.GetVisiblePixels();
  return {
      {GetCanvasSide(viewport, e_horizontal), GetCanvasSide(viewport, e_vertical), GetTileBudget().tile_size},
      viewport.GetZoom(),
      std::min(visible.x1, 0),
      std::min(visible.y1, 0)};
}

// Takes the tile mutex, which is not recursive, so callers must not hold it yet.
bool PDFViewImplTiled::DoTilesMatch() const {
  const std::lock_guard lock(m_tile_mutex);
  return m_arrangement == GetArrangement() && m_store.HasGrid(GetSpreadEndPage(), GetTileCanvas(m_viewport));
}

// Comparing spares the many operations that move pages an override each, and keeps tiles that are still
// right.
void PDFViewImplTiled::DropMismatchedTiles() {
  if (!m_viewport.CanShow() || DoTilesMatch()) return;
  // A new arrangement outdates every grid, whereas a new canvas alone costs only the current
  // spread's.
  if (m_arrangement != GetArrangement()) ResetTiles();
  // Cancelling comes before locking, here and in the methods below, because a job's on_end hook
  // needs the same mutex to finish.
  CancelRendering();
  const std::lock_guard lock(m_tile_mutex);
  m_store.SetGridIfChanged(GetSpreadEndPage(), GetTileCanvas(m_viewport));
}

// Drops the tiles and records the arrangement that the next ones are made for, but starts no
// drawing. Callers that want the tiles back follow it with UpdateTiles.
void PDFViewImplTiled::ResetTiles() {
  if (!m_viewport.CanShow()) return;
  CancelRendering();
  m_arrangement = GetArrangement();
  const std::lock_guard lock(m_tile_mutex);
  m_store.RemoveAll();
}

void PDFViewImplTiled::RemoveSpread(int key) {
  CancelRendering();
  const std::lock_guard lock(m_tile_mutex);
  m_store.RemoveGrid(key);
}

void PDFViewImplTiled::ShrinkToVisible() {
  m_thumbnails.RemovePreviews();
  if (!m_viewport.CanShow()) return;
  DropMismatchedTiles();
  // Only a job for what is in sight goes on.
  if (IsFinishedRendering(true) || !KeepJobForScroll()) {
    // The buffer may go only after the job is cancelled, since the job draws into it.
    CancelRendering();
    m_job_pixels.Release();
  }
  const int key = GetSpreadEndPage();
  const TileGrid grid = GetTileCanvas(m_viewport).grid;
  const Rect visible = GetVisibleCanvasRect();
  const std::lock_guard lock(m_tile_mutex);
  m_store.RemoveOtherGrids(key);
  for (const TileId id : m_store.GetHeldTiles(key)) {
    // A tile that merely touches the edge of the view has an overlap of 0 and goes too.
    if (GetOverlapArea(ToRect(grid.GetTileRect(id)), visible) == 0) m_store.RemoveTile(key, id);
  }
}

// --- The document

void PDFViewImplTiled::SetDoc(PDFDoc& doc) {
  if (!IsViewDocument(&doc)) CloseDoc();
  PDFViewImpl::SetDoc(doc);
  m_thumbnails.SetDoc(doc);
  ResetTiles();
}

void PDFViewImplTiled::CloseDoc() {
  // Asked before the base class closes the document, since the answer may differ afterwards.
  const bool had_tiles = m_viewport.CanShow();
  PDFViewImpl::CloseDoc();
  m_awaited_pages.clear();
  m_job_pixels.Release();
  const std::lock_guard lock(m_tile_mutex);
  if (had_tiles) m_store.RemoveAll();
}

// A page that the viewport knows costs only its spread, which in a continuous mode is the single
// grid with key 0. Any other number costs all tiles.
void PDFViewImplTiled::UpdatePageLayout(int page) {
  PDFViewImpl::UpdatePageLayout(page);
  if (m_viewport.HasPage(page)) {
    RemoveSpread(GetSpreadEndPage(page));
  } else {
    ResetTiles();
  }
}

// --- Drawing

void PDFViewImplTiled::OnSize(int width, int height, bool render) {
  if (width <= 0 || height <= 0) return;
  // The base class must not render yet, because the old tiles have to go first.
  PDFViewImpl::OnSize(width, height, false);
  ResetTiles();
  if (render) UpdateTiles();
}

void PDFViewImplTiled::Update(bool rebuild) {
  if (!rebuild) return UpdateRect(Rect(0, 0, GetViewWidth(), GetViewHeight()));
  OnDocChanged();
  ResetTiles();
  UpdateTiles();
}

void PDFViewImplTiled::UpdateRect(const Rect& screen_rect, int page) {
  OnDocChanged();
  if (!m_viewport.CanShow()) return;
  const int key = GetSpreadEndPage(page);
  // The screen rectangle means nothing for a spread that is not shown, so that spread loses its
  // whole grid.
  if (key != GetSpreadEndPage()) {
    RemoveSpread(key);
    return UpdateTiles();
  }
  const Rect visible = GetVisibleCanvasRect();
  // From screen to canvas by adding the visible corner: with the corner at x = 300, screen pixels
  // 10 to 50 become 310 to 350.
  Rect changed = Shifted(screen_rect, visible.x1, visible.y1);
  changed.Normalize();
  const TileGrid grid = GetTileCanvas(m_viewport).grid;
  CancelRendering();
  std::unique_lock lock(m_tile_mutex);
  for (const TileId id : m_store.GetHeldTiles(key)) {
    // Tiles are tested with their borders, so a change just beyond a tile's edge also drops that
    // tile.
    if (changed.Meets(ToRect(AddTileBorder(grid.GetTileRect(id))))) m_store.RemoveTile(key, id);
  }
  // UpdateTiles locks the same mutex, so it must be free by then.
  lock.unlock();
  UpdateTiles();
}

// Starts and cancels nothing. In a continuous mode the key is 0 and the call has no effect.
void PDFViewImplTiled::UpdatePage(int page) {
  const int key = GetSpreadEndPage(page);
  if (key == 0) return;
  const std::lock_guard lock(m_tile_mutex);
  m_store.InvalidateGrid(key);
  // The running job may have drawn the old content. Marked stale, its tiles still reach the app
  // but don't count as ready, and KeepJobForUpdate won't keep it for tiles that are missing in
  // sight.
  if (m_job && m_job->key == key) m_job->outcome = TileState::e_stale;
}

bool PDFViewImplTiled::IsFinishedRendering(bool visible_only) const {
  if (!visible_only || !m_viewport.CanShow()) return PDFViewImpl::IsFinishedRendering();
  if (!DoTilesMatch()) return false;
  const std::vector<TileId> visible = GetVisibleTiles();
  const std::lock_guard lock(m_tile_mutex);
  return std::all_of(visible.begin(), visible.end(),
                     [&](TileId id) { return m_store.IsReady(GetSpreadEndPage(), id); });
}

// --- Layout and position

void PDFViewImplTiled::SetPageRefViewMode(PageViewMode mode) {
  if (mode >= e_fit_page && mode < e_free_zoom) m_ref_view_mode = mode;
}

void PDFViewImplTiled::SetPageSpacing(int column_spacing, int row_spacing, int horizontal_margin,
                                      int vertical_margin) {
  PDFViewImpl::SetPageSpacing(column_spacing, row_spacing, horizontal_margin, vertical_margin);
  // The layout must be current before the comparison, which reads sizes from it.
  m_viewport.UpdateLayout(true);
  DropMismatchedTiles();
}

void PDFViewImplTiled::SetHorizontalAlign(int alignment) {
  if (alignment == GetHorizontalAlign()) return;
  PDFViewImpl::SetHorizontalAlign(alignment);
  m_viewport.UpdateLayout(true);
  DropMismatchedTiles();
}

bool PDFViewImplTiled::DoSetZoom(int x, int y, double zoom, bool update) {
  const bool has_changed = PDFViewImpl::DoSetZoom(x, y, zoom, update);
  // Runs whatever `update` says, so tiles of the old zoom go even if nothing is drawn. If the
  // tiles already match, it does nothing.
  DropMismatchedTiles();
  return has_changed;
}

void PDFViewImplTiled::Scroll(int dx, int dy, bool update) {
  if (!m_viewport.CanShow()) return;
  m_viewport.ScrollBy(dx, dy);
  m_viewport.UpdateCurrentPage();
  if (!update) return;
  // While the job is kept, no new one is chosen, and only the notification that UpdateTiles would
  // have sent is left to do.
  if (KeepJobForScroll()) {
    NotifyPageAndZoom();
  } else {
    UpdateTiles();
  }
}

void PDFViewImplTiled::ScrollTo(double x, double y) {
  m_viewport.ScrollTo(e_horizontal, x);
  m_viewport.ScrollTo(e_vertical, y);
  m_viewport.UpdateCurrentPage();
}

// The base position can be negative when the layout is smaller than the view, but this canvas
// begins at 0.
double PDFViewImplTiled::GetHScrollPos() const { return std::max(PDFViewImpl::GetHScrollPos(), 0.0); }

double PDFViewImplTiled::GetVScrollPos() const { return std::max(PDFViewImpl::GetVScrollPos(), 0.0); }

bool PDFViewImplTiled::SetCurrentPage(int page) {
  // Must precede the base call, because the key of the spread being left comes from the current
  // page.
  LeaveSpreadFor(page);
  return PDFViewImpl::SetCurrentPage(page);
}

bool PDFViewImplTiled::ShowPagePoint(int page, double x, double y, bool center) {
  LeaveSpreadFor(page);
  return PDFViewImpl::ShowPagePoint(page, x, y, center);
}

// Every spread starts fitted. The old one's tiles stay only if they are all that a return needs.
void PDFViewImplTiled::LeaveSpreadFor(int page) {
  const int key = GetSpreadEndPage();
  if (!m_viewport.HasPage(page) || GetSpreadEndPage(page) == key) return;
  // Read before the view mode is overwritten. Tiles of a spread that was zoomed by hand would not
  // fit on return, as it would start fitted again.
  const bool was_fitted = GetPageViewMode() == m_ref_view_mode;
  CancelRendering();
  m_viewport.SetViewMode(m_ref_view_mode);
  const std::lock_guard lock(m_tile_mutex);
  if (!was_fitted || !m_store.IsComplete(key)) m_store.RemoveGrid(key);
}

// --- What lies where

int PDFViewImplTiled::GetCanvasWidth() const { return GetCanvasSide(m_viewport, e_horizontal); }

int PDFViewImplTiled::GetCanvasHeight() const { return GetCanvasSide(m_viewport, e_vertical); }

// The key is the spread's last page. Without a cover, pages 3 and 4 share key 4; with one, page 1
// stands alone and pages 2 and 3 share key 3. An odd last page can give a key one above the page
// count. The sum is made in double and saturated, so the largest int doesn't overflow.
int PDFViewImplTiled::GetSpreadEndPage(int page) const {
  const PagePresentationMode mode = GetPagePresentationMode();
  if (IsContinuous(mode)) return 0;
  if (page < 1) page = std::max(GetCurrentPage(), 1);
  const bool is_first_of_pair = IsFacing(mode) && (page % 2 == 0) == HasCover(mode);
  return Common::SaturatedInteger<int>(page + (is_first_of_pair ? 1.0 : 0.0));
}

Rect PDFViewImplTiled::GetVisibleCanvasRect(const Viewport& viewport) const {
  const TileCanvas canvas = GetTileCanvas(viewport);
  const IntBox visible = viewport.GetVisiblePixels().Shifted(-canvas.origin_x, -canvas.origin_y);
  return ToRect(Intersection(visible, {0, 0, canvas.grid.width, canvas.grid.height}));
}

std::vector<int> PDFViewImplTiled::GetVisiblePages(const Rect& rect) const {
  const PDFDoc* const _doc = GetDoc();
  FLX_CHECK(_doc, "No doc");
  const TileCanvas canvas = GetTileCanvas(m_viewport);
  return PDFViewImpl::GetVisiblePages(Shifted(rect, canvas.origin_x, canvas.origin_y));
}

void PDFViewImplTiled::GetPageRects(const Viewport& viewport, const Rect& rect,
                                    std::vector<double>& pages) const {
  // Cleared first, so the list is empty rather than out of date when there is no document.
  pages.clear();
  if (!viewport.GetDoc()) return;
  const TileCanvas canvas = GetTileCanvas(viewport);
  const double zoom = viewport.GetZoom();
  Rect units = Shifted(rect, canvas.origin_x, canvas.origin_y);
  // Canvas pixels become unzoomed layout units, in which the pages are searched for.
  units = {units.x1 / zoom, units.y1 / zoom, units.x2 / zoom, units.y2 / zoom};
  units.Normalize();
  // The way back: at zoom 2 with an origin of -100, a page edge at 50 units lands on canvas pixel
  // 200.
  const Common::Matrix2D to_canvas(zoom, 0, 0, zoom, -canvas.origin_x, -canvas.origin_y);
  for (const PagePlacement& placement : viewport.FindPages(units)) {
    const int page = placement.page_number;
    const Rect box = viewport.GetPageRectOnCanvas(page).Transform(to_canvas);
    pages.insert(pages.end(), {static_cast<double>(page), box.x1, box.y1, box.x2, box.y2});
  }
}

}  // namespace flx::PDF
