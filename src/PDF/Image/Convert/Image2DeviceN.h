#pragma once
#include "PDF/Image/Convert/ImageConverter.h"

namespace flx::PDF {

// Delivers the components of an image's own colour space, or of its palette's, a byte each. With /Mask
// colours an alpha follows, and transparent pixels have components of 0.
class Image2DeviceN final : public ImageConverter {
public:
  explicit Image2DeviceN(ImageSource source);

protected:
  std::uint64_t FillBuffer() override;

private:
  void MakePaletteTable();
  void PutAlpha(const std::uint8_t* source_pixel, std::uint8_t* pixel) const;

  // Of a pixel, without the alpha.
  std::size_t m_color_size;
  std::vector<std::uint8_t> m_decode_table;
  std::vector<std::uint8_t> m_input;
};

}  // namespace flx::PDF
