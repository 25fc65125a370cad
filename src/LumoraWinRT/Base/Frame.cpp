/*
 * Keeps core objects alive while calls use them. Each guarded call has a Frame on its thread's
 * stack of frames, which pins the lifetimes of the objects involved and releases them at its end.
 * A HolderBase links an app's object to such a lifetime, taken from the owner of the frame in
 * which it was made. HeldPins keeps pins beyond one frame, and a later Frame can start from them.
 */
#include "LumoraWinRT/Base/Frame.h"

#include <algorithm>
#include <cassert>

namespace folivex::Internal {

namespace {
thread_local constinit Frame* s_current_frame = nullptr;
}  // namespace

void ThrowClosed() { throw Exception(RO_E_CLOSED, "The object has been closed, or is no longer there"); }

const HolderBase& HolderBase::Of(const Object& object) {
  const auto* const holder = dynamic_cast<const HolderBase*>(&object);
  if (!holder) throw Exception(E_INVALIDARG, "The object wasn't made by this library");
  return *holder;
}

// Values, and objects made outside of a frame, start unbound. A view keeps the owner's own
// lifetime, the other kinds its root.
HolderBase::HolderBase(Kind kind, const flx::SDF::Obj* watched) : m_kind(kind), m_is_owner(false) {
  if (kind == Kind::e_value || !s_current_frame) return;
  if (Lifetime* const owner = s_current_frame->GetOwner())
    m_lifetime = LifetimePtr(kind == Kind::e_view ? owner : &owner->GetRoot());
  m_watch.Watch(watched);
}

HolderBase::HolderBase(LifetimePtr lifetime) noexcept
    : m_lifetime(std::move(lifetime)), m_kind(Kind::e_handle), m_is_owner(true) {}

void HolderBase::CheckNotDisposed() const {
  if (m_is_disposed.load(std::memory_order_relaxed)) ThrowClosed();
}

void HolderBase::DisposeHolder() noexcept {
  // The exchange lets only the first of several calls go on, even from different threads.
  if (m_is_disposed.exchange(true)) return;
  if (m_is_owner) {
    // Other threads may be about to use it, so it stays.
    if (m_lifetime) m_lifetime->Close();
  } else {
    m_watch.Watch(nullptr);
    m_lifetime = LifetimePtr();
  }
}

// Reports a lost binding with false, where Pin would throw.
bool HolderBase::PinBinding() const {
  return m_lifetime && !m_watch.IsGone() && Frame::GetCurrent().TryPin(*m_lifetime.Get());
}

void HolderBase::MoveTo(const HolderBase& other, const flx::SDF::Obj* watched) {
  LifetimePtr lifetime;
  // A copy of a value whose object is gone has nothing to write to either.
  if (other.m_lifetime && !other.m_watch.IsGone())
    lifetime = m_kind == Kind::e_view ? other.m_lifetime : LifetimePtr(&other.m_lifetime->GetRoot());
  m_lifetime = std::move(lifetime);
  m_watch.Watch(watched);
}

HeldPins::HeldPins(std::initializer_list<const HolderBase*> objects) {
  Frame frame(nullptr);
  for (const HolderBase* const object : objects) {
    frame.Pin(*object);
    m_lifetimes.push_back(object->m_lifetime);
  }
  // Taken only once the list is complete. If an object were closed or push_back threw halfway, the
  // destructor wouldn't run, and earlier pins would stay.
  for (const LifetimePtr& lifetime : m_lifetimes)
    if (lifetime) lifetime->PinAgain();
}

HeldPins::~HeldPins() {
  for (const LifetimePtr& lifetime : m_lifetimes)
    if (lifetime) lifetime->Unpin();
}

Frame::Frame(const HolderBase* self) : mp_outer(s_current_frame) {
  if (self) {
    Pin(*self);
    if (self->m_kind >= Kind::e_handle) mp_owner = self->m_lifetime.Get();
  }
  // Comes last: if Pin throws, the destructor doesn't run, and the thread must still point to the
  // outer frame.
  s_current_frame = this;
}

Frame::Frame(const HeldPins& pins) : mp_outer(s_current_frame), mp_is_blocked(&pins.m_is_blocked) {
  // Reserves for all, so that Add can't fail for lack of memory between the pins.
  m_more_pins.reserve(pins.m_lifetimes.size());
  for (const LifetimePtr& lifetime : pins.m_lifetimes) {
    if (!lifetime) continue;
    Add(*lifetime.Get());
    // Each entry gets a pin of its own, even when a lifetime is listed twice, matching one Unpin
    // per entry in the destructor.
    lifetime->PinAgain();
  }
  if (!pins.m_lifetimes.empty()) mp_owner = pins.m_lifetimes.front().Get();
  s_current_frame = this;
}

// Frames must end in the reverse order of their making, since each restores the one it found.
Frame::~Frame() {
  // Before the pins go, since the core object may go with them.
  s_current_frame = mp_outer;
  // The count covers both stores and may exceed the inline array, hence the minimum.
  for (std::size_t i = 0; i < std::min(m_pin_count, s_inline_count); ++i) m_first_pins[i]->Unpin();
  for (Lifetime* const lifetime : m_more_pins) lifetime->Unpin();
}

Frame& Frame::GetCurrent() {
  assert(s_current_frame && "Arguments are only used inside of a guard");
  return *s_current_frame;
}

void Frame::Pin(const HolderBase& object) {
  object.CheckNotDisposed();
  if (object.m_kind < Kind::e_handle) return;
  Lifetime* const lifetime = object.m_lifetime.Get();
  // An owner without one has nothing open yet.
  if (object.m_watch.IsGone() || (lifetime ? !TryPin(*lifetime) : object.m_is_owner)) ThrowClosed();
}

// Pins a lifetime at most once per frame, and gives false if it can't be pinned any more.
bool Frame::TryPin(Lifetime& lifetime) {
  for (std::size_t i = 0; i < std::min(m_pin_count, s_inline_count); ++i)
    if (m_first_pins[i] == &lifetime) return true;
  if (std::find(m_more_pins.begin(), m_more_pins.end(), &lifetime) != m_more_pins.end()) return true;
  if (!lifetime.TryPin()) return false;
  try {
    Add(lifetime);
  } catch (...) {
    // Storing the pointer may need memory. Without this, a pin that no frame knows of would never
    // be released.
    lifetime.Unpin();
    throw;
  }
  return true;
}

void Frame::Add(Lifetime& lifetime) {
  if (m_pin_count < s_inline_count) {
    m_first_pins[m_pin_count] = &lifetime;
  } else {
    m_more_pins.push_back(&lifetime);
  }
  ++m_pin_count;
}

}  // namespace folivex::Internal
