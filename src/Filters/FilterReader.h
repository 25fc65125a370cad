#pragma once
#include <cstddef>
#include <span>
#include <vector>

#include "Filters/FilterRWBase.h"

namespace flx::Filters {

class FilterReader : public FilterRWBase {
public:
  FilterReader() = default;
  explicit FilterReader(Filter& filter) : FilterRWBase(filter) {}

  // The next byte; -1 at the end of the data.
  int Get() {
    if (mp_cursor == mp_window_end && NextBuffer() == 0) [[unlikely]]
      return -1;
    return *mp_cursor++;
  }
  // The same without moving on.
  int Peek() {
    if (mp_cursor == mp_window_end && NextBuffer() == 0) [[unlikely]]
      return -1;
    return *mp_cursor;
  }
  // Returns the number of bytes read, which is smaller than the buffer only at the end of the data.
  std::size_t Read(std::span<std::uint8_t> buffer);
  // Replaces the vector's contents with all that is left. The hint is the size to expect.
  std::uint64_t ReadAll(std::vector<std::uint8_t>& bytes, std::uint64_t size_hint = 0);
  // The size of all data of a seekable filter.
  std::uint64_t TotalFilterSize();
};

}  // namespace flx::Filters
