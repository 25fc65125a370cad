#pragma once
#include "Image/Image.h"

namespace flx::Img {

// A Windows or OS/2 bitmap file as RGB.
class BMPImage final : public Image {
public:
  explicit BMPImage(FileBytes file);
  Type GetImageType() const override { return e_bmp; }
};

}  // namespace flx::Img
