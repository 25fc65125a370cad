#pragma once
#include <utility>

#include "PDF/Image/Convert/OpaqueConverter.h"

namespace flx::PDF {

// Delivers an image as cyan, magenta, yellow and black bytes.
class Image2CMYK final : public OpaqueConverter {
public:
  explicit Image2CMYK(ImageSource source)
      : OpaqueConverter("Image2CMYK", std::move(source), PixelColor::cmyk, false) {}
};

}  // namespace flx::PDF
