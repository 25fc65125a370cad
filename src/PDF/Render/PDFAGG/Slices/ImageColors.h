#pragma once
#include <cstdint>

#include "PDF/Image/Draw/CachedImage.h"

namespace flx::PDF {
class ColorLookupCache;

// Turns the sampled pixels of an image into source pixels for the compositor.
class ImageColors {
public:
  // For a mask, whose samples stay as they are.
  ImageColors() = default;
  // For a surface with pixels of the size. Gray images fill the cache, and use it.
  ImageColors(const CachedImage& image, int pix_bytes, ColorLookupCache& grays);

  // Of the image's levels.
  int GetChannels() const { return m_channels; }
  void Convert(const std::uint8_t* samples, int n, std::uint8_t* pixels) const;

private:
  CachedImage::PixelFormat m_format = CachedImage::e_one_channel;
  int m_channels = 1, m_pix_bytes = 1;
  const ColorLookupCache* mp_grays = nullptr;
};

}  // namespace flx::PDF
