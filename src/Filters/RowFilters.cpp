/*
 * Turns rows stored as differences back into pixel bytes, in place. Each byte, or big-endian
 * short, gets a prediction from its decoded neighbours added, and the sum wraps around.
 * UndoPNGFilter chooses the predictor by the filter type, Decode chooses a loop for the pixel
 * size, and DecodePixels does the work for the common sizes. Rows have to be decoded from top to
 * bottom, since row_above must hold decoded bytes, at least as many as the row.
 */
#include "Filters/RowFilters.h"

#include <cstdlib>

namespace flx::Filters {
namespace {

using Byte = std::uint8_t;

// Picks the neighbour nearest to left + above - above_left; the differences are simplified so that
// this estimate is never formed. For 10, 20 and 12 the estimate is 18 and the distances are 8, 2
// and 6, so above wins. Ties go to left, then to above, as PNG demands; another order would decode
// other bytes.
Byte Paeth(int left, int above, int above_left) {
  const int to_left = std::abs(above - above_left);
  const int to_above = std::abs(left - above_left);
  const int to_above_left = std::abs(left + above - 2 * above_left);
  if (to_left <= to_above && to_left <= to_above_left) return static_cast<Byte>(left);
  return static_cast<Byte>(to_above <= to_above_left ? above : above_left);
}

struct Sub {
  static Byte Predict(int left, int, int) { return static_cast<Byte>(left); }
};
struct Average {
  // The sum is an int, so 255 and 255 give 255 rather than a wrapped value.
  static Byte Predict(int left, int above, int) { return static_cast<Byte>((left + above) / 2); }
};
struct PaethFilter {
  static Byte Predict(int left, int above, int above_left) { return Paeth(left, above, above_left); }
};

// Pixels of a known size: their left neighbours stay in registers.
template <class Predictor, std::size_t pixel_size>
void DecodePixels(std::span<Byte> row, const Byte* row_above) {
  // Zeros stand for the missing pixel to the left of the first one.
  Byte left[pixel_size] = {};
  Byte above_left[pixel_size] = {};
  std::size_t i = 0;
  for (; i + pixel_size <= row.size(); i += pixel_size) {
    for (std::size_t k = 0; k < pixel_size; ++k) {
      const Byte above = row_above[i + k];
      left[k] = row[i + k] += Predictor::Predict(left[k], above, above_left[k]);
      above_left[k] = above;
    }
  }
  // A last pixel that is cut short has fewer than pixel_size bytes, so k stays within the arrays.
  for (std::size_t k = 0; i + k < row.size(); ++k) {
    row[i + k] += Predictor::Predict(left[k], row_above[i + k], above_left[k]);
  }
}

template <class Predictor>
void Decode(std::span<Byte> row, const Byte* row_above, std::size_t pixel_size) {
  switch (pixel_size) {
    case 1:
      return DecodePixels<Predictor, 1>(row, row_above);
    case 2:
      return DecodePixels<Predictor, 2>(row, row_above);
    case 3:
      return DecodePixels<Predictor, 3>(row, row_above);
    case 4:
      return DecodePixels<Predictor, 4>(row, row_above);
    case 6:
      return DecodePixels<Predictor, 6>(row, row_above);
    case 8:
      return DecodePixels<Predictor, 8>(row, row_above);
    default:
      break;
  }
  // Any other size takes this slower loop, which looks up the left neighbour in the row itself.
  for (std::size_t i = 0; i < row.size(); ++i) {
    const bool has_left = i >= pixel_size;
    row[i] += Predictor::Predict(has_left ? row[i - pixel_size] : 0, row_above[i],
                                 has_left ? row_above[i - pixel_size] : 0);
  }
}

}  // namespace

void AddLeftBytes(std::span<Byte> row, std::size_t distance) { Decode<Sub>(row, row.data(), distance); }

void AddLeftShorts(std::span<Byte> row, std::size_t distance) {
  // The distance counts shorts, hence the doubling. The first shorts have nothing to their left
  // and stay, as does an odd byte at the end.
  for (std::size_t i = 2 * distance; i + 1 < row.size(); i += 2) {
    const Byte* const left = &row[i - 2 * distance];
    const unsigned sum = (row[i] << 8 | row[i + 1]) + (left[0] << 8 | left[1]);
    // The cast drops the carry: 0xFFFF + 0x0002 is 0x10001 and leaves the bytes 00 01.
    row[i] = static_cast<Byte>(sum >> 8);
    row[i + 1] = static_cast<Byte>(sum);
  }
}

void UndoPNGFilter(int type, std::span<Byte> row, const Byte* row_above, std::size_t bytes_per_pixel) {
  switch (type) {
    case 1:
      return AddLeftBytes(row, bytes_per_pixel);
    case 2:
      for (std::size_t i = 0; i < row.size(); ++i) row[i] += row_above[i];
      return;
    case 3:
      return Decode<Average>(row, row_above, bytes_per_pixel);
    case 4:
      return Decode<PaethFilter>(row, row_above, bytes_per_pixel);
    default:
      // Type 0 means no filter; unknown types leave the row alone too.
      return;
  }
}

}  // namespace flx::Filters
