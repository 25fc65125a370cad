#pragma once
#include <atomic>
#include <list>
#include <mutex>

#include "PDF/Color/ColorSpace.h"

namespace flx::PDF::Color {

// The base or alternate of a colour space. It can be exchanged while other threads convert through it.
class RelatedSpace {
public:
  explicit RelatedSpace(ColorSpace space = {});

  const ColorSpace& Get() const { return *mp_current.load(std::memory_order_acquire); }
  // Ignores a colour space with another component count.
  void Replace(const ColorSpace& space);

private:
  std::mutex m_mutex;
  // All that ever were in use, since a conversion may still be running.
  std::list<ColorSpace> m_spaces;
  std::atomic<const ColorSpace*> mp_current;
};

}  // namespace flx::PDF::Color
