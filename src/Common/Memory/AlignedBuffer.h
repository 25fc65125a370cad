#pragma once
#include <cstdint>
#include <utility>

namespace flx {

// A block of the library's allocator that starts at a multiple of the alignment, 16 or 64.
template <std::uint32_t alignment>
class AlignedBuffer {
public:
  AlignedBuffer() = default;
  explicit AlignedBuffer(std::uint64_t num_bytes) { Allocate(num_bytes); }
  AlignedBuffer(AlignedBuffer&& other) noexcept { Swap(other); }
  AlignedBuffer& operator=(AlignedBuffer&& other) noexcept {
    AlignedBuffer(std::move(other)).Swap(*this);
    return *this;
  }
  ~AlignedBuffer() { Release(); }

  // Replaces the memory; neither keeps the old bytes nor clears the new ones. 0 only frees.
  // Throws BadAllocException, and leaves the buffer empty, when there is no memory or the size is above 32
  // bits.
  void Allocate(std::uint64_t num_bytes);
  void Release() noexcept;
  void Swap(AlignedBuffer& other) noexcept {
    std::swap(mp_data, other.mp_data);
    std::swap(m_size, other.m_size);
    std::swap(m_offset, other.m_offset);
  }

  // Null when the buffer is empty.
  std::uint8_t* Data() { return mp_data; }
  const std::uint8_t* Data() const { return mp_data; }
  // As asked for.
  std::uint32_t Size() const { return m_size; }

private:
  std::uint8_t* mp_data = nullptr;
  std::uint32_t m_size = 0;
  // From the start of the allocator's block to the data.
  std::uint32_t m_offset = 0;
};

extern template class AlignedBuffer<16>;
extern template class AlignedBuffer<64>;

}  // namespace flx
