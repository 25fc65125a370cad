#pragma once
#include "Image/Image.h"

namespace flx::Img {

// Not valid when the file is damaged.
class PNGImage final : public Image {
public:
  explicit PNGImage(const FileBytes& file);
  std::unique_ptr<Filters::Filter> GetImageData() const override;
  std::unique_ptr<Filters::Filter> GetPackedRows() const override;
  Type GetImageType() const override { return e_png; }

private:
  // Checked, and in place of the pixels: scans are a thousand times smaller than these.
  FileBytes m_packed_rows;
};

}  // namespace flx::Img
