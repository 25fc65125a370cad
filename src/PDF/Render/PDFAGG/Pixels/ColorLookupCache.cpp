/*
 * Converts the 256 possible samples once into a table of opaque pixels in the surface's layout, so
 * that painting needs only a copy per sample. Fill must run before LookUp, since the table starts
 * uninitialised and the entry size starts at 0.
 */
#include "PDF/Render/PDFAGG/Pixels/ColorLookupCache.h"

#include <cstring>
#include <numeric>

#include "PDF/Render/PDFAGG/Pixels/ScreenInks.h"

namespace flx::PDF {
namespace {

// Inlined, so that a constant size makes the copy one instruction.
[[gnu::always_inline]] inline void CopyEntries(const std::uint8_t* table, std::size_t size,
                                               const std::uint8_t* samples, int n, std::uint8_t* pixels) {
  for (int i = 0; i < n; ++i, pixels += size) std::memcpy(pixels, table + samples[i] * size, size);
}

}  // namespace

void ColorLookupCache::Fill(const ColorSpace& space, int pix_bytes) {
  if (space.Get() == m_space.Get() && pix_bytes == m_pix_bytes) return;
  std::uint8_t samples[256], colors[256 * 4];
  // With inks, colors holds four bytes per sample, otherwise three, and the loop below steps
  // through it accordingly. Gray pixels of 2 bytes don't use it.
  const bool has_inks = pix_bytes == 5 || (pix_bytes == s_screen_ink_bytes && IsInInks(space));
  std::iota(std::begin(samples), std::end(samples), 0);
  if (has_inks) {
    space.Convert2CMYK(samples, colors);
  } else if (pix_bytes != 2) {
    space.Convert2RGB(samples, colors);
  }
  std::uint8_t* pixel = m_table.data();
  for (int i = 0; i < 256; ++i) {
    if (pix_bytes == s_screen_ink_bytes && !has_inks) {
      PutScreenColor(colors[3 * i], colors[3 * i + 1], colors[3 * i + 2], 255, pixel);
      pixel += s_screen_ink_bytes;
      continue;
    }
    if (pix_bytes == 2) space.Convert2Gray(&samples[i], pixel++);
    for (int c = 0; pix_bytes == 4 && c < 3; ++c) *pixel++ = colors[3 * i + 2 - c];
    // Inks are stored complemented, so no ink is 255 and an ink of 55 becomes 200.
    for (int c = 0; has_inks && c < 4; ++c) *pixel++ = 255 - colors[4 * i + c];
    // Only pixels with inks get here with 6 bytes. Their fifth channel is 255, as in
    // ToProcessColor.
    if (pix_bytes == s_screen_ink_bytes) *pixel++ = 255;
    *pixel++ = 255;
  }
  m_space = space;
  m_pix_bytes = pix_bytes;
}

void ColorLookupCache::LookUp(const std::uint8_t* samples, int n, std::uint8_t* pixels) const {
  LookUpPixels(m_table.data(), m_pix_bytes, samples, n, pixels);
}

void LookUpPixels(const std::uint8_t* table, int pix_bytes, const std::uint8_t* samples, int n,
                  std::uint8_t* pixels) {
  switch (pix_bytes) {
    case 1:
      return CopyEntries(table, 1, samples, n, pixels);
    case 3:
      return CopyEntries(table, 3, samples, n, pixels);
    case 4:
      return CopyEntries(table, 4, samples, n, pixels);
    case 5:
      return CopyEntries(table, 5, samples, n, pixels);
    // Sizes 2 and 6 come here and are copied with a size known only at run time.
    default:
      return CopyEntries(table, pix_bytes, samples, n, pixels);
  }
}

}  // namespace flx::PDF
