#pragma once
#include "Image/Image.h"

namespace flx::Img {

// A Windows or OS/2 bitmap file as RGB, with an alpha where the file declares one and uses it.
class BMPImage final : public Image {
public:
  explicit BMPImage(FileBytes file, bool takes_alpha = true);
  Type GetImageType() const override { return e_bmp; }
};

}  // namespace flx::Img
