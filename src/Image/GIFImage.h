#pragma once
#include "Image/Image.h"

namespace flx::Img {

// The first picture of a GIF file, on black where it is transparent.
class GIFImage final : public Image {
public:
  explicit GIFImage(FileBytes file);
  Type GetImageType() const override { return e_gif; }
};

}  // namespace flx::Img
