/*
 * Ties the parts of a view together: the viewport holds the geometry, the buffer the pixels, and
 * the render thread runs the passes. Drawing goes through RequestRender, which cancels the running
 * pass, packs the viewport, style, layers and callbacks into a job, and starts that. What a pass
 * uses is changed only once the pass has been cancelled, so new documents, sizes and page layouts
 * begin by stopping work. SetDoc and UpdatePageLayout leave the new picture to the next OnSize or
 * Update.
 */
#include "PDF/View/PDFViewImpl.h"

#include "Common/Exception.h"
#include "PDF/Annots/Annot.h"
#include "PDF/DispCache/DispCache.h"
#include "PDF/Forms/Field.h"
#include "PDF/PDFDoc.h"
#include "PDF/Render/PDFAGG/Coverage/ClipStack.h"
#include "SDF/DocImpl.h"

namespace flx::PDF {

using Common::Point;

namespace {

SDF::SDFDoc* GetSDFDoc(const PDFDoc* doc) { return doc ? &doc->GetSDFDoc() : nullptr; }

// The pixels of the view that a rectangle in canvas units may reach, with hairlines and snapped edges.
IntBox ToViewPixels(const Rect& canvas_rect, double zoom, const IntBox& area) {
  // Zooms first and then takes off the area's corner, which is in pixels. With zoom 2 and an area
  // that starts at (100, 50), the rectangle (60, 40, 70, 45) becomes (120, 80, 140, 90), then (20,
  // 30, 40, 40), and (19, 29, 41, 41) once inflated.
  Rect pixels = canvas_rect.Transform(Common::Matrix2D(zoom, 0, 0, zoom, -area.x1, -area.y1));
  // Must come before Inflate, which would shrink a rectangle with swapped corners; UpdateRect
  // passes on corners in whatever order it gets them.
  pixels.Normalize();
  pixels.Inflate(1);
  return TouchedPixels(pixels);
}

}  // namespace

PDFViewImpl::PDFViewImpl() = default;

PDFViewImpl::~PDFViewImpl() { Shutdown(); }

// Names its own class in the call, so that a derived destructor which calls this doesn't run its
// override of CloseDoc. StopWork and ForgetDoc are still called virtually from there. Silence
// comes first, as closing cancels a pass whose callbacks should no longer reach the app.
void PDFViewImpl::Shutdown() {
  m_render_thread.Silence();
  PDFViewImpl::CloseDoc();
}

// --- The document

void PDFViewImpl::SetDoc(PDFDoc& doc) {
  // A document that the download itself has opened keeps it running; any other ends it, in the
  // order that CloseDoc uses.
  const bool ends_download = !m_download.HasOpened(&doc);
  if (ends_download) m_download.Stop();
  StopWork();
  ForgetDoc();
  if (ends_download) m_download.Close();
  // May throw. The view is then left without a document, and the shown mark and the search stay as
  // ForgetDoc left them.
  m_viewport.SetDoc(doc);
  mp_shown_mark = doc.GetSDFDoc().GetImpl().GetCacheSet().MarkAsShown();
  m_search.SetDoc(doc);
  UpdateOCGContext();
}

void PDFViewImpl::CloseDoc() {
  // First, since the view's threads may be waiting for the network.
  m_download.Stop();
  StopWork();
  ForgetDoc();
  m_viewport.ClearDoc();
  // Last, since this may destroy the document, to which the viewport and the other parts pointed
  // until now.
  m_download.Close();
}

void PDFViewImpl::StopWork() {
  // First, since a pass that ends starts link detection.
  CancelRendering();
  m_search.Stop();
  m_links.Stop();
}

void PDFViewImpl::ForgetDoc() {
  mp_shown_mark.reset();
  m_render_thread.ForgetDoc();
  m_search.Forget();
  m_links.Forget();
  m_selection.Clear();
  m_selection.ForgetPageTexts();
  m_saved_states.clear();
  m_layers.Clear();
  m_buffer.Release();
  m_reporter.ForgetPage();
}

DocLock PDFViewImpl::LockDoc() {
  // Before locking, since the view's own threads hold the document for reading while they work,
  // and an exclusive lock would have to wait for them.
  StopWork();
  m_selection.ForgetPageTexts();
  return DispCache::CancelPendingViews(GetSDFDoc(GetDoc()));
}

void PDFViewImpl::LockDocExclusive(bool exclusive) {
  if (!GetDoc()) return;
  SDF::DocImpl& doc = GetDoc()->GetSDFDoc().GetImpl();
  if (!exclusive) return doc.LockRead();
  // The document is locked twice: this level goes when the function returns, and the one taken
  // below stays until the caller's Unlock. Locking only after the first was released would let
  // another thread in between.
  const DocLock first_level = LockDoc();
  doc.Lock();
}

bool PDFViewImpl::TryLockDoc(int milliseconds) {
  return GetDoc() && GetDoc()->GetSDFDoc().TryLock(std::max(milliseconds, 0));
}

void PDFViewImpl::UnlockDocRead() {
  if (GetDoc()) GetDoc()->GetSDFDoc().GetImpl().UnlockRead();
}

void PDFViewImpl::UpdatePageLayout(int) {
  DiscardPicture();
  OnDocChanged();
  const int old_page_count = GetPageCount();
  m_viewport.ReloadPages();
  // Saved states have layouts of their own, and restoring one would otherwise bring back the old
  // pages.
  for (SavedState& state : m_saved_states) state.viewport.ReloadPages();
  m_search.Restart();
  // It goes by page numbers, which now stand for other pages.
  if (GetPageCount() != old_page_count) m_selection.Clear();
}

void PDFViewImpl::UpdateOCGContext() {
  if (!GetDoc()) return;
  // MakeJob calls this with its own read lock held, so the two nest.
  const DocLock lock(GetSDFDoc(GetDoc()), false);
  m_layers.Update(*GetDoc());
}

// --- Drawing

void PDFViewImpl::OnSize(int width, int height, bool render) {
  // Keeps the last size and picture, for instance while a window is minimised.
  if (width <= 0 || height <= 0) return;
  DiscardPicture();
  m_viewport.SetSize(width, height);
  if (render) RequestRender();
}

bool PDFViewImpl::IsFinishedRendering(bool) const { return !m_render_thread.IsBusy(); }

void PDFViewImpl::Update(bool) {
  OnDocChanged();
  // Passing the same size again discards the picture and requests all of it. Before the first
  // OnSize both sides are 0, and nothing happens.
  OnSize(GetViewWidth(), GetViewHeight());
}

void PDFViewImpl::UpdateRect(const Rect& screen_rect, int) {
  // The new request would cancel the running pass and leave its picture unfinished, so the whole
  // view is drawn again instead.
  if (m_render_thread.IsBusy()) return Update();
  OnDocChanged();
  const Point first = m_viewport.ScreenToCanvas({screen_rect.x1, screen_rect.y1});
  const Point second = m_viewport.ScreenToCanvas({screen_rect.x2, screen_rect.y2});
  RequestRender(Rect(first.x, first.y, second.x, second.y));
}

void PDFViewImpl::UpdateAnnot(const Annot& annot, int page) {
  if (!GetDoc()) return;
  DocLock lock(GetSDFDoc(GetDoc()), false);
  const Rect on_screen = annot.GetRect().Transform(GetPageToScreenMatrix(page));
  lock.Unlock();
  UpdateRect(on_screen, page);
}

void PDFViewImpl::UpdateField(const Field& field) {
  if (!GetDoc()) return;
  DocLock lock(GetSDFDoc(GetDoc()), false);
  std::vector<std::pair<Annot, int>> widgets;
  for (SDF::Obj* const dict : field.CollectWidgets()) {
    const Page page = Annot(dict).GetPage();
    widgets.emplace_back(dict, page.IsValid() ? page.GetIndex() : 0);
  }
  // An update waits for the running pass, whose last callback may want to change the document.
  lock.Unlock();
  for (const auto& [widget, page] : widgets) {
    // A widget needn't name its page.
    if (page < 1) return Update(true);
    // The pass started for one widget may still run when the next one's turn comes; UpdateRect
    // then falls back to the whole view.
    UpdateAnnot(widget, page);
  }
}

void PDFViewImpl::DiscardPicture() {
  CancelRendering();
  m_buffer.Invalidate();
}

RenderJob PDFViewImpl::MakeJob(const Viewport& viewport, const IntBox& area) {
  // Held until the job is complete, so that the layers and the rest of it describe the same state
  // of the document.
  const DocLock lock(GetSDFDoc(GetDoc()), false);
  UpdateOCGContext();
  RenderJob job(viewport, area, m_style);
  if (const OCG::Context* const context = GetOCGContext()) job.layers = *context;
  return job;
}

void PDFViewImpl::RequestRender(const std::optional<Rect>& changed) {
  if (!m_viewport.CanShow() || !m_callbacks.render_begin || !m_callbacks.render_finish) return;
  CancelRendering();
  // A changed rectangle comes without scrolling, so the current page is only chosen anew for a
  // full request.
  if (!changed) m_viewport.UpdateCurrentPage();
  RequestVisiblePages();
  RenderJob job = MakeJob(m_viewport, m_viewport.GetVisiblePixels());
  AddCallbacks(job);
  // Before Start, because the pass writes to the buffer at once, and before the job is moved away.
  m_buffer.BeginPass(job,
                     changed ? std::optional(ToViewPixels(*changed, GetZoom(), job.area)) : std::nullopt);
  m_render_thread.Start(std::move(job));
}

void PDFViewImpl::AddCallbacks(RenderJob& job) {
  // Callbacks and position are captured by value: the render thread runs this while the driving
  // thread may already be setting others.
  job.on_start = [this, callbacks = m_callbacks, position = GetPosition()] {
    m_reporter.Report(callbacks, position);
  };
  job.on_begin = [begin = m_callbacks.render_begin] { begin.proc(begin.data); };
  job.on_end = [this, finish = m_callbacks.render_finish](bool cancelled) {
    // Before the app's callback, which may fetch the buffer and expects the finished picture
    // there.
    m_buffer.EndPass(cancelled);
    finish.proc(finish.data, cancelled);
  };
}

// --- What lies where

Rect PDFViewImpl::GetVisibleCanvasRect() const {
  const double x = GetHScrollPos(), y = GetVScrollPos();
  return {x, y, x + GetViewWidth(), y + GetViewHeight()};
}

std::vector<int> PDFViewImpl::GetVisiblePages(const Rect& rect) const {
  const PDFDoc* const _doc = GetDoc();
  FLX_CHECK(_doc, "No doc");
  // From canvas pixels to canvas units: at zoom 2, a rectangle 800 pixels wide covers 400 units.
  return GetPagesInRect({rect.x1 / GetZoom(), rect.y1 / GetZoom(), rect.x2 / GetZoom(), rect.y2 / GetZoom()});
}

std::vector<int> PDFViewImpl::GetPagesInRect(Rect rect) const {
  rect.Normalize();
  std::vector<int> pages;
  for (const PagePlacement& placement : m_viewport.FindPages(rect)) pages.push_back(placement.page_number);
  return pages;
}

int PDFViewImpl::GetPageNumberFromScreenPt(double x, double y) const {
  return m_viewport.FindPage(m_viewport.ScreenToCanvas({x, y}));
}

Point PDFViewImpl::ConvCanvasPtToPagePt(Point point, int page) const {
  return m_viewport.CanvasToPage(point, page);
}

Point PDFViewImpl::ConvPagePtToCanvasPt(Point point, int page) const {
  return m_viewport.PageToCanvas(point, page);
}

Point PDFViewImpl::ConvScreenPtToPagePt(Point point, int page) const {
  return m_viewport.CanvasToPage(m_viewport.ScreenToCanvas(point), page);
}

Point PDFViewImpl::ConvPagePtToScreenPt(Point point, int page) const {
  return m_viewport.CanvasToScreen(m_viewport.PageToCanvas(point, page));
}

}  // namespace flx::PDF
