#pragma once
#include <atomic>
#include <mutex>
#include <optional>

namespace flx::Common {

// A value that is made when it is first needed, by one of the threads that ask. Reading it afterwards takes
// no lock.
template <class T>
class Lazy {
public:
  // `make` must not need this same value. When it throws, the next call tries again.
  template <class Make>
  const T& Get(const Make& make) const {
    if (!m_is_made.load(std::memory_order_acquire)) [[unlikely]]
      MakeOnce(make);
    return *m_value;
  }
  // Null until it is made.
  const T* Peek() const { return m_is_made.load(std::memory_order_acquire) ? &*m_value : nullptr; }

private:
  template <class Make>
  [[gnu::noinline]] void MakeOnce(const Make& make) const {
    const std::lock_guard lock(m_mutex);
    if (m_value) return;
    m_value.emplace(make());
    m_is_made.store(true, std::memory_order_release);
  }

  mutable std::atomic<bool> m_is_made = false;
  mutable std::optional<T> m_value;
  mutable std::mutex m_mutex;
};

}  // namespace flx::Common
