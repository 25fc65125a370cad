#pragma once
#include <cstddef>
#include <cstdint>

namespace flx {

// Where bulk storage comes from.
class BasicAllocator {
public:
  virtual ~BasicAllocator() = default;
  // Null when there is no memory left.
  virtual void* Allocate(std::size_t size) = 0;
  virtual void Free(void* block) = 0;
  // Moves what fits into a block of the new size. When that can't be had the result is null and the old block
  // stays as it is.
  virtual void* Reallocate(void* block, std::size_t old_size, std::size_t new_size);
};

class Mallocator final : public BasicAllocator {
public:
  void* Allocate(std::size_t size) override;
  void Free(void* block) override;
  void* Reallocate(void* block, std::size_t old_size, std::size_t new_size) override;
};

// Blocks start at a multiple of the alignment, a power of two.
template <std::size_t alignment>
class AlignedAllocator final : public BasicAllocator {
public:
  void* Allocate(std::size_t size) override;
  void Free(void* block) override;
};

extern template class AlignedAllocator<16>;
extern template class AlignedAllocator<64>;

// The library's own; safe to call from any thread.
BasicAllocator& GlobalAllocator();

namespace Common {
// Throws BadAllocException; its code is the number of bytes, cut to 32 bits.
[[noreturn]] void ThrowBadAllocation(const char* condition, std::uint64_t num_bytes);
}  // namespace Common

}  // namespace flx
