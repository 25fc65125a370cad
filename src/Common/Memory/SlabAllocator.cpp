/*
 * Cuts blocks from the newest slab of a linked list, and adds a slab when a request doesn't fit
 * there.
 */
#include "Common/Memory/SlabAllocator.h"

#include <algorithm>
#include <cstring>

namespace flx {

SlabAllocator::~SlabAllocator() {
  while (mp_slab) {
    // The link lies in the slab itself, so it is read before the slab is freed.
    Slab* next = mp_slab->mp_next;
    GlobalAllocator().Free(mp_slab);
    mp_slab = next;
  }
}

void* SlabAllocator::Reallocate(void* block, std::size_t old_size, std::size_t new_size) {
  void* new_block = TryAllocate(new_size);
  if (new_block && block) std::memcpy(new_block, block, std::min(old_size, new_size));
  return new_block;
}

bool SlabAllocator::AddSlab(std::size_t size) {
  constexpr std::size_t largest = 0xFFFFFFF8;
  if (size > largest - sizeof(Slab)) return false;
  // With a header of 16 bytes, a request for 100 needs at least 120.
  const std::size_t capacity = std::max(size + sizeof(Slab) + 7, std::size_t{m_slab_size}) / 8 * 8;
  void* memory = GlobalAllocator().Allocate(capacity);
  if (!memory) return false;
  mp_slab = new (memory) Slab{mp_slab, static_cast<std::uint32_t>(capacity), sizeof(Slab)};
  return true;
}

}  // namespace flx
