#pragma once
#include "Filters/Filter.h"

namespace flx::Filters {

// What reader and writer share: a window into the buffer of a filter, which they don't own. Hand the window
// back (ConsumeWindow, Flush, Seek, Tell or Count) before anybody else uses the filter; the destructors
// don't, since the filter may be gone by then.
class FilterRWBase {
public:
  // Moves on to the filter's next window. Its size is 0 at the end of the data or of the room.
  std::uint64_t NextBuffer();
  void ConsumeWindow();
  // Hands the window back and flushes the filter.
  void Flush();

  void Seek(std::int64_t offset, Filter::SeekOrigin origin);
  std::uint64_t Tell();
  std::uint64_t Count();
  Filter* GetFilter() const { return mp_filter; }

protected:
  FilterRWBase() = default;
  explicit FilterRWBase(Filter& filter) : mp_filter(&filter) {}

  std::uint64_t WindowRest() const { return static_cast<std::uint64_t>(mp_window_end - mp_cursor); }

  Filter* mp_filter = nullptr;
  std::uint8_t* mp_cursor = nullptr;
  std::uint8_t* mp_window_begin = nullptr;
  std::uint8_t* mp_window_end = nullptr;
};

}  // namespace flx::Filters
