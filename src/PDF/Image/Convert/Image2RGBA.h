#pragma once
#include <utility>

#include "PDF/Image/Convert/AlphaConverter.h"

namespace flx::PDF {

// Delivers an image as red, green, blue and alpha bytes, or blue first. The flag makes transparent pixels
// black.
class Image2RGBA final : public AlphaConverter {
public:
  explicit Image2RGBA(ImageSource source, bool zero_transparent = false, bool bgr_order = false)
      : AlphaConverter("Image2RGBA", std::move(source), bgr_order ? PixelColor::bgr : PixelColor::rgb,
                       zero_transparent ? 0 : -1, zero_transparent ? 0 : -1) {}
};

}  // namespace flx::PDF
