/*
 * Hands out the filter's own buffer directly, with mp_cursor marking how far the caller has got.
 * The filter learns of that progress when Consume gets the distance from mp_window_begin, which is
 * why a query, seek or flush consumes first.
 */
#include "Filters/FilterRWBase.h"

namespace flx::Filters {

std::uint64_t FilterRWBase::NextBuffer() {
  if (mp_cursor) mp_filter->Consume(static_cast<std::uint64_t>(mp_cursor - mp_window_begin));
  // Should the filter throw, nothing must be consumed twice.
  mp_window_begin = mp_cursor = mp_window_end;
  const std::uint64_t size = mp_filter->Size();
  mp_window_begin = mp_cursor = mp_filter->Begin();
  mp_window_end = mp_cursor + size;
  return size;
}

void FilterRWBase::ConsumeWindow() {
  if (mp_cursor) mp_filter->Consume(static_cast<std::uint64_t>(mp_cursor - mp_window_begin));
  // Null pointers make the next access fetch a new window, and a second call consumes nothing.
  mp_cursor = mp_window_begin = mp_window_end = nullptr;
}

void FilterRWBase::Flush() {
  if (!mp_filter) return;
  ConsumeWindow();
  mp_filter->Flush();
}

void FilterRWBase::Seek(std::int64_t offset, Filter::SeekOrigin origin) {
  ConsumeWindow();
  mp_filter->Seek(offset, origin);
}

std::uint64_t FilterRWBase::Tell() {
  ConsumeWindow();
  return mp_filter->Tell();
}

std::uint64_t FilterRWBase::Count() {
  ConsumeWindow();
  return mp_filter->Count();
}

}  // namespace flx::Filters
