/*
 * Rebuilds image rows in place from differences to their decoded neighbours, using SSE2 for all
 * but 16-bit samples. Where a byte depends on the pixel to its left, Decode splits the pixels into
 * groups of up to 8 bytes, and DecodeColumns runs along the row once for each group. This works
 * because a byte depends only on bytes at the same place within the neighbouring pixels.
 */
#include "Filters/Codecs/RowFilters.h"

#include <emmintrin.h>

#include <algorithm>
#include <cstring>

namespace flx::Filters {
namespace {

using Byte = std::uint8_t;

// Up to 8 neighbouring bytes, each in 16 bits.
using Bytes = __m128i;

// Reads 8 bytes whatever the pixel size, so they must all be readable. The 16-bit lanes leave room
// for sums and negative differences.
Bytes Load(const Byte* bytes) {
  return _mm_unpacklo_epi8(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(bytes)), _mm_setzero_si128());
}

struct Sub {
  static Bytes Predict(Bytes left, Bytes, Bytes) { return left; }
};

struct Average {
  static Bytes Predict(Bytes left, Bytes above, Bytes) {
    return _mm_srli_epi16(_mm_add_epi16(left, above), 1);
  }
};

struct Paeth {
  // With left 10, above 20 and above_left 12 the sum is 18 and the distances are 8, 2 and 6, so
  // above is chosen. On a tie left goes before above, and above before above_left, as PNG demands.
  static Bytes Predict(Bytes left, Bytes above, Bytes above_left) {
    // The sum left + above - above_left lies this far from each of the three.
    const Bytes to_left = _mm_sub_epi16(above, above_left);
    const Bytes to_above = _mm_sub_epi16(left, above_left);
    const Bytes distance_to_above_left = Absolute(_mm_add_epi16(to_left, to_above));
    const Bytes distance_to_left = Absolute(to_left);
    const Bytes distance_to_above = Absolute(to_above);
    const Bytes smallest =
        _mm_min_epi16(distance_to_above_left, _mm_min_epi16(distance_to_left, distance_to_above));
    return Choose(_mm_cmpeq_epi16(smallest, distance_to_left), left,
                  Choose(_mm_cmpeq_epi16(smallest, distance_to_above), above, above_left));
  }

private:
  // SSE2 has no instruction for absolute 16-bit values. The differences stay within 510 either
  // way, so the negation can't overflow.
  static Bytes Absolute(Bytes x) { return _mm_max_epi16(x, _mm_sub_epi16(_mm_setzero_si128(), x)); }
  static Bytes Choose(Bytes condition, Bytes yes, Bytes no) {
    return _mm_or_si128(_mm_and_si128(condition, yes), _mm_andnot_si128(condition, no));
  }
};

// Decodes the first bytes of each pixel. Their left neighbours stay in a register, and only the row's last
// bytes need care: elsewhere 8 can be loaded whatever the width.
template <class Predictor, std::size_t width>
void DecodeColumns(std::span<Byte> row, const Byte* row_above, std::size_t pixel_size) {
  Bytes left = _mm_setzero_si128();
  Bytes above_left = _mm_setzero_si128();
  const auto decode = [&](const Byte* bytes, const Byte* bytes_above) {
    const Bytes above = Load(bytes_above);
    // Adding by bytes makes each sum wrap at 256 and keeps the upper half of its lane 0. A 16-bit
    // sum could pass 255, which the packing below would turn into 255.
    left = _mm_add_epi8(Load(bytes), Predictor::Predict(left, above, above_left));
    above_left = above;
    return _mm_cvtsi128_si64(_mm_packus_epi16(left, left));
  };
  std::size_t i = 0;
  for (; i + 8 <= row.size(); i += pixel_size) {
    const auto pixel = decode(&row[i], row_above + i);
    // Only this group's bytes are stored. Those after it were computed without their proper left
    // neighbours and must stay encoded for a later step or pass.
    std::memcpy(&row[i], &pixel, width);
  }
  for (; i < row.size(); i += pixel_size) {
    // A cut row may end inside a pixel: with 10 bytes and pixels of 3, the last step at 9 has a
    // rest of 1 and stores one byte.
    const std::size_t rest = row.size() - i;
    Byte bytes[8] = {};
    Byte bytes_above[8] = {};
    std::memcpy(bytes, &row[i], rest);
    std::memcpy(bytes_above, row_above + i, rest);
    const auto pixel = decode(bytes, bytes_above);
    std::memcpy(&row[i], &pixel, std::min(rest, width));
  }
}

template <class Predictor>
void Decode(std::span<Byte> row, const Byte* row_above, std::size_t pixel_size) {
  constexpr decltype(&DecodeColumns<Predictor, 1>) decoders[] = {
      DecodeColumns<Predictor, 1>, DecodeColumns<Predictor, 2>, DecodeColumns<Predictor, 3>,
      DecodeColumns<Predictor, 4>, DecodeColumns<Predictor, 5>, DecodeColumns<Predictor, 6>,
      DecodeColumns<Predictor, 7>, DecodeColumns<Predictor, 8>};
  // A pixel of 12 bytes takes two passes, with widths of 8 and 4. The limit by the row's size
  // keeps the subspan within a row shorter than a pixel.
  for (std::size_t i = 0; i < std::min(pixel_size, row.size()); i += 8) {
    decoders[std::min<std::size_t>(pixel_size - i, 8) - 1](row.subspan(i), row_above + i, pixel_size);
  }
}

void AddAbove(std::span<Byte> row, const Byte* row_above) {
  std::size_t i = 0;
  for (; i + 16 <= row.size(); i += 16) {
    auto* const bytes = reinterpret_cast<__m128i*>(&row[i]);
    const auto* const above = reinterpret_cast<const __m128i*>(row_above + i);
    _mm_storeu_si128(bytes, _mm_add_epi8(_mm_loadu_si128(bytes), _mm_loadu_si128(above)));
  }
  for (; i < row.size(); ++i) row[i] += row_above[i];
}

}  // namespace

// Sub ignores the row above, but DecodeColumns still loads it, so the row itself stands in as
// readable memory.
void AddLeftBytes(std::span<Byte> row, std::size_t distance) { Decode<Sub>(row, row.data(), distance); }

void AddLeftShorts(std::span<Byte> row, std::size_t distance) {
  for (std::size_t i = 2 * distance; i + 1 < row.size(); i += 2) {
    const Byte* const left = &row[i - 2 * distance];
    // The carry must pass between the two bytes: 0x00FF + 0x0001 gives 0x0100. A carry out of the
    // upper byte is dropped by the casts.
    const unsigned sum = (row[i] << 8 | row[i + 1]) + (left[0] << 8 | left[1]);
    row[i] = static_cast<Byte>(sum >> 8);
    row[i + 1] = static_cast<Byte>(sum);
  }
}

void UndoPNGFilter(int type, std::span<Byte> row, const Byte* row_above, std::size_t bytes_per_pixel) {
  switch (type) {
    case 1:
      return AddLeftBytes(row, bytes_per_pixel);
    case 2:
      return AddAbove(row, row_above);
    case 3:
      return Decode<Average>(row, row_above, bytes_per_pixel);
    case 4:
      return Decode<Paeth>(row, row_above, bytes_per_pixel);
    default:
      return;
  }
}

}  // namespace flx::Filters
