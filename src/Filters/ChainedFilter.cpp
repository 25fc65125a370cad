/*
 * Fills its buffer from the current filter and moves on once that has nothing left, so one buffer
 * may hold bytes of both. Process returns 0 only when both have run out.
 */
#include "Filters/ChainedFilter.h"

#include <algorithm>

namespace flx::Filters {

ChainedFilter::ChainedFilter(std::array<Filter*, 2> filters)
    : BufFilter(nullptr, 2048, true), m_filters(filters) {}

std::uint64_t ChainedFilter::Process() {
  std::uint8_t* output = mp_buf_begin;
  while (m_current < m_filters.size() && output != mp_buf_end) {
    Filter& filter = *m_filters[m_current];
    const std::uint64_t size = std::min(filter.Size(), static_cast<std::uint64_t>(mp_buf_end - output));
    if (size == 0) {
      ++m_current;
      continue;
    }
    output = std::copy_n(filter.Begin(), size, output);
    filter.Consume(size);
  }
  return static_cast<std::uint64_t>(output - mp_buf_begin);
}

}  // namespace flx::Filters
