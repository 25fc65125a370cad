/*
 * Lays rows of premultiplied pixels over others in the Normal blend mode, and fills, multiplies
 * and unites rows. GetRowKernels picks a table by pixel size: 2, 5 and 6 bytes go through LayPixel
 * one pixel at a time, while BGRA goes through SSE2 code that takes four pixels and leaves up to
 * three for a loop on single ones. Both ways scale the source by its cover first, then add what it
 * lets through of the backdrop, with the same rounding, so a result doesn't depend on where a
 * group of four begins.
 */
#include "PDF/Render/PDFAGG/Pixels/RowKernels.h"

#include <emmintrin.h>

#include <cstring>

#include "PDF/Render/PDFAGG/Pixels/PixelMath.h"

namespace flx::PDF {
namespace {

// The layouts of 2, 5 and 6 bytes, pixel by pixel.

template <int size>
void LayPixel(std::uint8_t* __restrict pixel, const std::uint8_t* __restrict source, int cover) {
  // This is 255 only when both factors are, as 255 and 254 give 254. So the plain copy below needs
  // no scaling.
  const int alpha = MulBytes(source[size - 1], cover);
  if (alpha == 0) return;
  if (alpha == 255) {
    std::memcpy(pixel, source, size);
    return;
  }
  // The colour of a transparent pixel may be anything.
  const int hidden = pixel[size - 1] == 0 ? 255 : alpha;
  // With hidden at 255 the old bytes vanish whatever they hold, because SourceOver multiplies them
  // by 255 - 255 = 0.
  for (int i = 0; i < size; ++i) pixel[i] = SourceOver(MulBytes(source[i], cover), hidden, pixel[i]);
}

// A step of 0 repeats one colour for all pixels; a step of size reads a row of them.
template <int size, int step>
void LayLine(std::uint8_t* pixels, int n, const std::uint8_t* source, std::uint8_t cover) {
  for (; n > 0; --n, pixels += size, source += step) LayPixel<size>(pixels, source, cover);
}

template <int size, int step>
void LaySpan(std::uint8_t* pixels, int n, const std::uint8_t* source, const std::uint8_t* covers) {
  for (; n > 0; --n, pixels += size, source += step) LayPixel<size>(pixels, source, *covers++);
}

template <int size>
constexpr RowKernels s_plain_kernels = {LayLine<size, 0>, LaySpan<size, 0>, LayLine<size, size>,
                                        LaySpan<size, size>};

// BGRA, four pixels at a time. Factors are 16 bits wide: one in each half of a pixel's word.

std::uint32_t LoadWord(const std::uint8_t* bytes) {
  std::uint32_t word;
  std::memcpy(&word, bytes, 4);
  return word;
}

__m128i LoadOne(const std::uint8_t* pixel) { return _mm_cvtsi32_si128(static_cast<int>(LoadWord(pixel))); }
__m128i LoadFour(const std::uint8_t* pixels) {
  return _mm_loadu_si128(reinterpret_cast<const __m128i*>(pixels));
}
__m128i Repeat(const std::uint8_t* pixel) { return _mm_shuffle_epi32(LoadOne(pixel), 0); }
void StoreOne(std::uint8_t* pixel, __m128i value) { _mm_storeu_si32(pixel, value); }
void StoreFour(std::uint8_t* pixels, __m128i value) {
  _mm_storeu_si128(reinterpret_cast<__m128i*>(pixels), value);
}

// Rounds as MulBytes does, in eight lanes. For p = a * b + 128, which is at most 65153 and so fits
// in 16 bits, the high half of p * 257 is (p + p / 256) / 256. For 255 and 127, p is 32513 and the
// result 127.
__m128i Multiply(__m128i a, __m128i b) {
  return _mm_mulhi_epu16(_mm_add_epi16(_mm_mullo_epi16(a, b), _mm_set1_epi16(128)), _mm_set1_epi16(257));
}

// Blue and red lie in the low bytes of the 16-bit lanes, green and alpha in the high ones. Taken
// in turn, each product has 16 bits to itself.
__m128i Scale(__m128i pixels, __m128i factors) {
  const __m128i even = Multiply(_mm_and_si128(pixels, _mm_set1_epi16(255)), factors);
  const __m128i odd = Multiply(_mm_srli_epi16(pixels, 8), factors);
  return _mm_or_si128(even, _mm_slli_epi16(odd, 8));
}

// Each cover is doubled, as both halves of a pixel's word need it: a, b, c, d become a a b b c c d
// d.
__m128i FactorsOfCovers(const std::uint8_t* covers) {
  const __m128i wide = _mm_unpacklo_epi8(LoadOne(covers), _mm_setzero_si128());
  return _mm_unpacklo_epi16(wide, wide);
}

__m128i Alphas(__m128i pixels) { return _mm_srli_epi32(pixels, 24); }
__m128i AreTransparent(__m128i pixels) { return _mm_cmpeq_epi32(Alphas(pixels), _mm_setzero_si128()); }

// Bits 3, 7, 11 and 15 of the mask belong to the alpha bytes of the four pixels.
bool AreOpaque(__m128i pixels) {
  return (_mm_movemask_epi8(_mm_cmpeq_epi8(pixels, _mm_set1_epi8(-1))) & 0x8888) == 0x8888;
}

// What the pixels let through of those behind them.
__m128i Transparencies(__m128i pixels) {
  const __m128i rest = _mm_xor_si128(Alphas(pixels), _mm_set1_epi32(255));
  return _mm_or_si128(rest, _mm_slli_epi32(rest, 16));
}

// The colour of a transparent pixel may be anything: it never shows, and stays only where nothing is painted.
__m128i Over(__m128i source, __m128i backdrop) {
  const __m128i unpainted = AreTransparent(source);
  // Clears transparent backdrops, but only under painted pixels. Where the source is unpainted the
  // factor is 255, which leaves the backdrop as it was, with its colour.
  backdrop = _mm_andnot_si128(_mm_andnot_si128(unpainted, AreTransparent(backdrop)), backdrop);
  return _mm_adds_epu8(_mm_andnot_si128(unpainted, source), Scale(backdrop, Transparencies(source)));
}

void LayOne(std::uint8_t* pixel, __m128i source, std::uint8_t cover) {
  if (cover != 0) StoreOne(pixel, Over(Scale(source, _mm_set1_epi16(cover)), LoadOne(pixel)));
}

void LayFour(std::uint8_t* pixels, __m128i source) {
  StoreFour(pixels, AreOpaque(source) ? source : Over(source, LoadFour(pixels)));
}

void SolidLineBGRA(std::uint8_t* pixels, int n, const std::uint8_t* color, std::uint8_t cover) {
  const __m128i source = Scale(Repeat(color), _mm_set1_epi16(cover));
  const int alpha = MulBytes(color[3], cover);
  if (alpha == 0) return;
  if (alpha == 255) {
    for (; n >= 4; n -= 4, pixels += 16) StoreFour(pixels, source);
  }
  // Most of a wide line lies on pixels of one colour.
  __m128i backdrop = _mm_setzero_si128(), result = source;
  // The starting pair holds as it stands: a source with alpha above 0, laid over zeros, gives
  // itself. After an opaque colour n is below 4 here, so the loop is passed over.
  for (; n >= 4; n -= 4, pixels += 16) {
    const __m128i next = LoadFour(pixels);
    if (_mm_movemask_epi8(_mm_cmpeq_epi8(next, backdrop)) != 0xFFFF) {
      backdrop = next;
      result = Over(source, backdrop);
    }
    StoreFour(pixels, result);
  }
  for (; n > 0; --n, pixels += 4) StoreOne(pixels, Over(source, LoadOne(pixels)));
}

void ColorLineBGRA(std::uint8_t* pixels, int n, const std::uint8_t* source, std::uint8_t cover) {
  const __m128i factors = _mm_set1_epi16(cover);
  for (; n >= 4; n -= 4, pixels += 16, source += 16) {
    const __m128i four = LoadFour(source);
    if (_mm_movemask_epi8(AreTransparent(four)) == 0xFFFF) continue;
    LayFour(pixels, cover == 255 ? four : Scale(four, factors));
  }
  for (; n > 0; --n, pixels += 4, source += 4) LayOne(pixels, LoadOne(source), cover);
}

template <int step>
void SpanBGRA(std::uint8_t* pixels, int n, const std::uint8_t* source, const std::uint8_t* covers) {
  const __m128i color = step == 0 ? Repeat(source) : _mm_setzero_si128();
  for (; n >= 4; n -= 4, pixels += 16, source += 4 * step, covers += 4) {
    if (LoadWord(covers) == 0) continue;
    const __m128i four = Scale(step == 0 ? color : LoadFour(source), FactorsOfCovers(covers));
    StoreFour(pixels, Over(four, LoadFour(pixels)));
  }
  for (; n > 0; --n, pixels += 4, source += step) LayOne(pixels, LoadOne(source), *covers++);
}

constexpr RowKernels s_bgra_kernels = {SolidLineBGRA, SpanBGRA<0>, ColorLineBGRA, SpanBGRA<4>};

}  // namespace

// Sizes other than 2, 4 and 5 get the kernels for 6 bytes, so the caller has to pass a valid one.
const RowKernels& GetRowKernels(int pix_bytes) {
  if (pix_bytes == 4) return s_bgra_kernels;
  if (pix_bytes == 2) return s_plain_kernels<2>;
  return pix_bytes == 5 ? s_plain_kernels<5> : s_plain_kernels<6>;
}

void FillRowBehind(std::uint8_t* pixels, int n, const std::uint8_t* color) {
  const __m128i background = Repeat(color);
  for (; n >= 4; n -= 4, pixels += 16) {
    const __m128i four = LoadFour(pixels);
    const bool is_empty = _mm_movemask_epi8(AreTransparent(four)) == 0xFFFF;
    StoreFour(pixels, is_empty ? background : Over(four, background));
  }
  for (; n > 0; --n, pixels += 4) StoreOne(pixels, Over(LoadOne(pixels), background));
}

void MultiplyRows(std::uint8_t* out, const std::uint8_t* a, const std::uint8_t* b, int n) {
  for (int i = 0; i < n; ++i) out[i] = MulBytes(a[i], b[i]);
}

void ScaleRow(std::uint8_t* out, const std::uint8_t* row, std::uint8_t factor, int n) {
  for (int i = 0; i < n; ++i) out[i] = MulBytes(row[i], factor);
}

void UniteRows(std::uint8_t* row, const std::uint8_t* other, int n) {
  // Two halves, 128 and 128, give 256 - 64 = 192.
  for (int i = 0; i < n; ++i) row[i] = UnionAlpha(row[i], other[i]);
}

}  // namespace flx::PDF
