#pragma once
#include <cstdint>

namespace flx::SDF {
class SDFDoc;
}

namespace flx::PDF {

// Stores a picture of at most 256 colours with each page, for the page panels of viewers. Its longer side has
// `size` pixels. A page that can't be drawn throws, and those before it keep their new pictures.
void IMPL_FLX_PDFDocGenerateThumbnails(SDF::SDFDoc& doc, std::uint32_t size);

}  // namespace flx::PDF
