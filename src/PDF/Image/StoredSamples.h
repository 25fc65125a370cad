#pragma once
#include <cstdint>
#include <optional>

#include "Filters/Raster/IRasterDecoder.h"

namespace flx::Filters {
class Filter;
}
namespace flx::SDF {
class Obj;
}

// Where the data of an image know better than its dictionary.
namespace flx::PDF {
class ColorSpace;
class ImageBase;

// The soft mask, or else the stencil mask. Null when there is neither.
SDF::Obj* FindMaskStream(const ImageBase& image);
// Whether the soft mask is a channel of the image's JPEG 2000 data. A mask of its own comes first.
bool HasOpacityInData(const ImageBase& image);

// Of JPEG and JPEG 2000 data, whose samples are bytes, given the size that the dictionary states. None for
// other data.
std::optional<Filters::IRasterDecoder::Layout> GetStoredLayout(Filters::Filter* data, std::uint32_t width,
                                                               std::uint32_t height);
// For data whose components aren't those of the image's colour space. Throws when no device space has them.
const ColorSpace& GetDeviceSpace(std::uint32_t components);

}  // namespace flx::PDF
