#pragma once
#include "Filters/Filter.h"

namespace flx::Filters {

// Takes any output and only counts it.
class CountFilter final : public BufFilter {
public:
  CountFilter() : BufFilter(nullptr, 2048, false) {}

  const char* GetName() const override { return "CountFilter"; }
  // The window stays where it is, so that the buffer never fills up.
  void Consume(std::uint64_t size) override { m_count += size; }
  std::uint64_t Tell() const override { return m_count; }
  void Flush() override {}
  std::uint64_t Process() override { return BufSize(); }
};

}  // namespace flx::Filters
