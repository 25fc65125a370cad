#pragma once
#include <memory>

#include "Filters/Filter.h"
#include "PDF/Color/ColorSpace.h"

namespace flx::PDF {
class ImageBase;

// What the image converters need of an image.
struct ImageSource {
  ImageSource(int image_width, int image_height, int bits, bool is_image_mask, ColorSpace space,
              const SDF::Obj* decode_array, std::unique_ptr<Filters::Filter> samples,
              const SDF::Obj* mask_obj = nullptr);
  // Where JPEG data have other colours than the image says, they hold.
  ImageSource(const ImageBase& image);  // NOLINT(google-explicit-constructor): converters take images
  explicit ImageSource(SDF::Obj* image_xobject);

  int width, height;
  int bits_per_component;
  bool is_mask;
  ColorSpace color_space;
  // Null when there is none.
  const SDF::Obj* decode;
  std::unique_ptr<Filters::Filter> data;
  // Only an array of transparent colours counts.
  const SDF::Obj* mask;
};

}  // namespace flx::PDF
