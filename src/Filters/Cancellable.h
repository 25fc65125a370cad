#pragma once
#include <atomic>

namespace flx::Filters {

// A decoder that may work for long before it delivers a byte, and can be told to give up meanwhile.
class Cancellable {
public:
  // Once any thread sets the flag, reading ends or fails, and the last bytes may be wrong. May be null.
  void SetCancelFlag(const std::atomic<bool>* cancel) { mp_cancel = cancel; }
  bool IsCancelled() const { return mp_cancel && mp_cancel->load(std::memory_order_relaxed); }

protected:
  ~Cancellable() = default;

private:
  const std::atomic<bool>* mp_cancel = nullptr;
};

}  // namespace flx::Filters
