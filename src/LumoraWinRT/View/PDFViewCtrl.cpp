// The control's life, its size, and what the engine's threads report.
#include <folivex/PDF/View/PDFViewCtrl.h>

#include <algorithm>
#include <mutex>

#include "LumoraWinRT/View/PDFViewCtrlImpl.h"
#include "Platform/Xaml/Display.h"
#include "Platform/Xaml/XamlRootImpl.h"

namespace folivex::Internal {

namespace {

constexpr double s_tile_memory = 96 << 20;
// In DIPs, between and around the pages.
constexpr double s_page_gap = 3;

// The exact one, or else tiles would drift apart. Displays don't make the control smaller.
double GetDisplayScale() {
  Xaml::XamlRootImpl* const root = Xaml::XamlRootImpl::GetNewest();
  return root ? std::max(root->GetScale(), 1.0) : 1;
}

// The same one for as long as a control or the app has it, so that the library isn't in use for ever.
Ref<Xaml::DependencyProperty> GetButtonVisibilityProperty() {
  static std::mutex mutex;
  static std::weak_ptr<Xaml::DependencyProperty> known;
  // Held over both the look-up and the registration, so that two threads can't each find nothing
  // and register the name twice.
  const std::lock_guard lock(mutex);
  Ref<Xaml::DependencyProperty> property = known.lock();
  if (!property) {
    property = Xaml::DependencyProperty::Register("FlipViewButtonVisibility",
                                                  static_cast<std::int32_t>(Xaml::Visibility::e_visible));
    known = property;
  }
  return property;
}

}  // namespace

// --- Life

Ref<PDF::PDFViewCtrl> PDFViewCtrlImpl::New() {
  // The last reference may be dropped on any thread, but the control has to end on the UI thread.
  // The dispatcher is copied first, since the control can't be asked once it is gone. On the UI
  // thread the owner deletes it on return; elsewhere the posted function owns it, through a shared
  // pointer because a function that holds a unique one can't be copied.
  const auto destroy = [](PDFViewCtrlImpl* control) {
    const Ref<Dispatcher> dispatcher = control->m_dispatcher;
    std::unique_ptr<PDFViewCtrlImpl> owner(control);
    if (dispatcher->HasThreadAccess()) return;
    // The function goes on the UI thread.
    dispatcher->RunAsync(Dispatcher::Priority::e_normal,
                         [shared = std::make_shared<std::unique_ptr<PDFViewCtrlImpl>>(std::move(owner))] {});
  };
  const std::shared_ptr<PDFViewCtrlImpl> control(new PDFViewCtrlImpl, destroy);
  control->Initialize();
  return control;
}

PDFViewCtrlImpl::PDFViewCtrlImpl()
    : m_dispatcher(Dispatcher::New()), m_button_property(GetButtonVisibilityProperty()) {
  m_context.scale = GetDisplayScale();
  m_context.engine = std::make_unique<ViewEngine>();
}

// What needs weak references to the control.
void PDFViewCtrlImpl::Initialize() {
  const std::weak_ptr<PDFViewCtrlImpl> weak = RefTo(this);
  // The function that wakes the control captures only a weak reference and the dispatcher, so a
  // late call does no harm to a control that is gone. The reports themselves stay in the inbox
  // until TakeReports runs on the UI thread.
  mp_inbox = std::make_unique<EngineInbox>(
      m_bitmap_pool,
      [weak, dispatcher = m_dispatcher] {
        dispatcher->RunAsync(Dispatcher::Priority::e_normal, [weak] {
          if (const auto self = weak.lock()) self->Run([&] { self->TakeReports(); });
        });
      },
      [this](int key, flx::PDF::TileId id) {
        // In a swipe the page that is left stays in sight for a while.
        if (m_swipe.HasTurned() && key != flx::PDF::s_all_grids && id == flx::PDF::s_all_tiles)
          return m_tiles.Retire(key);
        // Single tiles and the removal of all grids are carried out at once, even in a swipe.
        m_tiles.Remove(key, id);
      });
  // Needs the inbox, which it connects to the engine.
  ConfigureEngine();

  const Ref<Xaml::GridImpl>& root = m_tree.GetRoot();
  root->AnyPointerPressed.Add(Handle(&PDFViewCtrlImpl::OnRootPointerPressed));
  root->PointerMoved.Add(Handle(&PDFViewCtrlImpl::OnRootPointerMoved));
  root->Tapped.Add(Handle(&PDFViewCtrlImpl::OnRootTapped));
  SetContent(root);
  SizeChanged.Add(Handle(&PDFViewCtrlImpl::OnSizeChanged));
  m_scroll_bars.on_moved = Handle(&PDFViewCtrlImpl::OnScrollBarsMoved);

  m_render_refresh_timer->Tick.Add(Handle(&PDFViewCtrlImpl::OnRenderRefreshTimer));
  m_jump_guard.GetTimer()->Tick.Add(Handle(&PDFViewCtrlImpl::OnJumpGuardTimer));
  m_zoom_gesture.GetTimer()->Tick.Add(Handle(&PDFViewCtrlImpl::OnZoomCommitTimer));
  m_download.GetTimer()->Tick.Add(Handle(&PDFViewCtrlImpl::OnDownloadTimer));
}

void PDFViewCtrlImpl::ConfigureEngine() {
  ViewEngine& engine = *m_context.engine;
  mp_inbox->Connect(engine);
  m_doc_locks.SetView(&engine, nullptr);
  engine.SetMemoryBudget(s_tile_memory);
  engine.SetBackgroundColor(0, 0, 0, 0);
  engine.SetPagePresentationMode(flx::PDF::e_single_continuous);
  engine.SetPageViewMode(flx::PDF::e_fit_page);
  engine.SetPageRefViewMode(flx::PDF::e_fit_page);
  // At a scale of 2 the 3 DIPs become 6 pixels.
  const int gap = m_context.ToPixels(s_page_gap);
  engine.SetPageSpacing(gap, gap, gap, gap);
  // Nobody could read it.
  engine.SetSelectionFlag(false);
  UpdatePageBackground();
}

PDFViewCtrlImpl::~PDFViewCtrlImpl() {
  // An exception here would end the app. There is nobody left to tell.
  try {
    // Dispose has released the engine already. ReleaseViewEngine doesn't set the flag, so after it
    // this runs a second time and finds the pointers empty.
    if (!m_is_disposed) ReleaseEngine();
  } catch (...) {
  }
}

void PDFViewCtrlImpl::Dispose() {
  CheckThread();
  if (std::exchange(m_is_disposed, true)) return;
  // Keeps the control alive to the end of the method, even if something that is let go of below
  // held the last other reference.
  const auto self = RefTo(this);
  Xaml::Trace(m_context.engine ? "Killing PDFViewCtrl\n" : "Killing again\n");
  ReleaseEngine();
  // Events that were queued but not raised yet are dropped with the control.
  m_notices.clear();
  m_pages.Clear();
  m_pages.RemoveAllPreviews();
  m_tiles.RemoveAll();
  m_tiles.Sweep();
  m_bitmap_pool.Clear();
  SetContent(nullptr);
}

// Unlike Dispose this leaves the tree and the flag alone. From then on Run drops what it is given,
// because there is no engine.
void PDFViewCtrlImpl::ReleaseViewEngine() {
  Call([&] {
    ReleaseEngine();
    m_bitmap_pool.Clear();
  });
}

// The order matters. The timers stop first, so that none ticks into a control without an engine.
// The locks and the layers link let go of the engine before it is destroyed, and the binding goes
// last, because it keeps the document that the engine works with until its threads have ended.
void PDFViewCtrlImpl::ReleaseEngine() {
  for (const Ref<DispatcherTimer>& timer :
       {m_render_refresh_timer, m_jump_guard.GetTimer(), m_zoom_gesture.GetTimer(), m_download.GetTimer()})
    timer->Stop();
  m_scroll_bars.StopTimer();
  m_doc_locks.SetView(nullptr, nullptr);
  mp_layers_link.reset();
  // Waits for its threads, which may still report to the inbox.
  m_context.engine.reset();
  mp_binding.reset();
}

// --- The ways in

void PDFViewCtrlImpl::CheckThread() const {
  if (!m_dispatcher->HasThreadAccess())
    throw Exception(RPC_E_WRONG_THREAD, "This method can only be called from the UI thread.");
}

// For work that may come late, from a timer, an event or the dispatcher. Without an engine the
// body is silently skipped, so it may start to use the engine without asking.
void PDFViewCtrlImpl::Run(const std::function<void()>& body) {
  if (m_context.engine) Call(body);
}

void PDFViewCtrlImpl::Post(std::function<void(PDFViewCtrlImpl&)> function) {
  // The weak reference lets the control end while the work is still queued; the function is then
  // dropped.
  m_dispatcher->RunAsync(Dispatcher::Priority::e_normal, [weak = std::weak_ptr<PDFViewCtrlImpl>(RefTo(this)),
                                                          function = std::move(function)] {
    if (const auto self = weak.lock()) self->Run([&] { function(*self); });
  });
}

void PDFViewCtrlImpl::LeaveCall() {
  // After a failure the events still come.
  if (--m_call_depth == 0 && !m_notices.empty() && std::uncaught_exceptions() > 0)
    Post([](PDFViewCtrlImpl&) {});
}

void PDFViewCtrlImpl::RaiseNotices() {
  // The depth and the queue are looked at again before each event, since a handler may call the
  // control and change both. The event leaves the queue before it is raised, so that neither a
  // nested call nor a handler that throws makes it come twice.
  while (m_call_depth == 0 && !m_notices.empty()) {
    const std::function<void()> raise = std::move(m_notices.front());
    m_notices.pop_front();
    raise();
  }
}

// --- What the engine reports

void PDFViewCtrlImpl::TakeReports() {
  // The notices go first, each to the Take for its type, and the tiles last. A tile is thus placed
  // after the page changes and removals that were waiting with it. The engine is checked before
  // each notice.
  while (m_context.engine) {
    std::optional<EngineInbox::Notice> notice = mp_inbox->TakeNotice();
    if (!notice) break;
    std::visit([this](auto& report) { Take(report); }, *notice);
  }
  TakeTiles();
}

void PDFViewCtrlImpl::TakeTiles() {
  // While the user is still zooming, the tiles stay in the inbox, and a later call fetches them.
  while (!m_zoom_gesture.HoldsTiles()) {
    std::optional<flx::PDF::Tile> tile = mp_inbox->TakeTile();
    if (!tile) return;
    // Those of other spreads are only drawn ahead.
    if (m_zoom_gesture.IsPending() && tile->key == m_context.engine->GetSpreadEndPage()) FinishZoom();
    // Read now, because the tile is moved away in the next step. The last tile of a batch has none
    // remaining, but it ends the pass only if it is also marked as finished.
    const bool is_last = tile->remaining == 0, ends_pass = is_last && tile->is_finished;
    m_tiles.Place(std::move(*tile));
    if (ends_pass) {
      OnPassFinished();
    } else if (is_last && m_context.IsContinuous() && GetZoom() < 1 && !m_zoom_gesture.IsPending()) {
      // Before the end of a pass this happens only in a continuous mode at a zoom below 1, and not
      // while a new zoom is pending.
      m_tiles.Sweep();
    }
  }
}

void PDFViewCtrlImpl::OnPassFinished() {
  Notify(OnRenderFinished);
  // While a zoom is pending no tile of the current spread has come in it, so the old picture is
  // all there is to see. After a turn in a swipe the old page is still partly in sight.
  if (!m_zoom_gesture.IsPending() && !m_swipe.HasTurned()) DropOldPicture();
  PlaceVisiblePageCanvases();
  RefreshView();
}

void PDFViewCtrlImpl::Take(const EngineInbox::PageChange&) {
  if (!m_context.IsContinuous()) PlaceVisiblePageCanvases();
  // The engine is asked for the page instead of the report. If several changes have piled up, each
  // one passes on the newest page.
  NotifyPageNumberChanged(m_context.engine->GetCurrentPage());
}

void PDFViewCtrlImpl::Take(flx::PDF::Tile& preview) {
  // Previews that arrive while the control is suspended are dropped, not kept for later.
  if (!m_is_suspended) m_pages.PlacePreview(std::move(preview));
}

void PDFViewCtrlImpl::Take(const EngineInbox::PreviewRemoval& removal) {
  m_pages.RemovePreview(removal.page);
}

void PDFViewCtrlImpl::Take(const EngineInbox::Thumbnail& thumbnail) {
  Notify(OnThumbnailGenerated, thumbnail.page, thumbnail.pixels, thumbnail.width, thumbnail.height);
}

// May be called on any thread. Off the UI thread it posts itself and returns at once, and the
// posted call does nothing if the control or its engine has gone by then.
void PDFViewCtrlImpl::RefreshView() {
  if (!m_dispatcher->HasThreadAccess()) return Post([](PDFViewCtrlImpl& self) { self.RefreshView(); });
  CallEngine([&](ViewEngine& engine) {
    if (m_is_suspended) return;
    RestartRenderRefresh(2);
    engine.Refresh();
  });
}

// --- Size

void PDFViewCtrlImpl::OnSizeChanged(const Xaml::SizeChangedEventArgs& args) {
  // Has to be set first, because ResizeEngine works out its pixels from the context.
  m_context.width = args.new_size.width;
  m_context.height = args.new_size.height;
  m_tree.SetSize(m_context.width, m_context.height);
  m_scroll_bars.SetSize(args.new_size.width, args.new_size.height);
  ResizeEngine();

  // What the app has added stays.
  const Ref<Xaml::CanvasImpl> overlay = m_tree.GetCurrent().overlay;
  // Makes new layers with an overlay of their own. That is why the old overlay was fetched before
  // and takes the place of the new one afterwards.
  RebuildContent();
  if (overlay) KeepOverlay(overlay);
  RefreshView();
  Notify(OnSize);
}

void PDFViewCtrlImpl::ResizeEngine() {
  ViewEngine& engine = *m_context.engine;
  // Rounded to whole pixels: 801 DIPs at a scale of 1.25 are 1001.25 and become 1001. For 1000 by
  // 800 pixels the pool's limit below is 6,400,000; a negative side counts as 0, as it would turn
  // into a huge number in the unsigned product.
  const int width = flx::Common::Round(m_context.width * m_context.scale);
  const int height = flx::Common::Round(m_context.height * m_context.scale);
  // Of two views.
  m_bitmap_pool.SetLimit(std::size_t{8} * std::max(width, 0) * std::max(height, 0));
  engine.OnSize(width, height, false);
  if (m_zoom_limits.GetMode() != e_limit_relative || !engine.GetDoc()) return;
  // The limit has moved with the size.
  const double highest_zoom = m_zoom_limits.GetMaximum() * GetRefViewZoom();
  // With a maximum of 4 and a reference zoom of 0.5 the highest zoom is 2. A view at 3 is brought
  // back to 2, which the engine gets as 3 at a scale of 1.5, since it counts in device pixels.
  if (GetZoom() <= highest_zoom) return;
  engine.SetZoom(highest_zoom * m_context.scale, false);
  Notify(OnScale);
}

void PDFViewCtrlImpl::KeepOverlay(const Ref<Xaml::CanvasImpl>& overlay) {
  Layers layers = m_tree.GetCurrent();
  // An element can have only one parent, so the overlay has to leave the old one before it is
  // appended.
  if (const Ref<Xaml::UIElement> parent = overlay->GetParent()) parent.As<Xaml::Panel>()->Remove(overlay);
  overlay->SetWidth(layers.overlay->GetWidth());
  overlay->SetHeight(layers.overlay->GetHeight());
  layers.content->Remove(layers.overlay);
  layers.content->Append(overlay);
  layers.overlay = overlay;
  // The layers above are a copy. It has to be written back to the tree and, if the selected item
  // has layers, to that item too, or one of them would go on with the overlay that was removed.
  m_tree.SetCurrent(layers);
  if (Layers* const item = m_items.FindLayers(m_items.GetView()->GetSelectedIndex())) *item = layers;
}

void PDFViewCtrlImpl::UpdateCanvasSize() {
  const Layers& layers = m_tree.GetCurrent();
  if (!layers.viewer) return;
  const ViewEngine& engine = *m_context.engine;
  const double height = engine.GetCanvasHeight() / m_context.scale;
  // Outside the continuous modes the window stays as constructed.
  TallWindow window;
  if (m_context.IsContinuous())
    window.Reset(height, engine.GetViewport().GetVisiblePixels().y1 / m_context.scale);
  MoveWindow(window);
  // A canvas 3000 pixels wide is 2000 DIPs at a scale of 1.5. The range is read only after
  // MoveWindow has been given the new window.
  layers.SetSize(engine.GetCanvasWidth() / m_context.scale, height - m_window.GetRange());
}

double PDFViewCtrlImpl::GetRefViewZoom() const {
  // Tried out on a copy, which leaves the engine's work alone.
  flx::PDF::Viewport viewport = m_context.engine->GetViewport();
  // The reference mode is set on the copy and laid out there. A resulting engine zoom of 3 is
  // returned as 2 at a scale of 1.5.
  viewport.SetViewMode(m_context.engine->GetPageRefViewMode());
  viewport.UpdateLayout(true);
  return viewport.GetZoom() / m_context.scale;
}

// --- Small members

Xaml::ScrollBarVisibility PDFViewCtrlImpl::GetScrollBarMode() {
  return Call([&] { return m_scroll_bars.GetMode(); });
}

Xaml::Visibility PDFViewCtrlImpl::GetFlipViewButtonVisibility() {
  return Call([&] {
    const Xaml::PropertyValue value = GetValue(m_button_property);
    const auto* const number = std::get_if<std::int32_t>(&value);
    // Only a stored 1 hides the buttons. A value of another type or any other number shows them.
    return number && *number == 1 ? Xaml::Visibility::e_collapsed : Xaml::Visibility::e_visible;
  });
}

void PDFViewCtrlImpl::SetFlipViewButtonVisibility(Xaml::Visibility visibility) {
  Call([&] { SetValue(m_button_property, static_cast<std::int32_t>(visibility)); });
}

namespace {

struct PDFViewCtrlStatics final : PDF::PDFViewCtrl::Statics {
  Ref<PDF::PDFViewCtrl> New() override {
    return Guard([] { return PDFViewCtrlImpl::New(); });
  }
  Ref<Xaml::DependencyProperty> GetFlipViewButtonVisibilityProperty() override {
    return GetButtonVisibilityProperty();
  }
};
Registration<PDFViewCtrlStatics> pdf_view_ctrl_registration;

}  // namespace

}  // namespace folivex::Internal
