#pragma once
#include <span>

#include "Filters/Filter.h"

namespace flx::Filters {

// Reads the caller's bytes in place. They must outlive the filter and its iterators.
class ExtBufInputFilter : public BufFilter {
public:
  explicit ExtBufInputFilter(std::span<const std::uint8_t> bytes);

  const char* GetName() const override { return "ExtBufFlt"; }
  std::uint64_t SetStreamLength(std::uint64_t length) override;
  void Flush() override {}
  bool CanSeek() const override { return true; }
  void Seek(std::int64_t offset, SeekOrigin origin) override;
  std::uint64_t Tell() const override;
  std::unique_ptr<Filter> CreateInputIterator() override;
  std::uint64_t Process() override { return 0; }

private:
  std::uint64_t m_limit;
};

}  // namespace flx::Filters
