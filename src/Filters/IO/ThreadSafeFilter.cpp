/*
 * Gives several readers their own positions over one base filter. Iterators share that filter and
 * one mutex, but each keeps its own place. ReadBlock takes the mutex, seeks the base filter and
 * reads, so it doesn't matter where another reader left it.
 */
#include "Filters/IO/ThreadSafeFilter.h"

#include <mutex>

#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "Filters/SeekTarget.h"

namespace flx::Filters {

struct ThreadSafeFilter::BaseMutex : std::mutex {};

ThreadSafeFilter::ThreadSafeFilter(std::unique_ptr<Filter> base_filter)
    : m_base_filter(std::move(base_filter)), m_mutex(std::make_shared<BaseMutex>()) {
  FLX_CHECK(m_base_filter->CanSeek() && m_base_filter->IsInputFilter(),
            "Provided filter is not a seekable input filter");
  // Measured once, before an iterator can exist, so this needs no lock. Later Seeks take the end
  // from the stored number.
  m_base_filter->Seek(0, e_end);
  m_base_size = m_base_filter->Tell();
  m_base_filter->Seek(0, e_begin);
  m_name = std::string("ThreadSafeFilter: ") + m_base_filter->GetName();
}

ThreadSafeFilter::ThreadSafeFilter(ThreadSafeFilter& origin)
    : BlockInputFilter(origin),
      m_base_filter(origin.m_base_filter),
      m_mutex(origin.m_mutex),
      m_base_size(origin.m_base_size),
      m_name(origin.m_name) {}

ThreadSafeFilter::~ThreadSafeFilter() = default;

void ThreadSafeFilter::Seek(std::int64_t offset, SeekOrigin origin) {
  const std::int64_t tmp_offset = SeekTarget(offset, origin, m_pos, m_base_size);
  // The end itself is a valid target: with 100 bytes, 100 passes and 101 throws.
  FLX_CHECK(tmp_offset >= 0 && size_t(tmp_offset) <= m_base_size, "File seek failed");
  MoveTo(static_cast<std::uint64_t>(tmp_offset));
}

std::unique_ptr<Filter> ThreadSafeFilter::CreateInputIterator() {
  return std::unique_ptr<Filter>(new ThreadSafeFilter(*this));
}

std::uint64_t ThreadSafeFilter::ReadBlock(std::uint64_t offset, std::span<std::uint8_t> buffer) {
  const std::lock_guard lock(*m_mutex);
  m_base_filter->Seek(static_cast<std::int64_t>(offset), e_begin);
  FilterReader reader(*m_base_filter);
  const std::size_t count = reader.Read(buffer);
  reader.ConsumeWindow();
  return count;
}

}  // namespace flx::Filters
