#pragma once
#include <cstdint>
#include <vector>

#include "PDF/Color/ColorSpace.h"

namespace flx::Img {
class Image;
}

namespace flx::PDF {

// The colour space for an image file's samples, with its objects in the document. Empty when the file doesn't
// tell its colours.
ColorSpace CreateRasterColorSpace(SDF::SDFDoc& doc, const Img::Image& image);
// An indexed space. The entries are red, green and blue, with or without alpha; without a base, those of the
// device.
ColorSpace CreatePaletteCS(SDF::SDFDoc& doc, const std::vector<std::uint8_t>& palette, bool has_alpha,
                           const ColorSpace& base = {});

}  // namespace flx::PDF
