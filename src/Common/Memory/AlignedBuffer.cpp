/*
 * Asks the global allocator for more than is needed, moves the start up to the alignment and
 * remembers the distance, so that Release can give back the pointer the allocator knows.
 */
#include "Common/Memory/AlignedBuffer.h"

#include <limits>

#include "Common/Memory/BasicAllocator.h"

namespace flx {

template <std::uint32_t alignment>
void AlignedBuffer<alignment>::Allocate(std::uint64_t num_bytes) {
  constexpr char condition[] = "allocated_array == 0";
  constexpr std::uint64_t largest = std::numeric_limits<std::uint32_t>::max();
  Release();
  if (num_bytes == 0) return;
  if (num_bytes > largest) Common::ThrowBadAllocation(condition, num_bytes);
  // Whole units, and a spare one to align the start.
  const std::uint64_t block_size = ((num_bytes + alignment - 1) / alignment + 1) * alignment;
  // 100 bytes at an alignment of 64 ask for 192. Close to the 32-bit limit this sum can pass it
  // although num_bytes didn't, hence the second check.
  void* block = block_size <= largest ? GlobalAllocator().Allocate(block_size) : nullptr;
  if (!block) Common::ThrowBadAllocation(condition, block_size);
  // A block at 0x1008 with an alignment of 16 gets an offset of 8.
  m_offset = static_cast<std::uint32_t>(-reinterpret_cast<std::uintptr_t>(block) % alignment);
  mp_data = static_cast<std::uint8_t*>(block) + m_offset;
  m_size = static_cast<std::uint32_t>(num_bytes);
}

template <std::uint32_t alignment>
void AlignedBuffer<alignment>::Release() noexcept {
  if (mp_data) GlobalAllocator().Free(mp_data - m_offset);
  mp_data = nullptr;
  m_size = m_offset = 0;
}

template class AlignedBuffer<16>;
template class AlignedBuffer<64>;

}  // namespace flx
