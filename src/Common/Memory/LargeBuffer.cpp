/*
 * Serves scratch memory from the heap or, for big or refused requests, from system pages, and
 * lends such buffers out by index. Acquire moves an index from the free list to the list in use,
 * and RecycleAll moves it back. The memory stays with its buffer until ReleaseAll or a larger
 * request replaces it.
 */
#include "Common/Memory/LargeBuffer.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "Common/Exception.h"
#include "Common/Memory/BasicAllocator.h"
#include "Platform/Memory.h"

namespace flx::Common {

// The pool's vector moves its buffers when it grows. The memory itself stays in place, so spans
// handed out earlier remain valid.
LargeBuffer::LargeBuffer(LargeBuffer&& other) noexcept
    : m_heap(std::move(other.m_heap)),
      mp_region(std::exchange(other.mp_region, nullptr)),
      m_region_size(std::exchange(other.m_region_size, 0)),
      m_heap_limit(other.m_heap_limit) {}

void LargeBuffer::Allocate(std::uint64_t num_bytes) {
  if (num_bytes == 0) return;
  Release();
  if (num_bytes < m_heap_limit) {
    try {
      m_heap.Allocate(num_bytes);
      return;
    } catch (const BadAllocException&) {
      // The system may still have pages.
    }
  }
  // The heap part is empty here, and a region that isn't null is what makes Data and Size report
  // the pages.
  mp_region = static_cast<std::uint8_t*>(Platform::MapMemory(num_bytes));
  if (!mp_region) ThrowBadAllocation("failed to allocate", num_bytes);
  m_region_size = num_bytes;
}

void LargeBuffer::Release() noexcept {
  m_heap.Release();
  if (mp_region) Platform::UnmapMemory(mp_region, m_region_size);
  mp_region = nullptr;
  m_region_size = 0;
}

std::span<std::uint8_t> LargeBufferPool::Acquire(std::uint64_t num_bytes) {
  LargeBuffer& buffer = m_buffers[TakeBuffer(num_bytes)];
  if (buffer.Size() < num_bytes) {
    // Slightly different requests can then share a buffer.
    constexpr std::uint64_t page = 4096;
    // 5000 bytes become 8192. Close to the 64-bit limit the sum would wrap, so the size is then
    // left as it is.
    const bool can_round = num_bytes <= std::numeric_limits<std::uint64_t>::max() - page;
    buffer.Allocate(can_round ? (num_bytes + page - 1) / page * page : num_bytes);
  }
  return {buffer.Data(), num_bytes};
}

// The smallest free buffer that is large enough, else the largest free one, else a new one.
std::uint32_t LargeBufferPool::TakeBuffer(std::uint64_t num_bytes) {
  // Makes room for the index first, so that push_back can't throw once a buffer was added and
  // leave it in neither list.
  m_in_use.reserve(m_buffers.size() + 1);
  const auto fits_better = [&](std::uint32_t one, std::uint32_t other) {
    const std::uint64_t size = m_buffers[one].Size();
    const std::uint64_t other_size = m_buffers[other].Size();
    // With 4096, 8192 and 65536 bytes free, a request for 5000 takes 8192, and one for 100000
    // takes 65536, which Acquire then replaces.
    if ((size >= num_bytes) != (other_size >= num_bytes)) return size >= num_bytes;
    return size >= num_bytes ? size < other_size : size > other_size;
  };
  const auto best = std::min_element(m_free.begin(), m_free.end(), fits_better);
  if (best == m_free.end()) {
    m_buffers.emplace_back();
    m_in_use.push_back(static_cast<std::uint32_t>(m_buffers.size() - 1));
  } else {
    m_in_use.push_back(*best);
    *best = m_free.back();
    m_free.pop_back();
  }
  return m_in_use.back();
}

void LargeBufferPool::RecycleAll() {
  m_free.insert(m_free.end(), m_in_use.rbegin(), m_in_use.rend());
  m_in_use.clear();
}

void LargeBufferPool::ReleaseAll() {
  // The indices stay in the free list, so the emptied buffers are used again.
  for (std::uint32_t index : m_free) m_buffers[index].Release();
}

}  // namespace flx::Common
