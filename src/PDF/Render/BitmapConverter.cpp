/*
 * Turns raw gray or colour rows into Leptonica images with 1 bit per pixel or a palette. The
 * public converters lend their rows to one helper, which swaps bytes around the conversion and
 * restores them afterwards, so the buffer must be writable and is in disorder meanwhile. Failure
 * yields null.
 */
#include "PDF/Render/BitmapConverter.h"

#include <leptonica/allheaders.h>

#include <algorithm>
#include <cstring>

namespace flx::Img {
namespace {

using Common::PixPtr;

// Lends the caller's rows to Leptonica, which wants the first pixel in the highest bits of a word.
template <class Convert>
PixPtr ConvertRows(std::uint8_t* rows, int width, int height, int depth, int stride, Convert convert) {
  // Leptonica's rows are whole 32-bit words: 10 gray pixels need a stride of 12, not 10.
  if (width <= 0 || height <= 0 || stride % 4 != 0 || stride < std::int64_t{width} * depth / 8)
    return nullptr;
  const PixPtr view(pixCreateHeader(width, height, depth));
  if (!view) return nullptr;
  pixSetWpl(view.get(), stride / 4);
  pixSetData(view.get(), reinterpret_cast<l_uint32*>(rows));
  pixEndianByteSwap(view.get());
  PixPtr result = convert(view.get());
  pixEndianByteSwap(view.get());
  // Takes the borrowed rows back, or destroying the view would free the caller's memory.
  pixSetData(view.get(), nullptr);
  if (result) pixEndianByteSwap(result.get());
  return result;
}

}  // namespace

PixPtr GrayToBinaryPix(std::uint8_t* gray, int width, int height, int stride, bool dither) {
  return ConvertRows(gray, width, height, 8, stride, [dither](PIX* pix) {
    PixPtr binary(dither ? pixDitherToBinary(pix) : pixThresholdToBinary(pix, 127));
    // Leptonica sets the bit for dark pixels. Inverted, 1 means light: without dithering, gray 126
    // gives 0 and 127 gives 1.
    if (binary) pixInvert(binary.get(), binary.get());
    return binary;
  });
}

PixPtr GrayToBinaryPixPadded(std::vector<std::uint8_t>& gray, int width, int height, int stride) {
  if (width <= 0 || height <= 0 || stride < width) return nullptr;
  const auto rows = static_cast<std::size_t>(height);
  // The last row may lack its padding: width 5, stride 6 and height 2 need 11 bytes, which grow to
  // 16 at stride 8.
  if (gray.size() < (rows - 1) * stride + width) return nullptr;
  const int padded = (stride + 3) & ~3;
  gray.resize(std::max(gray.size(), rows * padded));
  // From the last row on, so that none is overwritten before it has moved.
  for (std::size_t y = rows; padded != stride && y-- > 0;) {
    std::memmove(&gray[y * padded], &gray[y * stride], width);
    std::memset(&gray[y * padded + width], 0, padded - width);
  }
  return GrayToBinaryPix(gray.data(), width, height, padded, false);
}

PixPtr ColorToPalettePix(std::uint8_t* pixels, int width, int height, int stride, bool dither) {
  return ConvertRows(pixels, width, height, 32, stride, [dither](PIX* pix) {
    PixPtr indexed(pixOctreeQuantByPopulation(pix, 4, dither));
    // Up to 16 colours come back with fewer bits.
    if (indexed && pixGetDepth(indexed.get()) != 8) indexed.reset(pixConvertTo8(indexed.get(), 1));
    return indexed;
  });
}

// Three bytes per colour, red first, in index order; empty without a colour map.
std::vector<std::uint8_t> GetPalette(Pix& pix) {
  std::vector<std::uint8_t> palette;
  PIXCMAP* const colors = pixGetColormap(&pix);
  for (int index = 0; colors && index < pixcmapGetCount(colors); ++index) {
    l_int32 rgb[3] = {};
    pixcmapGetColor(colors, index, &rgb[0], &rgb[1], &rgb[2]);
    palette.insert(palette.end(), rgb, rgb + 3);
  }
  return palette;
}

}  // namespace flx::Img
