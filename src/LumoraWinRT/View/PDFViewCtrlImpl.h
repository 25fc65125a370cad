#pragma once
#include <deque>
#include <functional>
#include <memory>
#include <optional>

#include <folivex/PDF/View/PDFViewCtrl.h>

#include "Common/ScopeExit.h"
#include "LumoraWinRT/Base/Holder.h"
#include "LumoraWinRT/View/Engine/DocBinding.h"
#include "LumoraWinRT/View/Engine/DocLocks.h"
#include "LumoraWinRT/View/Engine/DownloadNotices.h"
#include "LumoraWinRT/View/Engine/EngineInbox.h"
#include "LumoraWinRT/View/Gestures/JumpGuard.h"
#include "LumoraWinRT/View/Gestures/SwipeTracker.h"
#include "LumoraWinRT/View/Gestures/ZoomGesture.h"
#include "LumoraWinRT/View/Gestures/ZoomLimits.h"
#include "LumoraWinRT/View/Tree/PageCanvases.h"
#include "LumoraWinRT/View/Tree/ScrollBarHost.h"
#include "LumoraWinRT/View/Tree/TileLayer.h"

namespace folivex::Internal {

// Keeps three things in step: the engine, which lays out and draws; the tree of elements, which the user
// scrolls; and the app. The parts own their state and know only those before them. What concerns several is
// done here, in a source file for each topic.
//
// Every way in goes through Call, Handle or Post. They translate failures, and raise the events that were
// noted on the way only when all is done, since a handler may do anything.
class PDFViewCtrlImpl final : public Xaml::ContentControlImpl, public virtual PDF::PDFViewCtrl {
public:
  // It is destroyed on the UI thread, wherever the last Ref goes.
  static Ref<PDF::PDFViewCtrl> New();
  PDFViewCtrlImpl();
  ~PDFViewCtrlImpl() override;

  const ViewContext& GetContext() const { return m_context; }
  const ContentTree& GetTree() const { return m_tree; }
  const EngineInbox& GetInbox() const { return *mp_inbox; }

  // --- PDFViewCtrl.cpp

  void Dispose() override;
  void Close() override { Dispose(); }
  void RefreshView() override;
  void ReleaseViewEngine() override;
  Xaml::ScrollBarVisibility GetScrollBarMode() override;
  Xaml::Visibility GetFlipViewButtonVisibility() override;
  void SetFlipViewButtonVisibility(Xaml::Visibility visibility) override;
  bool OnKey(Xaml::Key key, const Xaml::Modifiers& modifiers) override;

  // --- PDFViewCtrlDocument.cpp

  void SetDoc(const Ref<PDF::PDFDoc>& doc) override;
  Ref<PDF::PDFDoc> GetDoc() override;
  void CloseDoc() override;
  void SetPagePresentationMode(std::int32_t mode) override;
  std::int32_t GetPagePresentationMode() override;
  void SetPageViewMode(std::int32_t mode) override;
  std::int32_t GetPageViewMode() override;
  void SetPageRefViewMode(std::int32_t mode) override;
  std::int32_t GetPageRefViewMode() override;
  void SetPostProcessMode(std::int32_t mode) override;
  std::int32_t GetPostProcessMode() override;

  // --- PDFViewCtrlPages.cpp

  bool SetCurrentPage(std::int32_t page) override;

  // --- PDFViewCtrlNavigation.cpp

  std::int32_t GetPageCount() override;
  std::int32_t GetCurrentPage() override;
  bool GotoFirstPage() override;
  bool GotoLastPage() override;
  bool GotoNextPage() override;
  bool GotoPreviousPage() override;
  std::vector<std::int32_t> GetVisiblePages() override;
  void RotateClockwise() override;
  void RotateCounterClockwise() override;
  std::int32_t GetRotation() override;
  void UpdatePageLayout() override;
  double GetCanvasWidth() override;
  double GetCanvasHeight() override;
  std::int32_t GetViewWidth() override;
  std::int32_t GetViewHeight() override;
  void ExecuteAction(const Ref<PDF::Action>& action) override;

  // --- PDFViewCtrlZoom.cpp

  double GetZoom() override;
  bool SetZoom(double zoom) override;
  bool SetZoomAtPoint(std::int32_t x, std::int32_t y, double zoom) override;
  bool ZoomToBlockAt(std::int32_t x, std::int32_t y) override;
  bool ZoomToPageRect(std::int32_t page, const Ref<PDF::Rect>& rect) override;
  void SetZoomLimits(std::int32_t mode, double minimum, double maximum) override;
  void SetZoomEnabled(bool enable) override;
  bool IsZoomEnabled() override;
  void SetScrollEnabled(bool enable) override;
  bool IsScrollEnabled() override;
  double GetHScrollPosition() override;
  double GetVScrollPosition() override;
  void SetHScrollPosition(double position) override;
  void SetVScrollPosition(double position) override;
  double GetHScrollViewerOffset() override;
  double GetVScrollViewerOffset() override;

  // --- PDFViewCtrlPoints.cpp

  std::int32_t GetPageAtScreenPoint(double x, double y) override;
  void ConvertScreenToCanvas(const Ref<Common::DoubleRef>& x, const Ref<Common::DoubleRef>& y) override;
  void ConvertCanvasToScreen(const Ref<Common::DoubleRef>& x, const Ref<Common::DoubleRef>& y) override;
  void ConvertCanvasToPage(const Ref<Common::DoubleRef>& x, const Ref<Common::DoubleRef>& y,
                           std::int32_t page) override;
  void ConvertPageToCanvas(const Ref<Common::DoubleRef>& x, const Ref<Common::DoubleRef>& y,
                           std::int32_t page) override;
  void ConvertPageToScreen(const Ref<Common::DoubleRef>& x, const Ref<Common::DoubleRef>& y,
                           std::int32_t page) override;
  void ConvertScreenToPage(const Ref<Common::DoubleRef>& x, const Ref<Common::DoubleRef>& y,
                           std::int32_t page) override;
  Ref<Common::Matrix2D> GetDeviceTransform(std::int32_t page) override;
  Ref<Xaml::Canvas> GetOverlayCanvas() override;
  Ref<PDF::IAnnot> GetAnnotationAt(std::int32_t x, std::int32_t y) override;
  Ref<PDF::IAnnot> GetAnnotationAtWithTolerance(std::int32_t x, std::int32_t y, double distance_threshold,
                                                double minimum_line_weight) override;
  Ref<PDF::PDFViewCtrlLinkInfo> GetLinkAt(std::int32_t x, std::int32_t y) override;
  void SetLinkifyEnabled(bool enable) override;

  // --- PDFViewCtrlText.cpp

  void SelectAll() override;
  bool SelectByRect(double x1, double y1, double x2, double y2) override;
  bool SelectTextRange(double x1, double y1, double x2, double y2, bool snap_start, bool snap_end) override;
  bool SelectByPages(double x1, double y1, std::int32_t page1, double x2, double y2,
                     std::int32_t page2) override;
  bool SelectByHighlights(const Ref<PDF::Highlights>& highlights) override;
  bool SelectBySelection(const Ref<PDF::PDFViewCtrlSelection>& selection) override;
  void ClearSelection() override;
  bool HasSelection() override;
  bool HasSelectionOnPage(std::int32_t page) override;
  std::int32_t GetFirstSelectedPage() override;
  std::int32_t GetLastSelectedPage() override;
  Ref<PDF::PDFViewCtrlSelection> GetSelection() override;
  Ref<PDF::PDFViewCtrlSelection> GetPageSelection(std::int32_t page) override;
  void CopySelectionToClipboard() override;
  void SetSelectionMode(std::int32_t mode) override;
  Ref<IAsyncOperation<Ref<PDF::PDFViewCtrlSelection>>> FindTextAsync(const String& pattern, bool match_case,
                                                                     bool match_whole_word, bool search_up,
                                                                     bool reg_exp) override;
  void CancelFindText() override;
  std::int32_t GetFindTextProgress() override;
  double GetFindTextProgressRatio() override;

  // --- PDFViewCtrlRendering.cpp

  void Update(bool all) override;
  void UpdateRect(const Ref<PDF::Rect>& rect) override;
  void UpdateField(const Ref<PDF::Field>& field) override;
  void UpdateAnnot(const Ref<PDF::IAnnot>& annot, std::int32_t page) override;
  void CancelRendering() override;
  bool IsFinishedRendering(bool visible_region_only) override;
  void SuspendRendering() override;
  void ResumeRendering() override;
  void SetRenderRefreshEnabled(bool enable) override;
  bool GetRenderRefreshEnabled() override;
  void SetRenderRefreshInterval(std::chrono::milliseconds interval) override;
  void SetupThumbnails(bool use_embedded, bool generate, bool use_disk_cache, std::int32_t max_side_length,
                       std::uint64_t max_cache_bytes, double max_cache_fraction) override;
  void ClearThumbCache() override;
  void GetThumbAsync(std::int32_t page) override;
  void CancelAllThumbRequests() override;
  void DetachDocument() override;
  void ReattachDocument(const Ref<PDF::PDFDoc>& doc) override;

  // --- PDFViewCtrlOptions.cpp

  void SetAntiAliasing(bool on) override;
  void SetPathHinting(bool on) override;
  void SetThinLineAdjustment(bool grid_fit, bool stroke_adjust) override;
  void SetGamma(double gamma) override;
  void SetOverprint(std::int32_t mode) override;
  void SetImageSmoothing(bool on) override;
  void SetCaching(bool on) override;
  void SetDrawAnnotations(bool on) override;
  void SetHighlightFields(bool on) override;
  void SetOCGContext(const Ref<PDF::OCG::Context>& context) override;
  Ref<PDF::OCG::Context> GetOCGContext() override;
  void SetTileMemoryBudget(std::uint64_t megabytes) override;
  void SetPageBorderVisibility(bool visible) override;
  void SetPageBackdropMode(bool on) override;
  void SetPageColor(const Color& color) override;
  void SetBackgroundColor(const Color& color) override;
  void SetHorizontalAlign(std::int32_t alignment) override;
  void SetVerticalAlign(std::int32_t alignment) override;
  void SetPageSpacing(std::int32_t column_gap, std::int32_t row_gap, std::int32_t horizontal_margin,
                      std::int32_t vertical_margin) override;
  void SetScrollBarMode(Xaml::ScrollBarVisibility mode) override;
  void SetScrollViewerIsTabStop(bool is_tab_stop) override;
  void SetRightToLeftLanguage(bool right_to_left) override;
  bool GetRightToLeftLanguage() override;

  // --- PDFViewCtrlOpening.cpp

  Ref<IAsyncAction> OpenURLAsync(const String& url, const String& cache_path, const String& password,
                                 const Ref<PDF::HTTPRequestOptions>& options) override;

  // --- PDFViewCtrlLocks.cpp

  bool LockDoc(bool cancel_threads) override;
  void UnlockDoc() override;
  bool TryLockDoc(std::int32_t milliseconds) override;
  bool LockDocRead() override;
  void UnlockDocRead() override;
  bool TryLockDocRead(std::int32_t milliseconds) override;

private:
  using ViewChange = Xaml::ScrollViewerViewChangedEventArgs;

  // --- The ways in

  // What may be called on other threads does without.
  void CheckThread() const;
  // For public members on the UI thread: refuses other threads, and a closed control.
  template <class Body>
  auto Call(Body body);
  // Refuses also one without an engine, and passes that to the function.
  template <class Body>
  auto CallEngine(Body body);
  // Runs what others call: nothing happens any more once the engine has gone.
  void Run(const std::function<void()>& body);
  // A handler for an event of the tree or a timer, which doesn't keep the control.
  template <class... A>
  std::function<void(A...)> Handle(void (PDFViewCtrlImpl::*handler)(A...));
  // Has it run soon on the UI thread. From any thread.
  void Post(std::function<void(PDFViewCtrlImpl&)> function);
  // Raises the event once the outermost call is done.
  template <class... A, class... Values>
  void Notify(const Event<A...>& event, Values... values);
  void RaiseNotices();
  void LeaveCall();

  // --- PDFViewCtrl.cpp: life, size and what the engine reports

  void Initialize();
  void ConfigureEngine();
  // The engine goes, and with it all that waits for it.
  void ReleaseEngine();
  void OnSizeChanged(const Xaml::SizeChangedEventArgs& args);
  void ResizeEngine();
  void TakeReports();
  void TakeTiles();
  void Take(const EngineInbox::PageChange& change);
  void Take(flx::PDF::Tile& preview);
  void Take(const EngineInbox::PreviewRemoval& removal);
  void Take(const EngineInbox::Thumbnail& thumbnail);
  void OnPassFinished();
  void KeepOverlay(const Ref<Xaml::CanvasImpl>& overlay);
  // After the engine has changed its layout.
  void UpdateCanvasSize();
  // That of the reference view mode.
  double GetRefViewZoom() const;

  // --- PDFViewCtrlContent.cpp: building the tree anew

  void RebuildContent();
  // Once the new flip view is on display.
  void OnContentLoaded();
  void PrepareContentForDocument();
  void LayOutDocument();

  // --- PDFViewCtrlDocument.cpp

  // What lies under the tiles follows the page colour.
  void UpdatePageBackground();
  // With all that was reported of it.
  void CloseEngineDocument();
  // Null for none. The engine has let go of the old document. Reports of the new one may have come already.
  void BindDocument(const Ref<PDF::PDFDoc>& doc);
  // In place of the old one. When it fails, there is none.
  void OpenDocument(const Ref<PDF::PDFDoc>& doc);
  void OnDocumentClosed(std::uint64_t binding_number);

  // --- PDFViewCtrlDownload.cpp

  void Take(const EngineInbox::DownloadReport& report);
  void AttachDownload(flx::PDF::PDFDoc* doc);
  void OnDownloadTimer();

  // --- PDFViewCtrlScrolling.cpp: the scroll viewer and the engine's position

  void AttachLayers(const Layers& layers);
  void ApplyZoomLimits();
  // The engine has moved.
  void SyncScrollViewerToEngine();
  // It has moved, zoomed or laid its pages out anew: the same, with the papers, the limits and a refresh.
  void FollowLayout();
  // The same, which may have changed the zoom too.
  void FollowLayoutFrom(double old_zoom);
  // Without an end to what the user does.
  void ShowEnginePosition();
  void MoveWindow(const TallWindow& window);
  void OnViewChanging(const Xaml::ScrollViewerViewChangingEventArgs& args);
  void OnViewChanged(const ViewChange& change);
  // The user has moved the viewer, which isn't magnified.
  void FollowPan();
  void SlideWindow(const ViewChange& change);
  void OnScrollBarsMoved(double horizontal, double vertical);
  void OnJumpGuardTimer();
  // Those in sight and two views around.
  std::vector<PageRect> GetPagesAroundView() const;
  void PlaceVisiblePageCanvases();
  void ClearAndPlacePageCanvases();

  // --- PDFViewCtrlZooming.cpp: magnified by the user, until the engine has drawn the new zoom

  void OnZoomCommitTimer();
  // The engine then shows what the magnified viewer shows.
  void MoveEngineToView();
  // Before the first tile of the new zoom is placed.
  void FinishZoom();
  // Something else has moved the view.
  void AbandonZoom();
  // What stood in for tiles that were still to come.
  void DropOldPicture();

  // --- PDFViewCtrlPages.cpp

  bool ApplyCurrentPage(int page);
  // A swipe takes the engine to the next one before it is selected.
  bool IsOnSelectedItem() const;
  void PlaceCanvasesBeside();
  void NotifyPageNumberChanged(int page);
  void OnFlipSelectionChanged();

  // --- PDFViewCtrlNavigation.cpp

  bool TurnPage(bool (ViewEngine::*turn)());
  void Rotate(void (ViewEngine::*rotate)());

  // --- PDFViewCtrlZoom.cpp

  // Within the limits.
  double GetAllowedZoom(double zoom) const;
  // After the engine has zoomed by itself, or has refused to. Answers which.
  bool ShowNewZoom(bool has_changed);
  void SetScrollPosition(void (ViewEngine::*set)(double), double position);

  // --- PDFViewCtrlSwiping.cpp

  void OnRootPointerPressed(Xaml::PointerRoutedEventArgs& args);
  void OnRootPointerMoved(Xaml::PointerRoutedEventArgs& args);
  void OnRootTapped(Xaml::TappedRoutedEventArgs& args);
  void OnFlipHostViewChanged(const ViewChange& change);

  // --- PDFViewCtrlRendering.cpp

  // Pages that take long are shown in between.
  void RestartRenderRefresh(int intervals);
  void OnRenderRefreshTimer();

  // --- PDFViewCtrlOptions.cpp

  // For what changes how pages are drawn, but not where.
  void ChangeDrawing(const std::function<void(ViewEngine&)>& change);
  // For the rest.
  void ChangeLayout(const std::function<void(ViewEngine&)>& change);

  // --- PDFViewCtrlText.cpp

  // Lets the engine select something and bring it into sight.
  bool FollowSelection(const std::function<bool()>& select);
  void Take(const EngineInbox::SearchReport& report);

  // --- PDFViewCtrlLocks.cpp

  // What a lock has ended. On any thread.
  void RefreshStopped();

  const Ref<Dispatcher> m_dispatcher;
  const Ref<Xaml::DependencyProperty> m_button_property;
  bool m_is_disposed = false;
  int m_call_depth = 0;
  std::deque<std::function<void()>> m_notices;

  // The parts, each after those it uses.
  BitmapPool m_bitmap_pool;
  std::unique_ptr<EngineInbox> mp_inbox;
  // Null without a document.
  std::unique_ptr<DocBinding> mp_binding;
  std::uint64_t m_binding_number = 0;
  ViewContext m_context;
  FlipItems m_items{m_context};
  ScrollBarHost m_scroll_bars;
  ContentTree m_tree{m_scroll_bars.GetElement()};
  TallWindow m_window;
  JumpGuard m_jump_guard;
  ZoomLimits m_zoom_limits;
  PageCanvases m_pages{m_context, m_items, m_tree, m_window};
  TileLayer m_tiles{m_context, m_bitmap_pool, m_items, m_tree, m_window};
  ZoomGesture m_zoom_gesture;
  SwipeTracker m_swipe;
  DownloadNotices m_download;
  DocLocks m_doc_locks;
  // For the app's object that stands for the engine's layers. It goes when those do.
  std::shared_ptr<ViewEngine*> mp_layers_link;

  // What the engine forgets with its document.
  struct SavedView {
    int page, page_count;
    double zoom, x, y;
    flx::PDF::Page::Rotate rotation;
    flx::PDF::PageViewMode mode;
  };
  // When the document was detached.
  std::optional<SavedView> m_saved_view;

  // The page that OnPageNumberChanged told last; -1 to have the next told in any case.
  int m_reported_page = -1;
  // From a change of the presentation mode until its content is on display.
  bool m_are_page_changes_blocked = false;
  // The page to show after that: the one that was asked for last.
  int m_requested_page = 0;
  bool m_is_set_doc_pending = false;
  bool m_is_content_loaded = false;
  // The next selection of an item is the control's own.
  bool m_is_own_selection = false;
  bool m_is_suspended = false;
  // After its last change, which wasn't the final one.
  bool m_is_view_moving = false;
  bool m_is_tab_stop = true;
  Color m_page_color = {255, 255, 255, 255};
  // Of the viewer that is attached.
  Event<const Xaml::ScrollViewerViewChangingEventArgs&>::Token m_view_changing_token = 0;
  Event<const ViewChange&>::Token m_view_changed_token = 0;

  const Ref<DispatcherTimer> m_render_refresh_timer = DispatcherTimer::New();
  std::chrono::milliseconds m_render_refresh_interval{750};
  bool m_is_render_refresh_enabled = false;
  bool m_is_searching = false;
};

template <class Body>
auto PDFViewCtrlImpl::Call(Body body) {
  // A handler may drop the app's last Ref.
  const auto self = RefTo(this);
  const auto guarded = [&] {
    return Guard([&] {
      CheckThread();
      if (m_is_disposed) ThrowClosed();
      ++m_call_depth;
      const flx::Common::ScopeExit leave([this] { LeaveCall(); });
      return body();
    });
  };
  if constexpr (std::is_void_v<decltype(guarded())>) {
    guarded();
    RaiseNotices();
  } else {
    auto result = guarded();
    RaiseNotices();
    return result;
  }
}

template <class Body>
auto PDFViewCtrlImpl::CallEngine(Body body) {
  return Call([&] {
    if (!m_context.engine) ThrowClosed();
    return body(*m_context.engine);
  });
}

template <class... A>
std::function<void(A...)> PDFViewCtrlImpl::Handle(void (PDFViewCtrlImpl::*handler)(A...)) {
  return [weak = std::weak_ptr<PDFViewCtrlImpl>(RefTo(this)), handler](A... args) {
    if (const auto self = weak.lock()) self->Run([&] { ((*self).*handler)(args...); });
  };
}

template <class... A, class... Values>
void PDFViewCtrlImpl::Notify(const Event<A...>& event, Values... values) {
  m_notices.push_back([&event, values...] { event.Raise(values...); });
}

}  // namespace folivex::Internal
