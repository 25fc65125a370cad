#pragma once
#include <atomic>
#include <cstddef>
#include <initializer_list>
#include <utility>
#include <vector>

#include <folivex/Runtime/Object.h>

#include "LumoraWinRT/Base/Lifetime.h"
#include "Platform/Runtime/Registration.h"
#include "SDF/ObjWatch.h"

namespace folivex::Internal {

[[noreturn]] void ThrowClosed();
// For catch clauses: throws what an app may see. Exceptions of lower layers, which are such already, pass
// unchanged.
[[noreturn]] void RethrowTranslated();

// What an object that an app has is to the document that it came from.
enum class Kind : unsigned char {
  // A copy.
  e_value,
  // A copy that can write itself back. Only that ends with the document.
  e_bound,
  // It points into the document.
  e_handle,
  // It points into a reader, writer or builder, and ends with what that is doing.
  e_view
};

// All of a runtime object that doesn't depend on its class.
class HolderBase : private LiveObject {
public:
  HolderBase(const HolderBase&) = delete;
  HolderBase& operator=(const HolderBase&) = delete;

  // Fails for an object that isn't one of the kit's.
  static const HolderBase& Of(const Object& object);
  const LifetimePtr& GetLifetime() const { return m_lifetime; }

protected:
  // Belongs to whatever the current call is about. Should the watched object go, calls fail.
  HolderBase(Kind kind, const flx::SDF::Obj* watched);
  // Has a Lifetime that ends with Dispose.
  explicit HolderBase(LifetimePtr lifetime) noexcept;
  virtual ~HolderBase() = default;

  void CheckNotDisposed() const;
  void DisposeHolder() noexcept;
  // For bound values: whether there still is something to write to, which then stays for this call.
  bool PinBinding() const;
  // Belongs to the document of another object from now on.
  void MoveTo(const HolderBase& other, const flx::SDF::Obj* watched);
  void SetLifetime(LifetimePtr lifetime) noexcept { m_lifetime = std::move(lifetime); }
  const flx::SDF::Obj* GetWatched() const { return m_watch.GetObj(); }

private:
  friend class Frame;
  friend class HeldPins;

  LifetimePtr m_lifetime;
  flx::SDF::ObjWatch m_watch;
  const Kind m_kind;
  const bool m_is_owner;
  std::atomic<bool> m_is_disposed = false;
};

// Keeps what an asynchronous call needs from the moment it is made.
class HeldPins {
public:
  explicit HeldPins(std::initializer_list<const HolderBase*> objects);
  HeldPins(const HeldPins&) = delete;
  HeldPins& operator=(const HeldPins&) = delete;
  ~HeldPins();

  // On a thread that begins to wait for the call. If it has locked one of the documents, the call can't have
  // that lock any more.
  void OnWait() const;

private:
  friend class Frame;
  // With shares, so that the results can be used after the app dropped the object.
  std::vector<LifetimePtr> m_lifetimes;
  mutable std::atomic<bool> m_is_blocked = false;
};

// One running call. It pins the Lifetimes of all objects that take part.
class Frame {
public:
  // Null for a call that is about no object. Fails when the object can't be used any more.
  explicit Frame(const HolderBase* self);
  // The first object is the one that the call is about.
  explicit Frame(const HeldPins& pins);
  Frame(const Frame&) = delete;
  Frame& operator=(const Frame&) = delete;
  ~Frame();

  // That of this thread. There must be one.
  static Frame& GetCurrent();

  // Fails when the object was disposed or closed, or what it points at was erased.
  void Pin(const HolderBase& object);
  bool TryPin(Lifetime& lifetime);
  // What the results of the call belong to. May be null.
  Lifetime* GetOwner() const { return mp_owner; }
  // Set once the one who waits for an asynchronous call keeps a lock that it needs. Null for other calls.
  const std::atomic<bool>* GetBlockedFlag() const { return mp_is_blocked; }

private:
  static constexpr std::size_t s_inline_count = 4;

  void Add(Lifetime& lifetime);

  Frame* mp_outer;
  Lifetime* mp_owner = nullptr;
  const std::atomic<bool>* mp_is_blocked = nullptr;
  Lifetime* m_first_pins[s_inline_count];
  std::size_t m_pin_count = 0;
  // Beyond the first ones, for calls that take long lists.
  std::vector<Lifetime*> m_more_pins;
};

}  // namespace folivex::Internal
