#pragma once
#include <cstdint>
#include <exception>
#include <memory>
#include <span>
#include <vector>

#include "Image/PixelBuffer.h"

// libtiff's handle.
struct tiff;

// TIFF files in memory, read through libtiff.
namespace flx::Img {

struct TiffMemorySource {
  const std::uint8_t* data = nullptr;
  std::uint64_t position = 0;
  std::uint64_t img_size = 0;
  // What a callback couldn't throw through the library.
  std::exception_ptr failure;
};

struct TIFFCloser {
  void operator()(tiff* image) const;
};
using TIFFHandle = std::unique_ptr<tiff, TIFFCloser>;

// At the first page. The source must outlive the handle.
TIFFHandle OpenTIFF(TiffMemorySource& source);

// How the samples of a page are stored.
struct TIFFSamples {
  std::uint32_t width = 0, height = 0;
  std::uint16_t bits_per_sample = 1;
  std::uint16_t samples_per_pixel = 1;
  // Each sample has a plane of its own.
  bool has_planes = false;

  std::uint64_t RowSize() const {
    return (std::uint64_t{width} * (has_planes ? 1 : samples_per_pixel) * bits_per_sample + 7) / 8;
  }
  std::uint64_t PlaneSize() const { return RowSize() * height; }
  unsigned PlaneCount() const { return has_planes ? samples_per_pixel : 1; }
};

// Read the page's samples, plane after plane, in the machine's byte order. What can't be decoded is 0. They
// throw when that is everything.
void TiffReadStrips(tiff* image, const TIFFSamples& samples, PixelBuffer& out);
void TiffReadTiles(tiff* image, const TIFFSamples& samples, PixelBuffer& out);
// For pages in other colours: bytes of red, green and blue. Throws when a part can't be decoded.
void TiffReadAsRGB(tiff* image, const TIFFSamples& samples, PixelBuffer& out);

// Makes a palette of 2^bits entries from the page's colour map. Returns 1, without one, for 16 bits: such
// images become RGB.
int CreatePalette(tiff* image, unsigned bits_per_sample, std::vector<std::uint8_t>& palette);
// Writes the 16-bit red, green and blue of each index.
void ConvertPalette2RGB(tiff* image, std::span<const std::uint16_t> indexes, std::uint16_t* out);

}  // namespace flx::Img
