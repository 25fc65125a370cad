#pragma once
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <utility>

namespace flx::PDF::Color {

// The converted colours of recent pixels. Images use the same ones again and again.
class PixelCache {
public:
  PixelCache(std::size_t pixel_size, std::size_t converted_size)
      : m_pixel_size(pixel_size),
        m_slot_size(pixel_size + converted_size),
        mp_slots(new std::uint8_t[s_slot_count * m_slot_size]) {}

  // Where the converted colour stands, right after the pixel, and whether it does already. If not, the caller
  // puts it there.
  std::pair<std::uint8_t*, bool> Find(const std::uint8_t* pixel) {
    const std::size_t number = GetSlotNumber(pixel);
    std::uint8_t* const slot = mp_slots.get() + number * m_slot_size;
    const bool is_known = m_used[number] && std::memcmp(slot, pixel, m_pixel_size) == 0;
    if (!is_known) {
      std::memcpy(slot, pixel, m_pixel_size);
      m_used[number] = true;
    }
    return {slot + m_pixel_size, is_known};
  }

private:
  static constexpr int s_slot_bits = 10;
  static constexpr std::size_t s_slot_count = 1 << s_slot_bits;

  std::size_t GetSlotNumber(const std::uint8_t* pixel) const {
    std::uint64_t bits = 0;
    for (std::size_t i = 0; i < m_pixel_size; ++i) bits = (bits << 8 | bits >> 56) ^ pixel[i];
    return bits * 0x9E3779B97F4A7C15 >> (64 - s_slot_bits);
  }

  std::size_t m_pixel_size, m_slot_size;
  std::unique_ptr<std::uint8_t[]> mp_slots;
  bool m_used[s_slot_count] = {};
};

}  // namespace flx::PDF::Color
