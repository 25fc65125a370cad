#include "PDF/Image/Convert/Image2DeviceN.h"

#include <algorithm>
#include <cmath>

#include "Common/Numbers.h"

namespace flx::PDF {

Image2DeviceN::Image2DeviceN(ImageSource source) : ImageConverter("Image2DeviceN", source, false) {
  const bool is_indexed = m_type == ColorSpace::e_indexed;
  const std::size_t color_size = is_indexed ? static_cast<std::size_t>(m_cs.GetBaseCompNum()) : m_components;
  if (color_size == 0) Fail("m_cs.IsNotNull()", "Bad cs");  // A palette of patterns.
  m_color_size = color_size;
  ReadColorKey(source.mask, is_indexed);
  if (is_indexed) {
    MakePaletteTable();
  } else if (m_has_decode) {
    for (std::size_t i = 0; i < m_components; ++i) {
      for (int byte = 0; byte < 256; ++byte)
        m_decode_table.push_back(
            Common::SaturatedInteger<std::uint8_t>(255 * m_decode_low[i] + byte * m_decode_range[i]));
    }
  }
  const std::size_t pixel_size = color_size + (m_color_key.empty() ? 0 : 1);
  AttachData(source, pixel_size, is_indexed);
  m_input.resize(BufSize() / pixel_size * m_components);
}

void Image2DeviceN::MakePaletteTable() {
  ResizeTable(m_color_size + (m_color_key.empty() ? 0 : 1));
  ColorPt color;
  color.SetColorantNum(static_cast<int>(m_color_size));
  const std::vector<int> indexes = GetPaletteIndexes();
  for (std::size_t i = 0; i < indexes.size(); ++i) {
    m_cs.GetBaseColor(static_cast<std::uint8_t>(indexes[i]), color);
    std::uint8_t* const entry = GetTableEntry(i);
    for (std::size_t j = 0; j < m_color_size; ++j)
      entry[j] = Common::SaturatedInteger<std::uint8_t>(std::floor(color[static_cast<int>(j)] * 255 + 0.5));
    const auto sample = static_cast<std::uint8_t>(i);
    PutAlpha(&sample, entry);
  }
}

void Image2DeviceN::PutAlpha(const std::uint8_t* source_pixel, std::uint8_t* pixel) const {
  if (m_color_key.empty()) return;
  const bool is_transparent = IsTransparent(source_pixel);
  if (is_transparent) std::fill_n(pixel, m_color_size, std::uint8_t{0});
  pixel[m_color_size] = is_transparent ? 0 : 255;
}

std::uint64_t Image2DeviceN::FillBuffer() {
  if (!m_table.empty()) return FillFromTable();
  if (m_color_key.empty() && m_decode_table.empty()) return ReadBytes({mp_buf_begin, BufSize()});
  const std::size_t size = ReadBytes(m_input);
  std::uint8_t* out = mp_buf_begin;
  for (std::size_t i = 0; i + m_components <= size; i += m_components) {
    std::uint8_t* const pixel = out;
    for (std::size_t j = 0; j < m_components; ++j) {
      const std::uint8_t byte = m_input[i + j];
      *out++ = m_decode_table.empty() ? byte : m_decode_table[256 * j + byte];
    }
    PutAlpha(&m_input[i], pixel);
    if (!m_color_key.empty()) ++out;
  }
  return static_cast<std::uint64_t>(out - mp_buf_begin);
}

}  // namespace flx::PDF
