#include "PDF/Content/Syntax/BorrowedFilter.h"

#include <algorithm>
#include <utility>

namespace flx::PDF {

void BorrowedFilter::SetSource(Filter* source) {
  mp_source = source;
  m_gathered.clear();
  m_gathered_position = 0;
  m_count = 0;
}

void BorrowedFilter::Gather(std::size_t size) {
  if (Size() >= size || GetSourceSize() == 0) return;
  m_gathered.erase(m_gathered.begin(), m_gathered.begin() + std::exchange(m_gathered_position, 0));
  // Twice as much, so that calls in a row don't move the same bytes again and again.
  while (m_gathered.size() < 2 * size && GetSourceSize() != 0) {
    const std::size_t count = std::min<std::size_t>(GetSourceSize(), 2 * size - m_gathered.size());
    m_gathered.insert(m_gathered.end(), mp_source->Begin(), mp_source->Begin() + count);
    mp_source->Consume(count);
  }
}

std::uint8_t* BorrowedFilter::Begin() {
  if (GetGatheredSize() != 0) return &m_gathered[m_gathered_position];
  return GetSourceSize() != 0 ? mp_source->Begin() : nullptr;
}

std::uint64_t BorrowedFilter::Size() { return GetGatheredSize() != 0 ? GetGatheredSize() : GetSourceSize(); }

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
