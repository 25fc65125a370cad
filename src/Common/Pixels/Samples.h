#pragma once
#include <cstdint>

// Samples of 1, 2, 4, 8 or 16 bits in a row of an image, the most significant bit first.
namespace flx::Common {

inline std::uint32_t ReadSample(const std::uint8_t* row, std::uint64_t index, std::uint32_t bits) {
  if (bits == 16) return std::uint32_t{row[2 * index]} << 8 | row[2 * index + 1];
  const std::uint64_t offset = index * bits;
  return row[offset / 8] >> (8 - bits - offset % 8) & ((1U << bits) - 1);
}

// Into zeros.
inline void WriteSample(std::uint8_t* row, std::uint64_t index, std::uint32_t bits, std::uint32_t sample) {
  if (bits == 16) {
    row[2 * index] = static_cast<std::uint8_t>(sample >> 8);
    row[2 * index + 1] = static_cast<std::uint8_t>(sample);
  } else {
    const std::uint64_t offset = index * bits;
    row[offset / 8] |= static_cast<std::uint8_t>(sample << (8 - bits - offset % 8));
  }
}

}  // namespace flx::Common
