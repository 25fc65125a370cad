#pragma once
#include <cstdint>
#include <optional>

#include "Filters/Filter.h"

namespace flx::Filters {

// Where a Seek leads, which may be past the end; none before the start or from an unknown origin.
inline std::optional<std::uint64_t> SeekTarget(std::int64_t offset, Filter::SeekOrigin origin,
                                               std::uint64_t position, std::uint64_t end) {
  std::uint64_t base = 0;
  if (origin == Filter::e_cur) {
    base = position;
  } else if (origin == Filter::e_end) {
    base = end;
  } else if (origin != Filter::e_begin) {
    return std::nullopt;
  }
  std::int64_t target;
  if (__builtin_add_overflow(base, offset, &target) || target < 0) return std::nullopt;
  return static_cast<std::uint64_t>(target);
}

}  // namespace flx::Filters
