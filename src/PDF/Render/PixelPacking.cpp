/*
 * Converts drawn pixels to the caller's format within the same buffer. PackPixels looks the format
 * up in a table and runs its row function from the top row down. No output pixel is larger than
 * its input pixel, so within a row the writing never overtakes the reading.
 */
#include "PDF/Render/PixelPacking.h"

#include <immintrin.h>

#include <cstring>

#include "PDF/Render/PDFAGG/Pixels/PixelMath.h"

namespace flx::PDF {

namespace {

// All of these may write where they have read already.

// Four pixels at a time; returns how many it has done.
template <int... order>
[[gnu::target("ssse3")]] int ShuffleFours(const std::uint8_t* in, std::uint8_t* out, int n) {
  constexpr int size = sizeof...(order);
  const std::int8_t bytes[16] = {order..., (order + 4)..., (order + 8)..., (order + 12)...};
  const __m128i shuffle = _mm_loadu_si128(reinterpret_cast<const __m128i*>(bytes));
  int x = 0;
  // With three bytes a pixel, each store writes 16 bytes but advances by 12. The four surplus
  // bytes land on input that has been read already, and later output or the clearing of the
  // padding covers them.
  for (; x + 4 <= n; x += 4, in += 16, out += 4 * size) {
    const __m128i pixels = _mm_loadu_si128(reinterpret_cast<const __m128i*>(in));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(out), _mm_shuffle_epi8(pixels, shuffle));
  }
  return x;
}

template <int... order>
void PickBytes(const std::uint8_t* in, std::uint8_t* out, int n) {
  constexpr std::ptrdiff_t size = sizeof...(order);
  // Does the pixels that the fours leave over, or all of them on a processor without SSSE3.
  for (std::ptrdiff_t x = __builtin_cpu_supports("ssse3") ? ShuffleFours<order...>(in, out, n) : 0; x < n;
       ++x) {
    // Gathered first, because the output may lie on the same bytes: for the order 2, 1, 0 the
    // first write would replace the blue that is still to be read.
    const std::uint8_t pixel[] = {in[4 * x + order]...};
    std::memcpy(out + size * x, pixel, size);
  }
}

template <bool with_alpha>
void ToGray(const std::uint8_t* in, std::uint8_t* out, int n) {
  for (int x = 0; x < n; ++x, in += 4) {
    // Both are read before the writes, which at x = 0 hit the input pixel itself.
    const std::uint8_t gray = GrayOfBGR(in), alpha = in[3];
    *out++ = gray;
    if (with_alpha) *out++ = alpha;
  }
}

void DropFifthByte(const std::uint8_t* in, std::uint8_t* out, int n) {
  // From the second pixel on source and target can overlap, as with offsets 5 and 4, which memcpy
  // doesn't allow.
  for (int x = 0; x < n; ++x, in += 5, out += 4) std::memmove(out, in, 4);
}

// Indexed by the value of PixelFormat, so the order must follow that enumeration. A null pack_row
// leaves the pixels as they were drawn.
const struct {
  int pixel_size;
  void (*pack_row)(const std::uint8_t* in, std::uint8_t* out, int n);
} formats[] = {{4, PickBytes<2, 1, 0, 3>}, {4, nullptr},       {3, PickBytes<2, 1, 0>},
               {3, PickBytes<0, 1, 2>},    {1, ToGray<false>}, {2, ToGray<true>},
               {4, DropFifthByte}};

}  // namespace

int GetPixelSize(PDFDraw::PixelFormat format) { return formats[format].pixel_size; }

int PackPixels(const Surface& drawn, PDFDraw::PixelFormat format) {
  const auto [pixel_size, pack_row] = formats[format];
  const std::int64_t row_bytes = std::int64_t{drawn.width} * pixel_size;
  const std::int64_t stride = SurfaceBuffer::StrideOf(drawn.width, pixel_size);
  for (int y = 0; pack_row && y < drawn.height; ++y) {
    std::uint8_t* const row = drawn.row0 + y * stride;
    pack_row(drawn.Row(y), row, drawn.width);
    // Otherwise the padding would keep remains of the wider pixels.
    std::fill(row + row_bytes, row + stride, 0);
  }
  return static_cast<int>(stride);
}

}  // namespace flx::PDF
