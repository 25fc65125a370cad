/*
 * Blends and halves rows of pixels with SSE2 registers of 16 bytes. The halving functions share
 * one scheme: they average two rows byte by byte, then each even pixel with its right neighbour.
 * They differ in how they bring the neighbours into line for pixels of 2, 3 or 4 bytes.
 */
#include "Common/Pixels/PixelKernels.h"

#include <emmintrin.h>

namespace flx::Common {
namespace {

constexpr std::size_t s_register_size = sizeof(__m128i);

// The callers' rows are mostly aligned, and then these cost the same as the aligned forms.
__m128i Load(const void* bytes) { return _mm_loadu_si128(static_cast<const __m128i*>(bytes)); }
void Store(void* bytes, __m128i value) { _mm_storeu_si128(static_cast<__m128i*>(bytes), value); }

__m128i MeanOfRows(const std::uint8_t* row0, const std::uint8_t* row1) {
  return _mm_avg_epu8(Load(row0), Load(row1));
}

// From eight pixels of 2 bytes: those at even places, then those at odd places.
__m128i SplitPairs(__m128i pixels) {
  // Each step swaps the middle two of four units. Pixels 0 1 2 3 4 5 6 7 become 0 2 1 3 4 6 5 7
  // after the two 16-bit shuffles, and 0 2 4 6 1 3 5 7 after the 32-bit one.
  constexpr int order = _MM_SHUFFLE(3, 1, 2, 0);
  return _mm_shuffle_epi32(_mm_shufflehi_epi16(_mm_shufflelo_epi16(pixels, order), order), order);
}

}  // namespace

void SSE2BlendBytes(const std::uint8_t* a, std::int16_t weight_a, const std::uint8_t* b,
                    std::int16_t weight_b, std::uint8_t* dst, std::uint32_t blocks) {
  const __m128i weights_a = _mm_set1_epi16(weight_a), weights_b = _mm_set1_epi16(weight_b);
  const __m128i even_bytes = _mm_set1_epi16(0x00FF);
  for (; blocks > 0; --blocks, a += s_register_size, b += s_register_size, dst += s_register_size) {
    // Even and odd bytes are widened to 16 bits apart from each other. With weights from 0 to 256
    // that add up to 256, a sum is at most 255 * 256 = 65280, which still fits.
    const __m128i from_a = Load(a), from_b = Load(b);
    const __m128i even = _mm_add_epi16(_mm_mullo_epi16(_mm_and_si128(from_a, even_bytes), weights_a),
                                       _mm_mullo_epi16(_mm_and_si128(from_b, even_bytes), weights_b));
    const __m128i odd = _mm_add_epi16(_mm_mullo_epi16(_mm_srli_epi16(from_a, 8), weights_a),
                                      _mm_mullo_epi16(_mm_srli_epi16(from_b, 8), weights_b));
    // Even results are shifted down, while odd ones already sit in the high byte and only lose
    // their low byte. Values 100 and 200 with weights 64 and 192 give 44800 / 256 = 175.
    Store(dst, _mm_or_si128(_mm_srli_epi16(even, 8), _mm_andnot_si128(even_bytes, odd)));
  }
}

void SSE2HalfDownsample16(const std::uint8_t* row0, const std::uint8_t* row1, std::uint8_t* dst,
                          std::uint32_t blocks) {
  for (; blocks > 0; --blocks, row0 += 32, row1 += 32, dst += 16) {
    const __m128i left = SplitPairs(MeanOfRows(row0, row1));
    const __m128i right = SplitPairs(MeanOfRows(row0 + s_register_size, row1 + s_register_size));
    Store(dst, _mm_avg_epu8(_mm_unpacklo_epi64(left, right), _mm_unpackhi_epi64(left, right)));
  }
}

void SSE2HalfDownsample24(const std::uint8_t* row0, const std::uint8_t* row1, std::uint8_t* dst,
                          std::uint32_t blocks) {
  constexpr std::size_t source_size = 96, result_size = 48, pair_size = 6;
  for (; blocks > 0; --blocks, row0 += source_size, row1 += source_size, dst += result_size) {
    // The last read and the last write each reach a little past their data.
    std::uint8_t columns[source_size + 16] = {}, result[result_size + 1];
    for (std::size_t i = 0; i < source_size; i += s_register_size)
      Store(columns + i, MeanOfRows(row0 + i, row1 + i));
    // Works in place from left to right, so the bytes 3 places ahead are still the means of the
    // rows when they are read. Only the last pixel is mixed with the zeros past the data, and it
    // isn't kept.
    for (std::size_t i = 0; i < source_size; i += s_register_size)
      Store(columns + i, _mm_avg_epu8(Load(columns + i), Load(columns + i + 3)));
    // Every other pixel now holds the mean of itself and the next one.
    for (std::size_t i = 0; i < source_size / pair_size; ++i)
      std::memcpy(result + 3 * i, columns + pair_size * i, 4);
    // Each 4-byte copy spills one byte, which the next pixel overwrites; the last spill goes to
    // the spare byte and is left out here.
    std::memcpy(dst, result, result_size);
  }
}

void SSE2HalfDownsample32(const std::uint8_t* row0, const std::uint8_t* row1, std::uint8_t* dst,
                          std::uint32_t blocks) {
  for (; blocks > 0; --blocks, row0 += 64, row1 += 64, dst += 32) {
    for (std::size_t half = 0; half < 2; ++half) {
      const std::size_t source = 2 * half * s_register_size;
      const __m128 left = _mm_castsi128_ps(MeanOfRows(row0 + source, row1 + source));
      const __m128 right =
          _mm_castsi128_ps(MeanOfRows(row0 + source + s_register_size, row1 + source + s_register_size));
      // The float shuffle can pick lanes from two registers and does no arithmetic, so the bytes
      // survive as they are. It gathers pixels 0, 2, 4, 6 here and 1, 3, 5, 7 below.
      const __m128i even = _mm_castps_si128(_mm_shuffle_ps(left, right, _MM_SHUFFLE(2, 0, 2, 0)));
      const __m128i odd = _mm_castps_si128(_mm_shuffle_ps(left, right, _MM_SHUFFLE(3, 1, 3, 1)));
      Store(dst + half * s_register_size, _mm_avg_epu8(even, odd));
    }
  }
}

}  // namespace flx::Common
