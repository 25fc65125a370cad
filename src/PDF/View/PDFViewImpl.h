#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "PDF/Base/DocLock.h"
#include "PDF/View/Drawing/RenderThread.h"
#include "PDF/View/Drawing/ViewBuffer.h"
#include "PDF/View/Drawing/ViewCallbacks.h"
#include "PDF/View/Drawing/ViewLayers.h"
#include "PDF/View/Interaction/LinkDetector.h"
#include "PDF/View/Interaction/ViewSearch.h"
#include "PDF/View/Interaction/ViewSelection.h"
#include "PDF/View/Layout/Viewport.h"
#include "PDF/View/Remote/ViewDownload.h"

namespace flx::PDF {
class Annot;
class Field;

// In reading order between two points, or the words in the rectangle that they span.
enum TextSelectionMode : int { e_select_flow, e_select_rect };

// The engine of a viewer: shows a document in a window of some size, and draws what is seen into a buffer on
// a thread of its own. Viewport describes the spaces that coordinates are given in.
//
//   view.SetRenderBeginProc(OnBegin, this);  // nothing is drawn without these two
//   view.SetRenderFinishProc(OnFinish, this);
//   view.SetDoc(doc);
//   view.OnSize(800, 1000);                  // OnFinish then shows GetBuffer()
//
// One thread drives a view. Callbacks come on the view's own threads: they may cancel and fetch the buffer,
// and hand everything else over to the driving thread. Never destroy a view in one.
//
// Locks are taken in this order: the document's; the selection, tile, thumbnail and render mutexes; last the
// leaves: selection display, link, token, downloader. No thread is waited for while a view's mutex is held,
// and the view's threads lock the document through a DocLock that can be cancelled.
class PDFViewImpl {
public:
  PDFViewImpl();
  // Closes the document, without callbacks but for the reports of searches.
  virtual ~PDFViewImpl();
  PDFViewImpl(const PDFViewImpl&) = delete;
  PDFViewImpl& operator=(const PDFViewImpl&) = delete;

  // --- The document

  // It must live until it is closed or replaced. Drawing begins with the next OnSize or Update. Throws for a
  // document that can't be laid out, and has none then.
  virtual void SetDoc(PDFDoc& doc);
  // Afterwards no thread of the view uses the document.
  virtual void CloseDoc();
  PDFDoc* GetDoc() const { return m_viewport.GetDoc(); }

  // For changing or saving the document: stops the view's work on it, and locks it exclusively. Another view
  // of it finishes its pass first. Afterwards each view needs an Update(true): the others leave pictures out
  // of sight that may still show what was changed.
  virtual DocLock LockDoc();
  // These hold the lock until the document's Unlock, or UnlockDocRead for one that isn't exclusive.
  void LockDocExclusive(bool exclusive);
  bool TryLockDoc(int milliseconds);
  void UnlockDocRead();

  // After pages were added, removed, turned or resized. The number is that of the page, or -1 for all.
  virtual void UpdatePageLayout(int page = -1);

  // --- Documents from URLs (PDFViewImplDownload.cpp)
  //
  // Events come on any thread, and never after CloseDoc. The app passes three of them on to the driving
  // thread: e_opened to AttachDownloadedDocument, e_page to OnPageDownloaded and e_finished to
  // OnDownloadFinished. Until a page has arrived, a blank one stands in for it; edits to that go with it. A
  // save waits for the whole file.

  void SetDownloadEventCallback(DownloadEventProc proc, void* data) { m_download.SetCallback({proc, data}); }
  // Both close the document first, and end with e_opened, or e_failed when the password, which may be null,
  // is wrong. The file at the cache path keeps what has arrived for the next time. This one throws for other
  // failures.
  virtual void OpenURL(const char* url, const char* password = nullptr, bool hand_over = false,
                       const UString& cache_path = {});
  // Returns at once, and reports every failure. A null URL only closes.
  virtual void OpenURLAsync(const char* url, const char* password = nullptr, bool hand_over = false,
                            const UString& cache_path = {}, const HTTPRequestOptions* options = nullptr);

  // The document of an event may be gone by now: these four only compare it, and ignore all but their own.
  bool IsViewDocument(const PDFDoc* doc) const;
  // Shows it. With `hand_over` the result owns it, and must live until it is closed; otherwise that is null,
  // and closing destroys the document. Closing always ends the download. Throws as SetDoc does.
  [[nodiscard]] std::unique_ptr<PDFDoc> AttachDownloadedDocument(PDFDoc* doc);
  // True when the page has another size than was guessed, and with it the canvas. The current page stays put.
  bool OnPageDownloaded(const PDFDoc* doc, int page, std::uint32_t obj_num);
  void OnDownloadFinished(const PDFDoc* doc);

  // As far as the last two have been told.
  bool IsPageDownloaded(int page) const { return m_download.IsPageDownloaded(page); }
  // Also true for the pages of a document that needs no download.
  bool IsPageAvailable(int page) const { return !m_download.AwaitsPages() || IsPageDownloaded(page); }
  bool IsDownloadIncomplete() const { return m_download.IsIncomplete(); }

  // --- Drawing

  // Ignored when a side isn't positive.
  virtual void OnSize(int width, int height, bool render = true);
  int GetViewWidth() const { return m_viewport.GetWidth(); }
  int GetViewHeight() const { return m_viewport.GetHeight(); }
  int GetViewStride() const { return 4 * GetViewWidth(); }
  // Premultiplied BGRA, top row first; null before the first request. A running pass writes to it.
  virtual const std::uint8_t* GetBuffer() const { return m_buffer.GetPixels(); }
  // Asks a running pass to show in the buffer what it has of a page that is composited at its end.
  virtual void UpdatePartialBuffer() { m_render_thread.RequestPartial(); }
  virtual bool IsFinishedRendering(bool visible_only = false) const;
  // Both return when no pass runs any more. Only the first may be called in a callback.
  void CancelRendering() { m_render_thread.Cancel(); }
  void WaitForRendering() const { m_render_thread.Wait(); }

  // These draw again what has changed in the document.
  virtual void Refresh() { Update(false); }
  virtual void Update(bool rebuild = false);
  virtual void UpdateRect(const Rect& screen_rect, int page = -1);
  virtual void UpdateAnnot(const Annot& annot, int page);
  void UpdateField(const Field& field);
  virtual void UpdatePage(int /*page*/) {}

  // --- Callbacks. They count from the next pass on.

  // When a pass starts, and the page or the zoom isn't the one reported last.
  void SetCurrentPageProc(CurrentPageProc proc, void* data) { m_callbacks.current_page = {proc, data}; }
  void SetCurrentZoomProc(CurrentZoomProc proc, void* data) { m_callbacks.current_zoom = {proc, data}; }
  // When a pass starts to draw pages, with the document locked for reading.
  void SetRenderBeginProc(RenderBeginProc proc, void* data) { m_callbacks.render_begin = {proc, data}; }
  // At the end of every pass.
  void SetRenderFinishProc(RenderFinishProc proc, void* data) { m_callbacks.render_finish = {proc, data}; }
  // Only stored.
  void SetPartDownloadedProc(PartDownloadedProc proc, void* data) {
    m_callbacks.part_downloaded = {proc, data};
  }
  void SetRenderErrorProc(ErrorReportProc proc, void* data);

  // --- Layout (PDFViewImplNavigation.cpp)

  const Viewport& GetViewport() const { return m_viewport; }
  virtual void SetPageViewMode(PageViewMode mode, bool force = false);
  PageViewMode GetPageViewMode() const { return m_viewport.GetViewMode(); }
  virtual void SetPagePresentationMode(PagePresentationMode mode, bool force = false);
  PagePresentationMode GetPagePresentationMode() const { return m_viewport.GetPresentationMode(); }
  // The mode in which a tiled view shows each new spread.
  virtual void SetPageRefViewMode(PageViewMode /*mode*/) {}
  virtual PageViewMode GetPageRefViewMode() const { return e_fit_page; }
  virtual void RotateClockwise() { Rotate(1); }
  virtual void RotateCounterClockwise() { Rotate(-1); }
  Page::Rotate GetRotation() const { return m_viewport.GetRotation(); }
  // In pixels.
  double GetLayoutWidth() const { return m_viewport.GetLayoutSize(e_horizontal); }
  double GetLayoutHeight() const { return m_viewport.GetLayoutSize(e_vertical); }

  // These show with the next Update. See Viewport for their values.
  virtual void SetPageSpacing(int column_spacing, int row_spacing, int horizontal_margin,
                              int vertical_margin);
  virtual void SetHorizontalAlign(int alignment);
  int GetHorizontalAlign() const { return m_viewport.GetAlignment(e_horizontal); }
  void SetVerticalAlign(int alignment) { m_viewport.SetAlignment(e_vertical, alignment); }
  void SetRightToLeftLanguage(bool right_to_left);
  void SetBarePage(bool is_bare);

  // --- Scrolling and zooming, in pixels

  // `update` is for the tiled form, here and below.
  virtual void Scroll(int dx, int dy, bool update = true);
  virtual double GetHScrollPos() const { return GetZoom() * m_viewport.GetScroll(e_horizontal); }
  virtual double GetVScrollPos() const { return GetZoom() * m_viewport.GetScroll(e_vertical); }
  void SetHScrollPos(double position) { SetScrollPos(e_horizontal, position); }
  void SetVScrollPos(double position) { SetScrollPos(e_vertical, position); }

  double GetZoom() const { return m_viewport.GetZoom(); }
  // Around a point of the screen, or its centre. False when nothing changed.
  bool SetZoom(int x, int y, double zoom, bool render = true);
  bool SetZoom(double zoom, bool render = true);
  // Fills the view with the paragraph under the point. False when there is none, or it does already.
  bool SmartZoom(int x, int y);

  // --- Going to pages. False when there is no such page.

  int GetCurrentPage() const { return m_viewport.GetCurrentPage(); }
  int GetPageCount() const { return m_viewport.GetPageCount(); }
  virtual bool SetCurrentPage(int page);
  bool GotoFirstPage() { return SetCurrentPage(1); }
  bool GotoLastPage() { return SetCurrentPage(GetPageCount()); }
  bool GotoNextPage() { return StepRows(1); }
  bool GotoPreviousPage() { return StepRows(-1); }
  // Brings a point of the page to the view's top left corner or its centre; (0, 0) stands for the page's top.
  virtual bool ShowPagePoint(int page, double x, double y, bool center = false);
  // Zooms so that a rectangle of the page fills the view.
  virtual bool ShowRect(int page, const Rect& rect);

  // --- What lies where. A page that doesn't exist stands for the current one.

  // Both rectangles are in canvas pixels. Throws without a document.
  virtual Rect GetVisibleCanvasRect() const;
  virtual std::vector<int> GetVisiblePages(const Rect& rect) const;
  std::vector<int> GetVisiblePages() const { return GetVisiblePages(GetVisibleCanvasRect()); }
  // -1 for none.
  int GetPageNumberFromScreenPt(double x, double y) const;
  int GetFacingPage(int page) const { return m_viewport.GetFacingPage(page); }
  // In canvas units, as are the points below.
  std::vector<int> GetPagesInRect(Rect rect) const;
  Rect GetPageRectOnCanvas(int page) const { return m_viewport.GetPageRectOnCanvas(page); }
  Common::Point ConvCanvasPtToPagePt(Common::Point point, int page = -1) const;
  Common::Point ConvPagePtToCanvasPt(Common::Point point, int page = -1) const;
  Common::Point ConvScreenPtToPagePt(Common::Point point, int page = -1) const;
  Common::Point ConvPagePtToScreenPt(Common::Point point, int page = -1) const;
  Common::Matrix2D GetPageToScreenMatrix(int page) const { return m_viewport.GetPageToScreenMatrix(page); }

  // --- Selecting (PDFViewImplInteraction.cpp). A request replaces the selection, and answers whether that
  // holds a page afterwards. The buffer shows it inverted; over tiles the app draws the quads itself.

  // On the screen. A flow needs both points on pages and a rectangle must meet one, or else nothing changes
  // and the answer is false. An end of a flow that snaps takes its word whole.
  bool SelectByPoints(TextSelectionMode mode, double x1, double y1, double x2, double y2,
                      bool snap_start = false, bool snap_end = false);
  // Each point is in the space of its page. `all_pages` selects everything, whatever the rest says.
  bool SelectByPagePoints(bool all_pages, TextSelectionMode mode, double x1, double y1, double x2, double y2,
                          int page1, int page2);
  // These two also bring it into sight.
  bool SetSelection(const PageSelection& selection);
  bool SelectByHighlights(const Highlights& highlights);
  virtual void ClearSelection() { m_selection.Clear(); }
  bool HasSelection(int page) { return m_selection.Has(page); }
  // A page below 1 stands for the first that is selected.
  PageSelection GetSelection(int page) { return m_selection.Get(page); }
  // -1 without a selection.
  int GetSelectionBeginPage() { return m_selection.GetFirstPage(); }
  int GetSelectionEndPage() { return m_selection.GetLastPage(); }
  // Whether selections come with HTML, as they do at first.
  virtual void SetSelectionFlag(bool wants_html) { m_selection.SetHtml(wants_html); }
  // Kept for the app, which passes it with its requests.
  void SetTextSelectionMode(TextSelectionMode mode) { m_selection_mode = mode; }
  TextSelectionMode GetTextSelectionMode() const { return m_selection_mode; }
  // Turns to the page, and centres the quad unless it is in sight.
  void EnsureQuadVisible(int page, const QuadPoint& quad);

  // --- Searching

  // These two are for any thread, once the callback is set.
  //
  // Returns at once. Looks for the next match, from the current page on if the reader has turned to another,
  // and around the end of the document. The callback then gets exactly one report, to pass to SetSelection.
  // LockDoc, SetDoc, CloseDoc and the destructor end all searches, and wait for those reports.
  void FindText(const UString& pattern, bool match_case, bool whole_words, bool search_up, bool is_regex);
  // Ends all searches that have no result yet, without waiting for their reports.
  void CancelFindText() { m_search.Cancel(); }
  // From 0 to 1, and 1 when no search runs.
  double GetFindTextProgress() const { return m_search.GetProgress(); }
  void SetFindTextProc(FindTextProc proc, void* data) { m_callbacks.find_text = {proc, data}; }

  // --- Pointing, in pixels of the screen

  // See HitTestAnnots. The caller holds the document's lock, for as long as it uses the result.
  SDF::Obj* FindAnnotationAt(int x, int y, double tolerance, double min_line_width) const;
  // Whether the text of pages that have been drawn is searched for addresses, from the next pass on.
  void SetUrlExtraction(bool on) { m_links.SetEnabled(on); }
  // Until the next pass.
  void CancelLinkify() { m_links.Stop(); }
  // Such an address; for link annotations there is FindAnnotationAt.
  LinkDetector::LinkInfo GetLinkAt(int x, int y) const;

  // --- Actions (PDFViewImplActions.cpp)

  // Goes to destinations and named pages, and carries out what changes annotations, fields or layers. For
  // those the caller must not hold the lock for reading. Other actions, and damaged ones, are ignored.
  virtual void ExecuteAction(const Action& action);
  // Sees each action first, on the calling thread, if `data` isn't null.
  void SetActionProc(ActionProc proc, void* data) { m_callbacks.action = {proc, data}; }
  // For URI actions. Throws: only the app can judge an address, and open it.
  virtual void LaunchDefaultBrowser(const UString& url);

  // Around a change of position, zoom, modes or page borders that is only tried out. Neither draws.
  virtual void PushViewState();
  virtual void PopViewState(bool restore);

  // --- Options (PDFViewImplOptions.cpp). Each cancels a running pass, and shows with the next Update.
  // RasterizerBase describes most.

  void SetRasterizerType(PDFRasterizer::Type type);
  void SetCaching(bool on);
  void SetDrawAnnotations(bool on);
  bool GetDrawAnnotations() const;
  void SetHighlightFields(bool on);
  void SetGamma(double gamma);
  void SetOverprint(RasterizerBase::OverprintMode mode);
  RasterizerBase::OverprintMode GetOverprint() const;
  void SetAntiAliasing(bool on);
  void SetThinLineMode(bool grid_fit, bool thin_stroke);
  void SetPathHinting(bool on);
  // Its other name.
  void SetRasterFlag(bool on) { SetPathHinting(on); }
  void SetImageSmoothing(bool smooth, bool high_quality = false);
  virtual void SetPostProcessMode(RasterizerBase::ColorPostProcessMode mode);
  RasterizerBase::ColorPostProcessMode GetPostProcessMode() const;
  void SetBackgroundColor(std::uint8_t red, std::uint8_t green, std::uint8_t blue, std::uint8_t alpha = 255);
  void SetDefaultPageColor(std::uint8_t red, std::uint8_t green, std::uint8_t blue, std::uint8_t alpha = 255);
  // A checkerboard in place of the paper.
  void SetPageTransparency(bool on);
  void SetDrawPageBorders(bool on);
  // Only stored.
  void SetViewIntOption(int value) { m_int_option = value; }

  // Null when the document has no optional content. Change its states at any time, then call Update(true).
  OCG::Context* GetOCGContext() { return m_layers.GetContext(); }
  // Copies it; null goes back to the document's default.
  void SetOCGContext(const OCG::Context* context);
  // Follows changes of the document's optional content, as each request does.
  void UpdateOCGContext();

protected:
  // Starts a pass for what isn't drawn yet, or for a rectangle in canvas units that has changed. The tiled
  // form replaces it whole, and then there is no buffer.
  virtual void RequestRender(const std::optional<Rect>& changed = {});
  virtual bool DoSetZoom(int x, int y, double zoom, bool update);
  // After an option has changed how pages look. No pass runs.
  virtual void OnPictureChanged() {}
  // The app has told of changes to the document, which it may have made through another view.
  virtual void OnDocChanged() { m_selection.ForgetPageTexts(); }
  // After a downloaded page has taken its place in the layout.
  virtual void OnPageArrived(int page, bool have_pages_moved);
  // Returns when none of the view's threads works on the document.
  virtual void StopWork();
  // Drops all that refers to the document. The threads have stopped.
  virtual void ForgetDoc();

  // Comes before each change but scrolling: cancels the pass, and forgets what the buffer shows.
  void DiscardPicture();
  // For a box of canvas pixels, with the view's colours and layers; target and hooks are up to the caller.
  // Locks the document for reading.
  RenderJob MakeJob(const Viewport& viewport, const IntBox& area);
  // Has a download fetch them first. Locks the document for reading.
  void RequestVisiblePages();
  // On the calling thread.
  void NotifyPageAndZoom() { m_reporter.Report(m_callbacks, GetPosition()); }
  // For destructors: closes the document without callbacks, and leaves the view's threads idle.
  void Shutdown();

  Viewport m_viewport;
  CanvasStyle m_style;
  ViewCallbacks m_callbacks;
  LinkDetector m_links;
  RenderThread m_render_thread{&m_links};
  ViewDownload m_download;
  // Whether the pages' own thumbnails are downloaded before the pages.
  bool m_uses_embedded_thumbs = false;

private:
  struct PagePoint {
    int page;
    Common::Point point;
  };
  struct SavedState {
    Viewport viewport;
    bool has_frames;
  };
  struct Jump;

  PositionReporter::Position GetPosition() const { return {GetCurrentPage(), GetPageCount(), GetZoom()}; }
  void AddCallbacks(RenderJob& job);

  void Rotate(int quarter_turns);
  void SetScrollPos(Axis axis, double position);
  bool StepRows(int rows);

  // What lies at a point of the screen.
  std::optional<PagePoint> FindPagePoint(double x, double y) const;
  void ShowSelection();
  void GoToNamedPage(std::string_view name);
  void ExecuteChange(const Action& action);
  void GoTo(const Jump& jump);
  Common::Point FindCorner(const Jump& jump) const;
  void ZoomFor(const Jump& jump);

  // Lets the function change the rasterizer and the style while no pass runs.
  void ChangeOption(const std::function<void(RasterizerBase&)>& change);
  // The same, and calls OnPictureChanged.
  void ChangePicture(const std::function<void(RasterizerBase&)>& change);

  ViewBuffer m_buffer;
  ViewLayers m_layers;
  // Lets readers of the document use its display cache.
  std::shared_ptr<const void> mp_shown_mark;
  PositionReporter m_reporter;
  int m_int_option = 1;

  ViewSelection m_selection{m_viewport, m_buffer};
  TextSelectionMode m_selection_mode = e_select_flow;
  ViewSearch m_search;
  std::vector<SavedState> m_saved_states;
};

}  // namespace flx::PDF
