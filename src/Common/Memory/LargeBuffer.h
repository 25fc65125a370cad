#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include "Common/Memory/AlignedBuffer.h"

namespace flx::Common {

// Scratch memory of any size. Takes pages from the system when the heap has no such block, or from the limit
// on.
class LargeBuffer {
public:
  // Pooled buffers of 1 GiB and more never come from the heap.
  static constexpr std::uint32_t s_heap_limit = 0x40000000;

  explicit LargeBuffer(std::uint32_t heap_limit = s_heap_limit) : m_heap_limit(heap_limit) {}
  LargeBuffer(LargeBuffer&& other) noexcept;
  LargeBuffer& operator=(LargeBuffer&& other) = delete;
  ~LargeBuffer() { Release(); }

  // Replaces the memory and doesn't keep the old bytes. 0 changes nothing.
  // Throws BadAllocException, and leaves the buffer empty, when there is no memory.
  void Allocate(std::uint64_t num_bytes);
  void Release() noexcept;

  std::uint8_t* Data() { return mp_region ? mp_region : m_heap.Data(); }
  std::uint64_t Size() const { return mp_region ? m_region_size : m_heap.Size(); }

private:
  AlignedBuffer<64> m_heap;
  std::uint8_t* mp_region = nullptr;
  std::uint64_t m_region_size = 0;
  std::uint32_t m_heap_limit;
};

// Keeps large buffers from one use to the next. For one thread at a time.
class LargeBufferPool {
public:
  // A buffer of the size, in use until RecycleAll.
  std::span<std::uint8_t> Acquire(std::uint64_t num_bytes);
  // Frees all buffers for the next use and keeps their memory.
  void RecycleAll();
  // Gives the memory of all free buffers back.
  void ReleaseAll();

private:
  std::uint32_t TakeBuffer(std::uint64_t num_bytes);

  std::vector<LargeBuffer> m_buffers;
  // Indices of buffers; each is in one of the two.
  std::vector<std::uint32_t> m_free, m_in_use;
};

}  // namespace flx::Common
