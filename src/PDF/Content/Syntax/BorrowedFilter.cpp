/*
 * Serves bytes from two places in turn: first the unread part of a buffer, then the source's own
 * window, which is passed on without a copy. Gather and an active mark move source data into the
 * buffer, the one for a larger window, the other because bytes consumed at the source can't be had
 * back. Begin, Size and Consume pick the place by the same test, whether the buffer has unread
 * bytes.
 */
#include "PDF/Content/Syntax/BorrowedFilter.h"

#include <algorithm>
#include <utility>

namespace flx::PDF {

void BorrowedFilter::SetSource(Filter* source) {
  mp_source = source;
  m_gathered.clear();
  m_gathered_position = 0;
  m_count = 0;
  m_mark.reset();
  m_rewound_size = 0;
}

// With 30 unread bytes in the buffer, Gather(100) asks for up to 170 more, window by window, until
// 200 are there.
void BorrowedFilter::Gather(std::size_t size) {
  if (Size() >= size || GetSourceSize() == 0) return;
  DropConsumed();
  // Twice as much, so that calls in a row don't move the same bytes again and again.
  while (GetGatheredSize() < 2 * size && GetSourceSize() != 0) TakeSourceWindow(2 * size - GetGatheredSize());
}

void BorrowedFilter::Mark() {
  // The old mark goes first, or DropConsumed would keep everything from it on.
  m_mark.reset();
  // Many small images in a row must not move the same bytes each time either.
  if (m_gathered_position > m_gathered.size() / 2) DropConsumed();
  m_mark = {m_gathered_position, m_count};
}

void BorrowedFilter::Rewind() {
  // Marked at 10 and read up to 50, this adds 40.
  m_rewound_size += m_gathered_position - m_mark->position;
  m_gathered_position = m_mark->position;
  m_count = m_mark->count;
}

void BorrowedFilter::DropConsumed() {
  const std::size_t size = m_mark ? m_mark->position : m_gathered_position;
  m_gathered.erase(m_gathered.begin(), m_gathered.begin() + static_cast<std::ptrdiff_t>(size));
  m_gathered_position -= size;
  if (m_mark) m_mark->position = 0;
}

void BorrowedFilter::TakeSourceWindow(std::size_t max_size) {
  const std::size_t count = std::min<std::size_t>(GetSourceSize(), max_size);
  if (count == 0) return;
  m_gathered.insert(m_gathered.end(), mp_source->Begin(), mp_source->Begin() + count);
  mp_source->Consume(count);
}

std::uint8_t* BorrowedFilter::Begin() {
  if (Size() == 0) return nullptr;
  return GetGatheredSize() != 0 ? &m_gathered[m_gathered_position] : mp_source->Begin();
}

std::uint64_t BorrowedFilter::Size() {
  // Under a mark the window is copied before it can be consumed, so that Rewind finds it in the
  // buffer.
  if (GetGatheredSize() == 0 && m_mark) TakeSourceWindow(SIZE_MAX);
  return GetGatheredSize() != 0 ? GetGatheredSize() : GetSourceSize();
}

void BorrowedFilter::Consume(std::uint64_t size) {
  m_count += size;
  if (GetGatheredSize() != 0)
    m_gathered_position += size;
  else if (mp_source)
    mp_source->Consume(size);
}

std::uint64_t BorrowedFilter::SetCount(std::uint64_t count) { return std::exchange(m_count, count); }

std::uint64_t BorrowedFilter::GetSourceSize() {
  // It stays null when the source throws.
  Filter* const source = std::exchange(mp_source, nullptr);
  const std::uint64_t size = source ? source->Size() : 0;
  mp_source = source;
  return size;
}

}  // namespace flx::PDF
