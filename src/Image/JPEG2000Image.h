/*
 * Declares the JPEG 2000 image, which reads its header when constructed and decodes through a
 * filter.
 */
#pragma once
#include "Image/Image.h"

namespace flx::Img {

class JPEG2000Image final : public Image {
public:
  explicit JPEG2000Image(FileBytes file);
  std::unique_ptr<Filters::Filter> GetImageData() const override;
  Type GetImageType() const override { return e_jpeg2000; }
};

}  // namespace flx::Img
