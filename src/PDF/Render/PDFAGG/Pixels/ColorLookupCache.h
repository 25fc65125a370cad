#pragma once
#include <array>
#include <cstdint>

#include "PDF/Color/ColorSpace.h"

namespace flx::PDF {

// The opaque pixels that the 256 samples of a gray colour space stand for.
class ColorLookupCache {
public:
  // For pixels of 2, 4, 5 or 6 bytes. Costs nothing when it has that table already.
  void Fill(const ColorSpace& space, int pix_bytes);
  void LookUp(const std::uint8_t* samples, int n, std::uint8_t* pixels) const;

private:
  ColorSpace m_space;
  int m_pix_bytes = 0;
  std::array<std::uint8_t, 256 * 6> m_table;
};

// Copies the table's entry for each sample.
void LookUpPixels(const std::uint8_t* table, int pix_bytes, const std::uint8_t* samples, int n,
                  std::uint8_t* pixels);

}  // namespace flx::PDF
