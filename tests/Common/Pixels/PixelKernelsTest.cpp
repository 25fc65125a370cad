/*
 * Compares the SSE2 pixel kernels with plain arithmetic on each byte. The kernels work on whole
 * blocks, so the last argument counts blocks rather than pixels, and bytes behind the last block
 * must stay untouched.
 */
#include "Common/Pixels/PixelKernels.h"

#include <gtest/gtest.h>

#include <vector>

namespace flx::Common {
namespace {

using Bytes = std::vector<std::uint8_t>;

Bytes MakeBytes(std::size_t size, unsigned factor) {
  Bytes bytes(size);
  for (std::size_t i = 0; i < size; ++i) bytes[i] = static_cast<std::uint8_t>(i * factor + i / 7);
  return bytes;
}

TEST(PixelKernels, BlendBytes) {
  const Bytes a = MakeBytes(48, 37), b = MakeBytes(48, 101);
  Bytes result(48);
  // The weights are parts of 256, so 256 and 0 reproduce the first input exactly.
  SSE2BlendBytes(a.data(), 256, b.data(), 0, result.data(), 3);
  EXPECT_EQ(result, a);
  SSE2BlendBytes(a.data(), 128, b.data(), 128, result.data(), 3);
  for (std::size_t i = 0; i < 48; ++i) EXPECT_EQ(result[i], (a[i] + b[i]) / 2) << i;

  const Bytes white(16, 255), black(16, 0);
  SSE2BlendBytes(white.data(), 64, black.data(), 192, result.data(), 1);
  // 255 * 64 / 256 is 63.75, and the fraction is dropped.
  EXPECT_EQ(result[0], 63);
  EXPECT_EQ(result[1], 63);
  // This byte still comes from the blend before, so the order of the two calls matters.
  EXPECT_EQ(result[16], (a[16] + b[16]) / 2) << "past the block";
}

TEST(PixelKernels, HalveRows) {
  const struct {
    void (*halve)(const std::uint8_t*, const std::uint8_t*, std::uint8_t*, std::uint32_t);
    std::size_t pixel_size, pixel_count;
  } kernels[] = {{SSE2HalfDownsample16, 2, 16}, {SSE2HalfDownsample24, 3, 32}, {SSE2HalfDownsample32, 4, 16}};
  for (const auto& kernel : kernels) {
    // Two blocks of source pixels; the result has half as many, plus one guard byte.
    const std::size_t row_size = 2 * kernel.pixel_size * kernel.pixel_count;
    const Bytes upper = MakeBytes(row_size, 37), lower = MakeBytes(row_size, 101);
    Bytes result(row_size / 2 + 1, 200);
    kernel.halve(upper.data(), lower.data(), result.data(), 2);
    const auto mean_of_rows = [&](std::size_t i) { return (upper[i] + lower[i] + 1) / 2; };
    for (std::size_t i = 0; i < row_size / 2; ++i) {
      // Finds the same component in the left one of two source pixels: for 3-byte pixels, result
      // byte 4 is byte 1 of pixel 1 and comes from bytes 7 and 10.
      const std::size_t left = i / kernel.pixel_size * 2 * kernel.pixel_size + i % kernel.pixel_size;
      EXPECT_EQ(result[i], (mean_of_rows(left) + mean_of_rows(left + kernel.pixel_size) + 1) / 2)
          << kernel.pixel_size << " " << i;
    }
    EXPECT_EQ(result.back(), 200) << "past the blocks";
  }
}

// 0, 0, 0, 1 becomes 1, which the mean of the four is not.
TEST(PixelKernels, RoundUpAtEachStep) {
  Bytes upper(64), lower(64), result(32);
  // The rows give (10 + 30 + 1) / 2 = 20 and 30, and these give 25.
  upper[0] = 10, upper[4] = 20, lower[0] = 30, lower[4] = 40;
  lower[5] = 1;
  SSE2HalfDownsample32(upper.data(), lower.data(), result.data(), 1);
  EXPECT_EQ(result[0], 25);
  EXPECT_EQ(result[1], 1);
  EXPECT_EQ(result[2], 0);
}

}  // namespace
}  // namespace flx::Common
