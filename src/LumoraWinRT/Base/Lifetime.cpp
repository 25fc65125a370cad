/*
 * Decides when a core object is destroyed, and separately when the memory of its Lifetime goes.
 * Close sets the flag, closes the children and gives back the pin that an open Lifetime has on
 * itself. The last Unpin after that deletes the core object and only then lets go of the parents,
 * so they outlast what needs them.
 */
#include "LumoraWinRT/Base/Lifetime.h"

#include <algorithm>

#include "Common/ScopeExit.h"
#include "LumoraWinRT/Base/Frame.h"

namespace folivex::Internal {

void Lifetime::AddParents(std::initializer_list<LifetimePtr> parents) {
  // A parent that closes meanwhile closes this too, but the core object and this list stay.
  PinAgain();
  const flx::Common::ScopeExit unpin([this] { Unpin(); });
  m_parents.reserve(parents.size());
  for (const LifetimePtr& parent : parents) {
    if (!parent) continue;
    if (!parent->TryPin()) ThrowClosed();
    // Listed before AddChild, so that LeaveParents gives the pin back if that fails. The reserve
    // above keeps push_back from throwing while the pin is in no list.
    m_parents.push_back(parent);
    if (!parent->AddChild(*this)) ThrowClosed();
  }
}

bool Lifetime::TryPin() noexcept {
  std::int64_t pins = m_pins.load(std::memory_order_relaxed);
  while ((pins & s_closed) == 0)
    if (m_pins.compare_exchange_weak(pins, pins + s_pin, std::memory_order_acquire,
                                     std::memory_order_relaxed))
      return true;
  return false;
}

void Lifetime::Unpin() noexcept {
  // The count goes up in twos beside the flag: the last pin of a closed Lifetime reads 2 + 1 = 3
  // here, while an open one never matches.
  if (m_pins.fetch_sub(s_pin, std::memory_order_acq_rel) != (s_pin | s_closed)) return;
  DeleteCore();
  LeaveParents();
  ReleaseMemory();
}

void Lifetime::Close() noexcept {
  if ((m_pins.fetch_or(s_closed, std::memory_order_acq_rel) & s_closed) != 0) return;
  while (true) {
    Lifetime* child = nullptr;
    {
      const std::lock_guard lock(m_mutex);
      if (m_children.empty()) break;
      child = m_children.back();
      m_children.pop_back();
      // A listed child hasn't left its parents yet, so it still exists under the mutex. This count
      // keeps its memory once the mutex is free.
      child->m_memory_count.fetch_add(1, std::memory_order_relaxed);
    }
    // Outside the lock, since closing the child can lead to RemoveChild, which locks the same
    // mutex.
    child->Close();
    child->ReleaseMemory();
  }
  Unpin();
}

bool Lifetime::AddChild(Lifetime& child) {
  const std::lock_guard lock(m_mutex);
  if (IsClosed()) return false;
  m_children.push_back(&child);
  return true;
}

void Lifetime::RemoveChild(Lifetime& child) noexcept {
  const std::lock_guard lock(m_mutex);
  std::erase(m_children, &child);
}

void Lifetime::LeaveParents() noexcept {
  for (const LifetimePtr& parent : m_parents) {
    parent->RemoveChild(*this);
    parent->Unpin();
  }
  m_parents.clear();
}

void Lifetime::ReleaseMemory() noexcept {
  if (m_memory_count.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
}

}  // namespace folivex::Internal
