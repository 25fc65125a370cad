#pragma once
#include <memory>

#include "Filters/CodecFilter.h"

namespace flx::Filters {

// An impossible code ends the data.
class LZWDecode final : public CodecFilter<FilterReader> {
public:
  // With an early change of 1, the usual value, codes grow one bit wider one code sooner than they must.
  LZWDecode(std::unique_ptr<Filter> attached, int early_change);

  const char* GetName() const override { return "LZWDecode"; }
  std::uint64_t Process() override;

private:
  static constexpr unsigned max_entries = 4097;

  struct Entry {
    std::uint16_t length;
    std::uint16_t prefix;  // The code of all bytes but the last.
    std::uint8_t first_byte;
    std::uint8_t last_byte;
  };

  int ReadCode();
  void Clear();
  void AddEntry(std::uint8_t last_byte);

  unsigned m_early_change;
  std::uint32_t m_bits = 0;
  unsigned m_bit_count = 0;
  unsigned m_next_code = 0;
  unsigned m_code_width = 0;
  unsigned m_previous_code = 0;
  bool m_is_after_clear = true;
  bool m_finished = false;
  Entry m_entries[max_entries];
};

}  // namespace flx::Filters
