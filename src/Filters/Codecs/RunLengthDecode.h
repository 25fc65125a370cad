#pragma once
#include <memory>

#include "Filters/CodecFilter.h"

namespace flx::Filters {

// Where the data end inside a run, the missing bytes are 255.
class RunLengthDecode final : public CodecFilter<FilterReader> {
public:
  explicit RunLengthDecode(std::unique_ptr<Filter> attached);

  const char* GetName() const override { return "RunLengthDecode"; }
  std::uint64_t Process() override;

private:
  std::size_t m_run_left = 0;
  std::uint8_t m_repeated_byte = 0;
  bool m_is_repeating = false;
  bool m_finished = false;
};

}  // namespace flx::Filters
