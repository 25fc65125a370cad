/*
 * Copies data out of the filter's windows, fetching another when the cursor reaches the end of
 * one, until NextBuffer reports 0.
 */
#include "Filters/FilterReader.h"

#include <algorithm>
#include <cstring>

#include "Common/Exception.h"

namespace flx::Filters {

std::size_t FilterReader::Read(std::span<std::uint8_t> buffer) {
  std::size_t done = 0;
  while (done < buffer.size()) {
    if (mp_cursor == mp_window_end && NextBuffer() == 0) break;
    // With 4 bytes left in the window, a request for 10 copies 4, then takes the other 6 from the
    // next window.
    const std::size_t count = std::min<std::size_t>(WindowRest(), buffer.size() - done);
    std::memcpy(buffer.data() + done, mp_cursor, count);
    mp_cursor += count;
    done += count;
  }
  return done;
}

std::uint64_t FilterReader::ReadAll(std::vector<std::uint8_t>& bytes, std::uint64_t size_hint) {
  FLX_CHECK(!mp_filter || mp_filter->IsInputFilter(), "Cannot read from an output filter.");
  // Hints come from files: a wrong one must not cost much memory.
  constexpr std::uint64_t smallest = 128, largest = 1 << 20;
  bytes.clear();
  // The hint sets the first reservation and no more: 0 reserves 128 bytes, and longer data let the
  // vector grow.
  bytes.reserve(std::clamp(size_hint, smallest, largest));
  while (mp_cursor != mp_window_end || NextBuffer() != 0) {
    bytes.insert(bytes.end(), mp_cursor, mp_window_end);
    mp_cursor = mp_window_end;
  }
  return bytes.size();
}

std::uint64_t FilterReader::TotalFilterSize() {
  Filter* const filt = mp_filter;
  FLX_CHECK(filt->CanSeek(), "Need a seekable filter");
  // The window goes back first, so that Tell gives the place the caller has reached, which is
  // restored at the end.
  ConsumeWindow();
  const std::uint64_t saved = filt->Tell();
  filt->Seek(0, Filter::e_begin);
  const std::uint64_t start = filt->Tell();
  filt->Seek(0, Filter::e_end);
  const std::uint64_t end = filt->Tell();
  filt->Seek(static_cast<std::int64_t>(saved), Filter::e_begin);
  return end - start;
}

}  // namespace flx::Filters
