/*
 * Runs a tree of elements for a host, one frame at a time. Changes set flags and ask the host for
 * a frame, through a request object that other threads may use too. RunFrame then processes the
 * dispatcher's events, advances animations, raises events in rounds until handlers change nothing
 * more or a limit is reached, and paints. The roots of a thread form a list, newest first; the
 * newest supplies scale, clipboard and trace, and gets the dispatcher's wakes.
 */
#include "Platform/Xaml/XamlRootImpl.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include <folivex/Runtime/Dispatcher.h>

#include "Platform/Xaml/Display.h"

namespace folivex::Xaml {

namespace {
thread_local constinit XamlRootImpl* s_newest_root = nullptr;
}  // namespace

Element::Time GetThreadTime() {
  const Ref<Dispatcher> dispatcher = Dispatcher::GetForCurrentThread();
  return dispatcher ? dispatcher->Now() : std::chrono::steady_clock::now();
}

int GetResolutionScale() {
  return s_newest_root ? static_cast<int>(std::lround(s_newest_root->GetScale() * 100)) : 100;
}

void SetClipboardText(const String& text) {
  if (!s_newest_root) return;
  if (const Ref<IHost> host = s_newest_root->GetHost()) host->SetClipboardText(text);
}

void Trace(const char* message) {
  if (!s_newest_root) return;
  if (const Ref<IHost> host = s_newest_root->GetHost()) host->Trace(message);
}

void XamlRootImpl::FrameRequest::Make() {
  // Only the first call gets through until RunFrame clears the flag, however many threads ask.
  if (is_made.exchange(true)) return;
  // The root's destructor clears the listener under the same lock, so it waits for a call in
  // progress, and later calls find null.
  const std::lock_guard lock(mutex);
  if (mp_listener && !host.expired()) mp_listener->RequestFrame();
}

XamlRootImpl::XamlRootImpl(const Ref<IHost>& host, double scale)
    : m_scale(scale), m_dispatcher(Dispatcher::New()) {
  if (!host) throw Exception(E_POINTER, "A root needs a host");
  // Written as a negation so that NaN is refused too.
  if (!(scale >= 0.1 && scale <= 100)) throw Exception(E_INVALIDARG, "A display can't have this scale");
  mp_request->host = host;
  mp_request->mp_listener = host.get();
  mp_older_root = std::exchange(s_newest_root, this);
  ListenToDispatcher();
}

XamlRootImpl::~XamlRootImpl() {
  {
    const std::lock_guard lock(mp_request->mutex);
    mp_request->mp_listener = nullptr;
  }
  if (m_content) m_content->mp_root = nullptr;
  // Walks the links rather than the roots, so that the newest root and an older one are unlinked
  // the same way; roots may end in any order.
  XamlRootImpl** place = &s_newest_root;
  while (*place && *place != this) place = &(*place)->mp_older_root;
  if (*place) *place = mp_older_root;
  if (s_newest_root) {
    s_newest_root->ListenToDispatcher();
  } else {
    m_dispatcher->SetWakeHandler({});
  }
}

XamlRootImpl* XamlRootImpl::GetNewest() { return s_newest_root; }

void XamlRootImpl::ListenToDispatcher() {
  // Captures the request and not the root, because a wake from another thread may still be running
  // when the root ends.
  m_dispatcher->SetWakeHandler([request = mp_request] { request->Make(); });
}

void XamlRootImpl::SetContent(const Ref<UIElement>& content) {
  Ref<Element> element = content ? ToElement(content) : nullptr;
  if (element == m_content) return;
  if (element && (element->mp_parent || element->mp_root))
    throw Exception(E_INVALIDARG, "The element has a parent already");
  if (m_content) m_content->mp_root = nullptr;
  const Ref<Element> old_content = std::exchange(m_content, std::move(element));
  if (m_content) {
    m_content->mp_root = this;
    m_content->MarkUnloaded();
  }
  OnLayoutChange();
}

void XamlRootImpl::SetSize(int width, int height) {
  m_width = std::max(width, 0);
  m_height = std::max(height, 0);
  m_has_lost_buffer = true;
  OnLayoutChange();
}

void XamlRootImpl::Invalidate() {
  m_has_lost_buffer = true;
  OnSceneChange();
}

void XamlRootImpl::RequestFrame() {
  if (!m_is_in_frame) mp_request->Make();
}

void XamlRootImpl::OnLayoutChange() {
  m_needs_layout = true;
  OnSceneChange();
}

void XamlRootImpl::OnSceneChange() {
  ++m_change_count;
  m_needs_paint = true;
  RequestFrame();
}

void XamlRootImpl::OnMotionStart() {
  m_is_moving = true;
  RequestFrame();
}

void XamlRootImpl::UpdateLayout() {
  // Viewers learn whether they need bars from the sizes of their content.
  for (int pass = 0; pass < 3 && m_needs_layout; ++pass) {
    // Cleared first, so that a change made while measuring or arranging brings another pass. After
    // three passes the flag is dropped, or sizes that keep changing each other would never let the
    // loop end.
    m_needs_layout = false;
    if (!m_content) return;
    const Size size = {m_width / m_scale, m_height / m_scale};
    Element::MeasureChild(*m_content, size);
    Element::ArrangeChild(*m_content, {0, 0, size.width, size.height});
  }
  m_needs_layout = false;
}

Ref<Element> XamlRootImpl::HitTest(const Point& point) {
  UpdateLayout();
  return m_content ? m_content->HitTest(m_content->GetPointFromRoot(point)) : nullptr;
}

std::vector<Ref<Element>> XamlRootImpl::ListElements(bool with_standby) const {
  std::vector<Ref<Element>> elements;
  const auto add = [&](const auto& self, const Ref<Element>& element) -> void {
    if (element->m_is_standby && !with_standby) return;
    elements.push_back(element);
    for (const Ref<Element>& child : element->m_children) self(self, child);
  };
  if (m_content) add(add, m_content);
  return elements;
}

void XamlRootImpl::Animate() {
  // Cleared before the elements run: one of them may call OnMotionStart meanwhile, and that must
  // last until RunFrame looks at it.
  m_is_moving = false;
  const Element::Time now = m_dispatcher->Now();
  bool is_moving = false;
  for (const Ref<Element>& element : ListElements(true)) is_moving |= element->OnFrame(now);
  m_is_moving |= is_moving;
}

bool XamlRootImpl::RaiseEvents() {
  UpdateLayout();
  for (const FrameStep step :
       {FrameStep::e_sizes, FrameStep::e_loaded, FrameStep::e_views, FrameStep::e_selection}) {
    const std::uint64_t change_count = m_change_count;
    // The list holds references, so handlers may change the tree during the loop; an element that
    // has left this root by then is skipped.
    for (const Ref<Element>& element : ListElements(step != FrameStep::e_loaded))
      if (element->GetRoot() == this) element->RaiseEvents(step);
    if (m_change_count != change_count) return false;
  }
  return true;
}

PixelRect XamlRootImpl::Paint(const PixelBuffer& buffer) {
  if (!m_needs_paint && !m_has_lost_buffer) return {};
  const PixelRect view = {0, 0, std::min(buffer.width, m_width), std::min(buffer.height, m_height)};
  // Returns before the flags are cleared, so that the paint stays due.
  if (!buffer.row0 || view.IsEmpty()) return {};
  UpdateLayout();
  SceneBuilder scene;
  SceneSpace space;
  space.scale = m_scale;
  space.clip = view;
  if (m_content) m_content->Show(scene, space.Enter({m_content->m_x, m_content->m_y, 1}, false));
  std::vector<SceneItem> items = scene.Take();
  const PixelRect damage =
      m_has_lost_buffer ? PixelRect{0, 0, buffer.width, buffer.height} : GetDamage(m_items, items);
  PaintScene(items, damage, buffer);
  m_items = std::move(items);
  m_needs_paint = m_has_lost_buffer = false;
  return damage;
}

FrameResult XamlRootImpl::RunFrame(const PixelBuffer& buffer) {
  // Handlers may let go of the root.
  const Ref<XamlRootImpl> self = RefTo(this);
  if (m_is_in_frame) throw Exception(E_FAIL, "A frame is running already");
  m_is_in_frame = true;
  // Cleared before any work, so that a request from another thread during the frame reaches the
  // host again.
  mp_request->is_made = false;
  try {
    FrameResult result;
    result.next = m_dispatcher->ProcessEvents();
    Animate();
    constexpr int round_limit = 8;
    int round = 0;
    while (round < round_limit && !RaiseEvents()) ++round;
    result.damage = Paint(buffer);
    // After eight rounds with changes the frame is painted anyway, and the next one is due at once
    // for the events still owed.
    if (m_is_moving || round == round_limit) result.next = std::chrono::milliseconds(0);
    m_is_in_frame = false;
    return result;
  } catch (...) {
    m_is_in_frame = false;
    // Does nothing while m_is_in_frame is set, hence the order. The work left by the failed frame
    // gets another one.
    RequestFrame();
    throw;
  }
}

namespace {

struct XamlRootStatics final : XamlRoot::Statics {
  Ref<XamlRoot> New(const Ref<IHost>& host, double scale) override { return Make<XamlRootImpl>(host, scale); }
};
folivex::Internal::Registration<XamlRootStatics> xaml_root_registration;

}  // namespace

}  // namespace folivex::Xaml
