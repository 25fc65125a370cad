#pragma once
#include <atomic>
#include <cstdint>
#include <initializer_list>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace folivex::Internal {
class Lifetime;

// A share in a Lifetime. When the last one goes, it closes.
class LifetimePtr {
public:
  LifetimePtr() noexcept = default;
  explicit LifetimePtr(Lifetime* lifetime) noexcept;
  LifetimePtr(const LifetimePtr& other) noexcept : LifetimePtr(other.mp_lifetime) {}
  LifetimePtr(LifetimePtr&& other) noexcept : mp_lifetime(std::exchange(other.mp_lifetime, nullptr)) {}
  LifetimePtr& operator=(LifetimePtr other) noexcept {
    std::swap(mp_lifetime, other.mp_lifetime);
    return *this;
  }
  ~LifetimePtr();

  Lifetime* Get() const noexcept { return mp_lifetime; }
  Lifetime* operator->() const noexcept { return mp_lifetime; }
  explicit operator bool() const noexcept { return mp_lifetime != nullptr; }

private:
  Lifetime* mp_lifetime = nullptr;
};

// Owns a core object, such as a document. Everything that an app has of it shares this, and each call pins
// it. Safe to use from any thread; no mutex may be held where a pin or a share is given back, since the core
// object may go there.
class Lifetime {
public:
  Lifetime(const Lifetime&) = delete;
  Lifetime& operator=(const Lifetime&) = delete;

  // Refuses all new calls, here and in the children. The core object goes when the last running call leaves,
  // so this never waits.
  void Close() noexcept;
  bool IsClosed() const noexcept { return (m_pins.load(std::memory_order_acquire) & s_closed) != 0; }

  // False once it is closed.
  bool TryPin() noexcept;
  // For whoever has a pin already, also after closing.
  void PinAgain() noexcept { m_pins.fetch_add(s_pin, std::memory_order_relaxed); }
  void Unpin() noexcept;

  // The document that this depends on, or else itself. One that depends on several stands for them all.
  Lifetime& GetRoot() noexcept { return m_parents.size() == 1 ? m_parents.front()->GetRoot() : *this; }

  // Pins the parents until the core object is gone. Throws when one is closed. Null ones don't count.
  void AddParents(std::initializer_list<LifetimePtr> parents);

protected:
  Lifetime() = default;
  virtual ~Lifetime() = default;
  virtual void DeleteCore() noexcept = 0;

private:
  friend class LifetimePtr;
  // The pins, of which the open Lifetime itself has one, and a flag in the lowest bit.
  static constexpr std::int64_t s_closed = 1, s_pin = 2;

  // False when this is closed.
  bool AddChild(Lifetime& child);
  void RemoveChild(Lifetime& child) noexcept;
  void LeaveParents() noexcept;
  void ReleaseMemory() noexcept;

  std::atomic<std::int64_t> m_pins = s_pin;
  std::atomic<std::int64_t> m_share_count = 0;
  // The shares, the core object, and whoever is closing this as a child.
  std::atomic<std::int64_t> m_memory_count = 1;
  std::vector<LifetimePtr> m_parents;
  std::mutex m_mutex;
  std::vector<Lifetime*> m_children;
};

template <class Core>
class LifetimeOf final : public Lifetime {
public:
  explicit LifetimeOf(std::unique_ptr<Core> core) : mp_core(std::move(core)) {}
  // Only for whoever has a pin.
  Core& GetCore() const { return *mp_core; }

private:
  void DeleteCore() noexcept override { mp_core.reset(); }

  std::unique_ptr<Core> mp_core;
};

// A Lifetime of its own for an object that may need others, which then stay until it is gone.
template <class Core>
LifetimePtr MakeLifetime(std::unique_ptr<Core> core, std::initializer_list<LifetimePtr> parents = {}) {
  LifetimePtr lifetime(new LifetimeOf<Core>(std::move(core)));
  lifetime->AddParents(parents);
  return lifetime;
}

// For what may lead into either of two documents: it ends with the first of them, and keeps both until then.
inline LifetimePtr Join(const LifetimePtr& first, const LifetimePtr& second) {
  if (!first || !second || first.Get() == second.Get()) return first ? first : second;
  return MakeLifetime(std::unique_ptr<char>(), {first, second});
}

inline LifetimePtr::LifetimePtr(Lifetime* lifetime) noexcept : mp_lifetime(lifetime) {
  if (!lifetime) return;
  lifetime->m_memory_count.fetch_add(1, std::memory_order_relaxed);
  lifetime->m_share_count.fetch_add(1, std::memory_order_relaxed);
}

inline LifetimePtr::~LifetimePtr() {
  if (!mp_lifetime) return;
  if (mp_lifetime->m_share_count.fetch_sub(1, std::memory_order_acq_rel) == 1) mp_lifetime->Close();
  mp_lifetime->ReleaseMemory();
}

}  // namespace folivex::Internal
