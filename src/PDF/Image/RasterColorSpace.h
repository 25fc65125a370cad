#pragma once
#include "PDF/Color/ColorSpace.h"

namespace flx::Img {
class Image;
}

namespace flx::PDF {

// The colour space for an image file's samples, with its objects in the document. Empty when the file doesn't
// tell its colours.
ColorSpace CreateRasterColorSpace(SDF::SDFDoc& doc, const Img::Image& image);

}  // namespace flx::PDF
