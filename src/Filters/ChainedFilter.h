#pragma once
#include <array>
#include <cstddef>

#include "Filters/Filter.h"

namespace flx::Filters {

// Reads two filters, which it doesn't own, one after the other.
class ChainedFilter final : public BufFilter {
public:
  explicit ChainedFilter(std::array<Filter*, 2> filters);

  const char* GetName() const override { return "ChainedFilter"; }
  void Flush() override {}
  std::uint64_t Process() override;

private:
  std::array<Filter*, 2> m_filters;
  std::size_t m_current = 0;
};

}  // namespace flx::Filters
