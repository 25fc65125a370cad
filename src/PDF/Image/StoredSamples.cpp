/*
 * Settles what holds where an image's dictionary and its data may differ: where the opacity is
 * kept, how large the samples are and which device space fits them. Converters can ask for the
 * layout first and then for a space with as many components.
 */
#include "PDF/Image/StoredSamples.h"

#include <algorithm>

#include "Common/Exception.h"
#include "Filters/Filter.h"
#include "PDF/Color/ColorSpace.h"
#include "PDF/Image/Image.h"
#include "SDF/Values.h"

namespace flx::PDF {

using Filters::IRasterDecoder;

// Some files say /None.
SDF::Obj* FindMaskStream(const ImageBase& image) {
  // An entry can also be an array of transparent colours or a name. Those are passed over, so a
  // soft mask of the wrong kind still lets the other mask be found.
  for (SDF::Obj* const mask : {image.GetSoftMask(), image.GetMask()}) {
    if (mask && mask->IsStream()) return mask;
  }
  return nullptr;
}

bool HasOpacityInData(const ImageBase& image) {
  SDF::Obj* const stream = image.GetSDFObj();
  if (!stream || !stream->IsStream() || FindMaskStream(image)) return false;
  return SDF::AsNumber(stream->FindObj(SDF::e_SMaskInData)).value_or(0) > 0 &&
         Image(stream).GetCompressionKind() == Image::e_jpx;
}

std::optional<IRasterDecoder::Layout> GetStoredLayout(Filters::Filter* data, std::uint32_t width,
                                                      std::uint32_t height) {
  // Null data and filters that aren't raster decoders both end up as null here.
  auto* const decoder = dynamic_cast<IRasterDecoder*>(data);
  if (!decoder) return std::nullopt;
  // With 1700 by 2200 in the dictionary and 1700 by 65500 in the data, the height becomes 2200. If
  // the widths differ, the data's own size stays as it is.
  IRasterDecoder::Layout layout = decoder->GetLayout();
  // A scanner's JPEG may claim more rows than it has.
  if (layout.width == width) layout.height = std::min(layout.height, height);
  return layout;
}

const ColorSpace& GetDeviceSpace(std::uint32_t components) {
  FLX_CHECK(components == 1 || components == 3 || components == 4, "Bad cs");
  if (components == 1) return ColorSpace::CreateDeviceGray();
  return components == 3 ? ColorSpace::CreateDeviceRGB() : ColorSpace::CreateDeviceCMYK();
}

}  // namespace flx::PDF
