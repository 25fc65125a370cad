#pragma once
#include <utility>

#include "PDF/Image/Convert/AlphaConverter.h"

namespace flx::PDF {

// Delivers an image as cyan, magenta, yellow, black and alpha bytes. Transparent pixels have full ink when
// their colours were converted, and none when they are those of the image.
class Image2CMYKA final : public AlphaConverter {
public:
  explicit Image2CMYKA(ImageSource source)
      : AlphaConverter("Image2CMYKA", std::move(source), PixelColor::cmyk, 255, 0) {}
};

}  // namespace flx::PDF
