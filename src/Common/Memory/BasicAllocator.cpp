#include "Common/Memory/BasicAllocator.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>

#include "Common/Exception.h"

namespace flx {

void* BasicAllocator::Reallocate(void* block, std::size_t old_size, std::size_t new_size) {
  void* new_block = Allocate(new_size);
  if (new_block && block) {
    std::memcpy(new_block, block, std::min(old_size, new_size));
    Free(block);
  }
  return new_block;
}

void* Mallocator::Allocate(std::size_t size) { return std::malloc(size); }

void Mallocator::Free(void* block) { std::free(block); }

// The C library frees the block when it is asked for 0 bytes, and returns null as if it had failed.
void* Mallocator::Reallocate(void* block, std::size_t, std::size_t new_size) {
  return std::realloc(block, std::max<std::size_t>(new_size, 1));
}

template <std::size_t alignment>
void* AlignedAllocator<alignment>::Allocate(std::size_t size) {
  void* block = nullptr;
  return posix_memalign(&block, alignment, size) == 0 ? block : nullptr;
}

template <std::size_t alignment>
void AlignedAllocator<alignment>::Free(void* block) {
  std::free(block);
}

template class AlignedAllocator<16>;
template class AlignedAllocator<64>;

BasicAllocator& GlobalAllocator() {
  // Never destroyed: documents may outlive the statics of this file.
  static Mallocator& allocator = *new Mallocator;
  return allocator;
}

void Common::ThrowBadAllocation(const char* condition, std::uint64_t num_bytes) {
  constexpr std::uint64_t largest_code = std::numeric_limits<std::uint32_t>::max();
  throw BadAllocException(condition, __LINE__, __FILE__, "Allocate(UInt32 num_bytes)", "Bad Allocation",
                          static_cast<unsigned>(std::min(num_bytes, largest_code)));
}

}  // namespace flx
