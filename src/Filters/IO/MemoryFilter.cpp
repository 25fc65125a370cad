/*
 * Keeps its data in one piece of memory that is first written and then read, or only read. While
 * writing, m_write_offset is the place of the next byte and m_data_size the end of the data;
 * Consume updates both, and Process enlarges the memory when the room runs out. SetAsInputFilter
 * ends the writing and moves the memory into shared ownership, so that iterators can hold it.
 * Enlarging moves the bytes, so a pointer from Begin() doesn't outlast it.
 */
#include "Filters/IO/MemoryFilter.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

#include "Common/Exception.h"
#include "Filters/SeekTarget.h"

namespace flx::Filters {

// At least 64 bytes are requested, since Process grows by doubling and would get nowhere from 0.
MemoryFilter::MemoryFilter(std::uint64_t buf_size, bool is_input)
    : BufFilter(nullptr, std::max<std::uint64_t>(buf_size, 64), is_input),
      m_limit(std::numeric_limits<std::uint64_t>::max()) {
  if (is_input) {
    // Leaves out the extra room: an input of 10 bytes must end after 10, not after 64.
    mp_buf_end = mp_buf_begin + buf_size;
    m_shared_buffer = std::move(m_own_buffer);
  }
  MemoryFilter::ResetBuffer();
}

MemoryFilter::MemoryFilter(MemoryFilter& origin)
    : BufFilter(origin, false), m_limit(origin.m_limit), m_shared_buffer(origin.m_shared_buffer) {
  MemoryFilter::ResetBuffer();
}

std::span<const std::uint8_t> MemoryFilter::GetData() const {
  return {mp_buf_begin, static_cast<std::size_t>(m_is_input ? BufSize() : m_data_size)};
}

void MemoryFilter::SetAsInputFilter() {
  if (!m_is_input) mp_buf_end = mp_buf_begin + m_data_size;
  m_is_input = true;
  // The owner changes but the address doesn't, so mp_buf_begin stays valid. On a second call there
  // is no own buffer, and the shared one must not be replaced by null.
  if (m_own_buffer) m_shared_buffer = std::move(m_own_buffer);
  m_limit = BufSize();
  m_available = BufSize();
  mp_position = mp_buf_begin;
  m_count = 0;
}

std::uint8_t* MemoryFilter::Begin() {
  if (m_available == 0) m_available = Process();
  return mp_position;
}

std::uint64_t MemoryFilter::Size() {
  if (m_available == 0) m_available = Process();
  return m_available;
}

void MemoryFilter::Consume(std::uint64_t size) {
  // Must run while Offset() is still where the new bytes begin. With 10 bytes of data and a write
  // at 50, it clears bytes 10 to 49.
  if (!m_is_input && size != 0) FillGap(Offset());
  BufFilter::Consume(size);
  if (m_is_input || size == 0) return;
  m_write_offset = Offset();
  // Overwriting earlier bytes doesn't shrink the data.
  m_data_size = std::max(m_data_size, m_write_offset);
}

std::uint64_t MemoryFilter::Count() const { return m_is_input ? m_count : m_data_size; }

std::uint64_t MemoryFilter::SetStreamLength(std::uint64_t length) {
  const std::uint64_t rest = BufSize() - Offset();
  m_limit = length;
  m_available = std::min(length, rest);
  return rest;
}

void MemoryFilter::Seek(std::int64_t offset, SeekOrigin origin) {
  const std::uint64_t end = m_is_input ? BufSize() : m_data_size;
  const std::int64_t target = SeekTarget(offset, origin, Tell(), end);
  const std::uint64_t new_offset = static_cast<std::uint64_t>(target);
  if (target < 0 || (m_is_input && new_offset > end)) {
    throw Common::Exception(target >= 0 ? "new_pos<=mp_buf_end" : "mp_buf_begin<=new_pos", __LINE__, __FILE__,
                            "flx::Filters::MemoryFilter::Seek", "File seek failed");
  }

  m_write_offset = new_offset;
  // The position can't leave the buffer, so m_write_offset alone remembers a target beyond it.
  // Then m_available is 0, and the next Begin or Size calls Process to make the room.
  mp_position = mp_buf_begin + std::min(new_offset, BufSize());
  m_count = 0;
  m_available = std::min(m_limit, BufSize() - Offset());
}

std::uint64_t MemoryFilter::Tell() const { return m_is_input ? Offset() : m_write_offset; }

std::unique_ptr<Filter> MemoryFilter::CreateInputIterator() {
  FLX_CHECK(CanSeek() && IsInputFilter(), "CreateInputIterator is not supported by this filter");
  return std::unique_ptr<Filter>(new MemoryFilter(*this));
}

std::uint64_t MemoryFilter::Process() {
  if (m_is_input) return 0;
  const std::uint64_t old_size = BufSize();
  if (m_write_offset > old_size) {
    // For a write offset of 5000 in a buffer of 64 bytes this allocates 6024. The data then count
    // as 5000 bytes long, even before anything is written there.
    Reallocate(m_write_offset + 1024);
    FillGap(m_write_offset);
    m_data_size = m_write_offset;
  } else if (m_write_offset == old_size) {
    Reallocate(old_size * 2);
  }
  // Reallocate has put the position at the start, so it is set again.
  mp_position = mp_buf_begin + m_write_offset;
  return BufSize() - m_write_offset;
}

void MemoryFilter::ResetBuffer() {
  m_count = 0;
  m_data_size = 0;
  m_write_offset = 0;
  mp_position = mp_buf_begin;
  m_available = std::min(m_limit, BufSize());
}

void MemoryFilter::Resize(std::uint64_t size) {
  const std::uint64_t old_size = BufSize();
  Reallocate(size);
  if (size > old_size) std::memset(mp_buf_begin + old_size, 0, size - old_size);
}

void MemoryFilter::Reallocate(std::uint64_t size) {
  auto memory = std::make_unique_for_overwrite<std::uint8_t[]>(size);
  // The copy has to come before the assignment below, which frees the old memory of an output
  // filter.
  std::copy_n(mp_buf_begin, std::min(BufSize(), size), memory.get());
  m_own_buffer = std::move(memory);
  mp_position = mp_buf_begin = m_own_buffer.get();
  mp_buf_end = mp_buf_begin + size;
}

// Bytes that were never written read as zeros, not as what the memory held before.
void MemoryFilter::FillGap(std::uint64_t end) {
  if (end > m_data_size) std::memset(mp_buf_begin + m_data_size, 0, end - m_data_size);
}

}  // namespace flx::Filters
