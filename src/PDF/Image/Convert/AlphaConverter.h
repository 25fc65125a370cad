#pragma once
#include <memory>

#include "PDF/Image/Convert/ImageConverter.h"

namespace flx::PDF {

// Delivers colours with an alpha, which is 0 for the transparent colours of /Mask and 255 for all others.
class AlphaConverter : public ImageConverter {
protected:
  // The bytes of a transparent pixel's colour may be given; -1 keeps the colour.
  AlphaConverter(const char* class_name, ImageSource source, PixelColor target, int converted_transparent,
                 int copied_transparent);

  std::uint64_t FillBuffer() override;

private:
  bool IsCopied(PixelColor target) const;
  // The alpha follows the colour.
  void PutAlpha(const std::uint8_t* source_pixel, std::uint8_t* pixel) const;

  std::size_t m_color_size;
  bool m_is_bgr;
  int m_transparent;
  std::vector<std::uint8_t> m_input;
  // Null when samples are copied.
  std::unique_ptr<PixelConverter> m_pixel_converter;
};

}  // namespace flx::PDF
