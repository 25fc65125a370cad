#pragma once
#include "Common/Memory/BasicAllocator.h"

namespace flx {

// For many small objects that die together: memory comes back when the allocator is destroyed, not before.
class SlabAllocator final : public BasicAllocator {
public:
  explicit SlabAllocator(std::uint32_t slab_size) : m_slab_size(slab_size) {}
  SlabAllocator(const SlabAllocator&) = delete;
  SlabAllocator& operator=(const SlabAllocator&) = delete;
  ~SlabAllocator() override;

  // Aligned to 8 bytes. Throws BadAllocException when there is no memory left.
  void* Allocate(std::size_t size) override {
    void* block = TryAllocate(size);
    if (!block) Common::ThrowBadAllocation("slab == 0", size);
    return block;
  }
  void Free(void*) override {}
  void* Reallocate(void* block, std::size_t old_size, std::size_t new_size) override;

private:
  struct Slab {
    Slab* mp_next;
    std::uint32_t m_capacity;  // with this header
    std::uint32_t m_used;
  };

  void* TryAllocate(std::size_t size) {
    if (mp_slab && size <= mp_slab->m_capacity - mp_slab->m_used) return Take(size);
    return AddSlab(size) ? Take(size) : nullptr;
  }
  // The slab's sizes are multiples of 8, so a size that fits still does when it is rounded up.
  void* Take(std::size_t size) {
    void* block = reinterpret_cast<std::uint8_t*>(mp_slab) + mp_slab->m_used;
    mp_slab->m_used += static_cast<std::uint32_t>((size + 7) / 8 * 8);
    return block;
  }
  bool AddSlab(std::size_t size);

  Slab* mp_slab = nullptr;
  std::uint32_t m_slab_size;
};

}  // namespace flx
