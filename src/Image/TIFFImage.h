#pragma once
#include "Image/Image.h"

struct tiff;

namespace flx::Img {

// The first page of a TIFF file.
class TIFFImage final : public Image {
public:
  explicit TIFFImage(FileBytes file);
  Type GetImageType() const override { return e_tiff; }

private:
  void TIFF2Image(tiff* image);
};

}  // namespace flx::Img
