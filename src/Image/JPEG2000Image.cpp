#include "Image/JPEG2000Image.h"

#include <utility>

#include "Common/Exception.h"
#include "Filters/Raster/JPXDecode.h"

namespace flx::Img {

JPEG2000Image::JPEG2000Image(FileBytes file) {
  m_file = std::move(file);
  Filters::ExtBufInputFilter input(*m_file);
  std::uint32_t component_count = 0, bit_depth = 0;
  const bool ok = Filters::JPXGetImageInfo(input, m_width, m_height, component_count, bit_depth);
  FLX_CHECK(ok, "JPEG2000: failed to get image parameters");
  m_bits_per_comp = static_cast<std::uint16_t>(bit_depth);
  if (component_count == 1) {
    m_color = e_gray;
  } else if (component_count == 3) {
    m_color = e_rgb;
  } else if (component_count == 4) {
    m_color = e_cmyk;
  }
}

std::unique_ptr<Filters::Filter> JPEG2000Image::GetImageData() const {
  // Without a component count, gray images come as RGB too.
  return std::make_unique<Filters::JPXDecode>(GetRawData(), m_color == e_gray ? 1 : 0, false, 8, false);
}

}  // namespace flx::Img
