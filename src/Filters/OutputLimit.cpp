#include "Filters/OutputLimit.h"

#include "Common/Exception.h"

namespace flx::Filters {

std::uint64_t OutputLimit::Size() {
  if (!m_is_exceeded) {
    const std::uint64_t size = GetAttachedFilter()->Size();
    // A window may go a little beyond the limit.
    if (size == 0 || m_passed <= m_max_size) return size;
    m_is_exceeded = true;
  }
  FLX_CHECK(false, "The data unfold to too much for their size");
}

void OutputLimit::Consume(std::uint64_t size) {
  m_passed += size;
  GetAttachedFilter()->Consume(size);
}

}  // namespace flx::Filters
