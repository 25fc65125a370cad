#pragma once
#include <array>
#include <cstdint>
#include <optional>

namespace flx::Filters {
class FilterWriter;
}

// Write the picture of an image, an image element or an inline image as a file, and flush the writer. A
// resolution of 0 or less is none. Images without pixels, or of more than 2 GiB, throw "Invalid Arguments".
namespace flx::PDF {
class ImageBase;

struct PNGExportOptions {
  double dpi = -1;
  // A stencil mask becomes its colour, black unless one is given, on nothing.
  bool mask_as_transparency = false;
  std::optional<std::array<std::uint8_t, 3>> mask_color;
  // The picture becomes black, and as opaque as it was bright: by its gray samples, or in any colour space.
  bool gray_as_alpha = false;
  bool luminosity_as_alpha = false;
  // The image's mask or soft mask becomes an alpha channel.
  bool with_masks = false;
};

// Gray and RGB samples keep their depth.
void ExportImageAsPNG(const ImageBase& image, Filters::FilterWriter& writer,
                      const PNGExportOptions& options = {});
// For viewers that know few kinds of PNG file: a palette, or 8 bits of RGB with or without alpha. Stencil
// masks are always transparent.
void ExportImageAsPNGToFilter(const ImageBase& image, Filters::FilterWriter& writer,
                              const PNGExportOptions& options = {});

// Gray, RGB or CMYK, without masks.
void ExportImageAsTIFF(const ImageBase& image, Filters::FilterWriter& writer, double dpi = -1);

enum class ExportFormat { e_png, e_tiff, e_jpeg };
// In the format that suits the image, without masks; without a writer it only tells which. Gray and RGB JPEG
// data are copied where they can be. Other JPEG and JPEG 2000 data are coded anew, and lose a little.
ExportFormat ExportImage(const ImageBase& image, Filters::FilterWriter* writer, double dpi = -1,
                         bool progressive = false);

// Whether the image's JPEG or JPEG 2000 data show the same outside the document, but for masks and profiles.
bool IsStoredAsImageFile(const ImageBase& image);

}  // namespace flx::PDF
