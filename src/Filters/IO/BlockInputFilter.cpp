/*
 * Keeps one block of the source in the buffer and ties it to the offset m_pos, so that MoveTo can
 * tell whether a target is already in memory. Consume advances m_pos and lowers the limit
 * together, and Process reads the next block at m_pos through the derived class's ReadBlock.
 */
#include "Filters/IO/BlockInputFilter.h"

#include <algorithm>
#include <limits>

namespace flx::Filters {

namespace {

constexpr std::uint64_t s_no_limit = std::numeric_limits<std::uint64_t>::max();
constexpr std::uint64_t s_first_block = 4096, s_largest_block = 65536;
thread_local std::uint64_t s_failed_reads = 0;

}  // namespace

BlockInputFilter::BlockInputFilter() : BufFilter(nullptr, 0, true), m_limit(s_no_limit) {}

BlockInputFilter::BlockInputFilter(BlockInputFilter& origin) : BlockInputFilter() {
  if (origin.GetAttachedFilter()) AttachFilter(origin.ReleaseAttachedFilter());
}

void BlockInputFilter::Consume(std::uint64_t size) {
  BufFilter::Consume(size);
  m_pos += size;
  // "No limit" is a special value; counting it down would turn it into an ordinary one.
  if (m_limit != s_no_limit) m_limit -= size;
}

std::uint64_t BlockInputFilter::SetStreamLength(std::uint64_t length) {
  m_limit = length;
  m_available = std::min(m_limit, static_cast<std::uint64_t>(mp_buf_end - mp_position));
  return m_available;
}

std::uint64_t BlockInputFilter::Process() {
  mp_position = mp_buf_end = mp_buf_begin;
  if (m_limit == 0) return 0;
  // Blocks go from 4096 to 8192 and so on up to 65536. A jump out of the block starts again at
  // 4096.
  m_block_size = m_block_size == 0 ? s_first_block : m_block_size * 2;
  // A known length saves the small reads at the start.
  if (m_limit != s_no_limit) m_block_size = std::max(m_block_size, m_limit);
  m_block_size = std::min(m_block_size, s_largest_block);
  if (m_capacity < m_block_size) {
    AllocateBuffer(m_block_size);
    m_capacity = m_block_size;
    mp_position = mp_buf_end = mp_buf_begin;
  }
  std::uint64_t size;
  try {
    size = ReadBlock(m_pos, {mp_buf_begin, static_cast<std::size_t>(m_block_size)});
  } catch (...) {
    ++s_failed_reads;
    throw;
  }
  mp_buf_end = mp_buf_begin + size;
  // The buffer may hold more than is offered: with a limit of 100 and 4096 bytes read, 100 are
  // available.
  return std::min(m_limit, size);
}

std::uint64_t BlockInputFilter::CountFailedReads() { return s_failed_reads; }

void BlockInputFilter::ResetBuffer() {
  mp_position = mp_buf_end = mp_buf_begin;
  m_available = 0;
  m_count = 0;
}

void BlockInputFilter::MoveTo(std::uint64_t offset) {
  // With m_pos at 5000 and the position 904 bytes into the buffer, the block starts at 4096. A
  // target at the very end of the block still counts as inside, so the block size goes on growing.
  const std::uint64_t block_offset = m_pos - static_cast<std::uint64_t>(mp_position - mp_buf_begin);
  if (offset >= block_offset && offset - block_offset <= BufSize()) {
    mp_position = mp_buf_begin + (offset - block_offset);
  } else {
    mp_position = mp_buf_end = mp_buf_begin;
    m_block_size = 0;
  }
  m_pos = offset;
  m_count = 0;
  m_available = std::min(m_limit, static_cast<std::uint64_t>(mp_buf_end - mp_position));
}

}  // namespace flx::Filters
