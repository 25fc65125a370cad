#pragma once
#include "Image/Image.h"

namespace flx::Img {

// An HD Photo (JPEG XR) file. Not valid when the picture is damaged.
class HDPhotoImage final : public Image {
public:
  // The profile replaces that of the file. Both may be null.
  explicit HDPhotoImage(FileBytes file, Filters::Filter* icc_profile = nullptr,
                        Platform::IsolatedWorker* worker = nullptr);
  std::unique_ptr<Filters::Filter> GetICCProfile() const override;
  Type GetImageType() const override { return e_hd_photo; }

private:
  std::vector<std::uint8_t> m_icc_buf;
};

}  // namespace flx::Img
