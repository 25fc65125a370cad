#pragma once
#include "Image/Image.h"

namespace flx::Img {

// Not valid when the file is damaged.
class PNGImage final : public Image {
public:
  explicit PNGImage(const FileBytes& file);
  Type GetImageType() const override { return e_png; }
};

}  // namespace flx::Img
