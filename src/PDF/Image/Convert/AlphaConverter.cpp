#include "PDF/Image/Convert/AlphaConverter.h"

#include <algorithm>
#include <utility>

#include "CMS/CMSBase.h"

namespace flx::PDF {

AlphaConverter::AlphaConverter(const char* class_name, ImageSource source, PixelColor target,
                               int converted_transparent, int copied_transparent)
    : ImageConverter(class_name, source, false),
      m_color_size(GetColorSize(target)),
      m_is_bgr(target == PixelColor::bgr),
      m_transparent(converted_transparent) {
  const std::size_t pixel_size = m_color_size + 1;
  MakeTable(target, pixel_size);
  const bool has_table = !m_table.empty();
  ReadColorKey(source.mask, has_table);
  if (has_table) {
    for (int sample = 0; sample <= GetLargestSample(); ++sample) {
      const auto byte = static_cast<std::uint8_t>(sample);
      PutAlpha(&byte, GetTableEntry(byte));
    }
  } else {
    m_input.resize(BufSize() / pixel_size * m_components);
    if (IsCopied(target)) {
      m_transparent = copied_transparent;
    } else {
      m_pixel_converter = std::make_unique<PixelConverter>(m_cs, target, m_decode_low, m_decode_range);
    }
  }
  AttachData(source, pixel_size, has_table);
}

// Whether the samples are the colours. With colour management on, a profile changes them.
bool AlphaConverter::IsCopied(PixelColor target) const {
  const ColorSpace::Type device =
      target == PixelColor::cmyk ? ColorSpace::e_device_cmyk : ColorSpace::e_device_rgb;
  if (m_has_decode || m_components != m_color_size) return false;
  if (m_type == device) return true;
  if (m_type != ColorSpace::e_icc || CMS::g_cms_engine) return false;
  const ColorSpace alternate = m_cs.GetAlternateColorSpace();
  return alternate && alternate.GetType() == device;
}

void AlphaConverter::PutAlpha(const std::uint8_t* source_pixel, std::uint8_t* pixel) const {
  const bool is_transparent = IsTransparent(source_pixel);
  if (is_transparent && m_transparent >= 0)
    std::fill_n(pixel, m_color_size, static_cast<std::uint8_t>(m_transparent));
  pixel[m_color_size] = is_transparent ? 0 : 255;
}

std::uint64_t AlphaConverter::FillBuffer() {
  if (!m_table.empty()) return FillFromTable();
  const std::size_t size = ReadBytes(m_input);
  std::uint8_t* out = mp_buf_begin;
  for (std::size_t i = 0; i + m_components <= size; i += m_components, out += m_color_size + 1) {
    const std::uint8_t* const pixel = &m_input[i];
    std::copy_n(m_pixel_converter ? m_pixel_converter->Convert(pixel) : pixel, m_color_size, out);
    if (m_is_bgr && !m_pixel_converter) std::swap(out[0], out[2]);
    PutAlpha(pixel, out);
  }
  return static_cast<std::uint64_t>(out - mp_buf_begin);
}

}  // namespace flx::PDF
