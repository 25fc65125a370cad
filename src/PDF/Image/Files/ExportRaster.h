#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "Filters/Filter.h"

namespace flx::Filters {
class FilterWriter;
}
namespace flx::SDF {
class Obj;
}

namespace flx::PDF {
class ImageBase;

// The samples of an image on their way into a file. Each step below puts another filter on them; only making
// a palette holds them all at once.
struct ExportRaster {
  // Throws "Invalid Arguments" for a raster without pixels, or of more than 2 GiB.
  ExportRaster(int raster_width, int raster_height, int component_count, int bits,
               std::unique_ptr<Filters::Filter> samples);
  explicit ExportRaster(const ImageBase& image);
  // A mask or soft mask as one byte a pixel, with its /Decode array applied.
  static ExportRaster FromMask(SDF::Obj* mask);

  int RowSize() const { return static_cast<int>((std::int64_t{width} * components * bpc + 7) / 8); }

  int width, height, components, bpc;
  std::unique_ptr<Filters::Filter> data;
};

// Red, green and blue of each entry.
using Palette = std::vector<std::uint8_t>;

// Whether the object is a /Decode array that changes samples of so many components.
bool ChangesSamples(const SDF::Obj* decode, int components);
// With `normalize`, and when the array has fractions, the samples become bytes first. True when they did.
bool ApplyDecodeToRaster(ExportRaster& raster, const SDF::Obj* decode, bool normalize);

// The image as bytes of red, green and blue.
ExportRaster ConvertRasterToRGB(const ImageBase& image);
// Replaces such bytes by the numbers of 2, 16 or 256 entries. With more colours they stay, and there is no
// palette.
Palette PalettizeRGBRaster(ExportRaster& raster);

// Replaces bytes of gray or RGB by black whose alpha is their luminosity: gray and alpha for 2 components,
// RGB and alpha for 4.
void LuminosityToAlpha(ExportRaster& raster, int components);
// The same for any image.
ExportRaster ImageLuminosityToGrayAlpha(const ImageBase& image, int components = 2);

// The image as bytes of red, green, blue and alpha, by its soft mask or else its mask. Where the two differ
// in size, the result has the larger width and the larger height.
ExportRaster ComposeMaskAlphaRGBA(const ImageBase& image);

// The count of components tells the kind of file, unless there is a palette. Its entries may have an alpha
// each.
void WritePNG(ExportRaster raster, Filters::FilterWriter& writer, double dpi,
              std::span<const std::uint8_t> palette = {}, std::span<const std::uint8_t> alphas = {});

}  // namespace flx::PDF
