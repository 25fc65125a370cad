#pragma once
#include <array>
#include <atomic>
#include <bit>
#include <cstdint>
#include <memory>

#include "SDF/Obj.h"

namespace flx::PDF {

// The operands that display lists refer to by index. One thread adds while others read, so nothing ever
// moves: each block is twice as long as the one before.
class KeptObjects {
public:
  std::uint32_t Add(SDF::OwnedValue value) {
    const std::uint32_t index = m_count.load(std::memory_order_relaxed);
    const auto [block, offset] = Locate(index);
    if (offset == 0) m_blocks[block] = std::make_unique<SDF::OwnedValue[]>(s_first_size << block);
    m_blocks[block][offset] = std::move(value);
    m_count.store(index + 1, std::memory_order_release);
    return index;
  }

  // Null for an index that was never given out.
  SDF::Obj* Get(std::uint32_t index) const {
    if (index >= m_count.load(std::memory_order_acquire)) return nullptr;
    const auto [block, offset] = Locate(index);
    return m_blocks[block][offset].get();
  }

private:
  static constexpr std::size_t s_first_size = 64;

  static std::pair<std::size_t, std::size_t> Locate(std::uint32_t index) {
    const std::size_t block = std::bit_width(index / s_first_size + 1) - 1;
    return {block, index + s_first_size - (s_first_size << block)};
  }

  std::array<std::unique_ptr<SDF::OwnedValue[]>, 27> m_blocks;
  std::atomic<std::uint32_t> m_count = 0;
};

}  // namespace flx::PDF
