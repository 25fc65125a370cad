#pragma once
#include <cstdint>

#include "Filters/Filter.h"

namespace flx::Filters {

// Where a Seek leads, which may be past the end; -1 before the start or from an unknown origin.
inline std::int64_t SeekTarget(std::int64_t offset, Filter::SeekOrigin origin, std::uint64_t position,
                               std::uint64_t end) {
  std::uint64_t base = 0;
  if (origin == Filter::e_cur) {
    base = position;
  } else if (origin == Filter::e_end) {
    base = end;
  } else if (origin != Filter::e_begin) {
    return -1;
  }
  std::int64_t target;
  if (__builtin_add_overflow(base, offset, &target) || target < 0) return -1;
  return target;
}

}  // namespace flx::Filters
