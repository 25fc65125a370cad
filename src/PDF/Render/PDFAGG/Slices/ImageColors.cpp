/*
 * Turns the sampled pixels of an image into the pixel layout of a surface. The constructor fills a
 * lookup cache if the image has one channel, and Convert then takes the colours from there. For
 * other images Convert picks a conversion by the image's format and the size of the surface's
 * pixels.
 */
#include "PDF/Render/PDFAGG/Slices/ImageColors.h"

#include "PDF/Render/PDFAGG/Pixels/ColorLookupCache.h"
#include "PDF/Render/PDFAGG/Pixels/PixelMath.h"
#include "PDF/Render/PDFAGG/Pixels/ScreenInks.h"
#include "PDF/Render/PDFAGG/Slices/Sampling.h"

namespace flx::PDF {
namespace {

void ConvertToGray(const std::uint8_t* bgra, int n, std::uint8_t* pixel) {
  for (; n > 0; --n, bgra += 4, pixel += 2) {
    pixel[0] = GrayOfBGR(bgra);
    pixel[1] = bgra[3];
  }
}

template <bool has_alpha, int pix_bytes>
void ComplementInks(const std::uint8_t* __restrict inks, int n, std::uint8_t* __restrict pixel) {
  for (; n > 0; --n, inks += 4 + has_alpha, pixel += pix_bytes) {
    const std::uint8_t alpha = has_alpha ? inks[4] : 255;
    // The inks are taken as premultiplied, so full ink equals alpha and not 255: with alpha 128,
    // an ink of 28 gives 100. An ink above its alpha would wrap around.
    for (int c = 0; c < 4; ++c) pixel[c] = alpha - inks[c];
    // Each byte after the first four gets alpha, the same value that a missing ink gives above.
    for (int c = 4; c < pix_bytes; ++c) pixel[c] = alpha;
  }
}

void ConvertToScreenInks(const std::uint8_t* bgra, int n, std::uint8_t* pixel) {
  for (; n > 0; --n, bgra += 4, pixel += s_screen_ink_bytes)
    PutScreenColor(bgra[2], bgra[1], bgra[0], bgra[3], pixel);
}

void ConvertTints(const std::uint8_t* tints, int n, int channels, bool has_alpha, std::uint8_t* pixel) {
  const int colorants = channels - has_alpha;
  for (; n > 0; --n, tints += ImageSliceRenderers::GetSampleSize(channels)) {
    const std::uint8_t alpha = has_alpha ? tints[colorants] : 255;
    // A pixel with alpha 0 and no tint gives 255, and alpha 100 with a tint of 40 gives 195. The
    // sum stays within a byte as long as no tint exceeds its alpha.
    for (int c = 0; c < colorants; ++c) *pixel++ = 255 - alpha + tints[c];
    *pixel++ = alpha;
  }
}

}  // namespace

ImageColors::ImageColors(const CachedImage& image, int pix_bytes, ColorLookupCache& grays)
    : m_format(image.GetPixelFormat()),
      m_channels(static_cast<int>(image.m_channels)),
      m_pix_bytes(pix_bytes) {
  if (m_format != CachedImage::e_one_channel) return;
  grays.Fill(image.HasFlag(CachedImage::e_indexed) ? image.m_cs.GetBaseColorSpace() : image.m_cs, pix_bytes);
  // Only a pointer is kept, so the cache must outlive this object and its copies, and must not be
  // filled for another image while they still convert.
  mp_grays = &grays;
}

void ImageColors::Convert(const std::uint8_t* samples, int n, std::uint8_t* pixels) const {
  if (mp_grays) return mp_grays->LookUp(samples, n, pixels);
  switch (m_format) {
    case CachedImage::e_cmyk:
      if (m_pix_bytes == 5) return ComplementInks<false, 5>(samples, n, pixels);
      return ComplementInks<false, s_screen_ink_bytes>(samples, n, pixels);
    case CachedImage::e_cmyka:
      if (m_pix_bytes == 5) return ComplementInks<true, 5>(samples, n, pixels);
      return ComplementInks<true, s_screen_ink_bytes>(samples, n, pixels);
    case CachedImage::e_spots:
    case CachedImage::e_spots_alpha:
      return ConvertTints(samples, n, m_channels, m_format == CachedImage::e_spots_alpha, pixels);
    default:
      if (m_pix_bytes == 2) return ConvertToGray(samples, n, pixels);
      if (m_pix_bytes == s_screen_ink_bytes) return ConvertToScreenInks(samples, n, pixels);
      // A default object has one byte per pixel and no cache, so the samples of a mask are copied
      // here as they are.
      std::memcpy(pixels, samples, static_cast<std::size_t>(n) * m_pix_bytes);
  }
}

}  // namespace flx::PDF
