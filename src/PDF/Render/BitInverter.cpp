/*
 * Flips the colour bits of 32-bit pixels in place and leaves alpha alone, so inverting the same
 * box twice restores it.
 */
#include "PDF/Render/BitInverter.h"

#include <cstring>

#include "Common/Exception.h"

namespace flx::PDF {

BitInverter::BitInverter(const Surface& bitmap) : m_bitmap(bitmap) {
  const BitInverter& source = *this;
  FLX_CHECK(source.Stride()%4 == 0, "This only works on stride alignments divisible by 4");
}

void BitInverter::Invert(const IntBox& box) const {
  for (int y = box.y1; y < box.y2; ++y) {
    std::uint8_t* pixel = m_bitmap.Pixel(box.x1, y);
    for (int x = box.x1; x < box.x2; ++x, pixel += 4) {
      std::uint32_t word;
      std::memcpy(&word, pixel, 4);
      // On little-endian machines alpha is the top byte: 0xFF102030 becomes 0xFFEFDFCF.
      word ^= 0x00FFFFFF;
      std::memcpy(pixel, &word, 4);
    }
  }
}

}  // namespace flx::PDF
