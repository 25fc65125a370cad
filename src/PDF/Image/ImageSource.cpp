/*
 * Collects an image's properties and its data filter in one struct for the converters. The
 * constructors build on each other: an XObject is wrapped as an Image, whose values go to the one
 * that sets the fields.
 */
#include "PDF/Image/ImageSource.h"

#include <utility>

#include "PDF/Image/Image.h"
#include "PDF/Image/StoredSamples.h"
#include "SDF/Obj.h"

namespace flx::PDF {

// A decode entry that isn't an array is dropped here, so users of the struct need only test for
// null.
ImageSource::ImageSource(int image_width, int image_height, int bits, bool is_image_mask, ColorSpace space,
                         const SDF::Obj* decode_array, std::unique_ptr<Filters::Filter> samples,
                         const SDF::Obj* mask_obj)
    : width(image_width),
      height(image_height),
      bits_per_component(bits),
      is_mask(is_image_mask),
      color_space(std::move(space)),
      decode(decode_array && decode_array->IsArray() ? decode_array : nullptr),
      data(std::move(samples)),
      mask(mask_obj) {}

ImageSource::ImageSource(const ImageBase& image)
    : ImageSource(image.GetImageWidth(), image.GetImageHeight(), image.GetBitsPerComponent(),
                  image.IsImageMask(), image.GetImageColorSpace(), image.GetDecodeArray(),
                  image.GetImageData(), image.GetMask()) {
  // If the dictionary says DeviceGray but the JPEG has 3 components, the space becomes DeviceRGB.
  // The decode array goes too, since its pairs were meant for the components of the old space.
  // Stencil masks keep what they have, and a count such as 2 makes GetDeviceSpace throw.
  const auto layout = GetStoredLayout(data.get(), width, height);
  if (!layout || is_mask || std::cmp_equal(color_space.GetComponentNum(), layout->components)) return;
  color_space = GetDeviceSpace(layout->components);
  decode = nullptr;
}

ImageSource::ImageSource(SDF::Obj* image_xobject) : ImageSource(Image(image_xobject)) {}

}  // namespace flx::PDF
