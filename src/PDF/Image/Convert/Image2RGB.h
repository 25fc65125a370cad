#pragma once
#include <utility>

#include "PDF/Image/Convert/OpaqueConverter.h"

namespace flx::PDF {

// Delivers an image as red, green and blue bytes.
class Image2RGB : public OpaqueConverter {
public:
  explicit Image2RGB(ImageSource source)
      : OpaqueConverter("Image2RGB", std::move(source), PixelColor::rgb, true) {}
};

// Delivers the red byte of each pixel, which is the gray level of gray images.
class Image2Gray final : public Image2RGB {
public:
  using Image2RGB::Image2RGB;
  std::uint64_t Process() override;
};

}  // namespace flx::PDF
