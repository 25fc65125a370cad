/*
 * Moves pixels between packed byte rows and Leptonica's pictures, whose rows are padded to 32-bit
 * words. CreatePix copies whole rows and then corrects the byte order, GetPixRows reads single
 * bytes in pixel order, and DitherToBits uses both around the conversion.
 */
#include "Common/Pixels/PixPtr.h"

#include <algorithm>

#include <leptonica/allheaders.h>

#include "Common/Exception.h"

namespace flx::Common {

namespace {

std::size_t GetRowSize(const Pix& pix) {
  return (static_cast<std::size_t>(pixGetWidth(&pix)) * pixGetDepth(&pix) + 7) / 8;
}

l_uint32* GetLine(Pix& pix, int y) { return pixGetData(&pix) + std::ptrdiff_t{y} * pixGetWpl(&pix); }

}  // namespace

void PixDeleter::operator()(Pix* pix) const { pixDestroy(&pix); }

PixPtr CreatePix(std::span<const std::uint8_t> rows, int width, int height, int depth) {
  PixPtr pix(pixCreate(width, height, depth));
  FLX_CHECK(pix, "Invalid Arguments");
  for (int y = 0; y < height && !rows.empty(); ++y) {
    // The input may end within a row; what it doesn't reach keeps the zeros from pixCreate.
    const std::size_t size = std::min(GetRowSize(*pix), rows.size());
    std::copy_n(rows.data(), size, reinterpret_cast<std::uint8_t*>(GetLine(*pix, y)));
    rows = rows.subspan(size);
  }
  // Leptonica keeps the first pixel in a word's highest bits, so little-endian machines need each
  // word's bytes reversed, once, after all rows are in.
  pixEndianByteSwap(pix.get());
  return pix;
}

std::vector<std::uint8_t> GetPixRows(Pix& pix) {
  const std::size_t row_size = GetRowSize(pix);
  std::vector<std::uint8_t> rows(row_size * pixGetHeight(&pix));
  for (int y = 0; y < pixGetHeight(&pix); ++y) {
    l_uint32* const line = GetLine(pix, y);
    for (std::size_t i = 0; i < row_size; ++i) rows[y * row_size + i] = GET_DATA_BYTE(line, i);
  }
  return rows;
}

std::vector<std::uint8_t> DitherToBits(std::span<const std::uint8_t> rows, int width, int height) {
  const PixPtr bits(pixDitherToBinary(CreatePix(rows, width, height, 8).get()));
  FLX_CHECK(bits, "Invalid Arguments");
  return GetPixRows(*bits);
}

}  // namespace flx::Common
