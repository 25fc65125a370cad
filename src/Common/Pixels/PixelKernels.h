#pragma once
#include <cstddef>
#include <cstdint>
#include <cstring>

namespace flx::Common {

// These work on whole blocks; the caller computes the rest of a row and sees to the sizes of the buffers.

// Each byte becomes (a * weight_a + b * weight_b) / 256; the weights add up to 256. A block has 16 bytes.
void SSE2BlendBytes(const std::uint8_t* a, std::int16_t weight_a, const std::uint8_t* b,
                    std::int16_t weight_b, std::uint8_t* dst, std::uint32_t blocks);

inline void SSE2MemCopy(void* dst, const void* src, std::size_t size) {
  if (size > 0) std::memcpy(dst, src, size);
}

// Halve two rows into one, for pixels of 2, 3 and 4 bytes. Blocks have 16, 32 and 16 pixels of each source
// row. The mean of two bytes is rounded up, first between the rows and then between neighbours.
void SSE2HalfDownsample16(const std::uint8_t* row0, const std::uint8_t* row1, std::uint8_t* dst,
                          std::uint32_t blocks);
void SSE2HalfDownsample24(const std::uint8_t* row0, const std::uint8_t* row1, std::uint8_t* dst,
                          std::uint32_t blocks);
void SSE2HalfDownsample32(const std::uint8_t* row0, const std::uint8_t* row1, std::uint8_t* dst,
                          std::uint32_t blocks);

}  // namespace flx::Common
