#pragma once
#include <memory>
#include <vector>

#include "PDF/Image/Image.h"

namespace flx::Img {
class Image;
}

namespace flx::PDF {

// Adds an image file that was read to the document: its transparency as a soft mask, its resolution as /HRes
// and /VRes, and as /Orientation how it has to be turned, if at all. Without hints, decoded samples are
// compressed without loss. An image that viewers should smooth gets other colours where nobody sees them:
// viewers smooth colours and mask apart, and those below the mask would show at its edges. One with hard
// edges, such as a code, doesn't ask them to.
Image CreateFromRasterImage(SDF::SDFDoc& doc, const Img::Image& raster, const SDF::Obj* hints,
                            bool is_smoothed = false);

// The same for each page of a TIFF file. When a page throws, those before it stay in the document.
std::vector<Image> ImportMultipageTIFF(SDF::SDFDoc& doc, std::unique_ptr<Filters::Filter> file,
                                       const SDF::Obj* hints = nullptr);

}  // namespace flx::PDF
