/*
 * The constructor settles on one of three routes, and FillBuffer tells them apart by which member
 * is set. A filled m_table wins; next comes m_pixel_converter, for a /Decode array that a table of
 * bytes can't express; otherwise the whole input goes through the colour space, after
 * m_decode_table if there is one. AttachData comes last, since it must know whether the table
 * wants raw samples.
 */
#include "PDF/Image/Convert/OpaqueConverter.h"

#include <algorithm>
#include <utility>

#include "Common/Numbers.h"

namespace flx::PDF {

OpaqueConverter::OpaqueConverter(const char* class_name, ImageSource source, PixelColor target,
                                 bool allow_short_decode)
    : ImageConverter(class_name, source, allow_short_decode), m_target(target) {
  const std::size_t pixel_size = GetColorSize(target);
  MakeTable(target, pixel_size);
  if (m_table.empty()) {
    // Holds as many pixels as the output has room for: 3072 bytes of RGB are 1024 pixels, so 4096
    // bytes of CMYK input.
    m_input.resize(BufSize() / pixel_size * m_components);
    if (m_has_decode && HasUnitRanges()) {
      MakeDecodeTable();
    } else if (m_has_decode) {
      m_pixel_converter = std::make_unique<PixelConverter>(m_cs, target, m_decode_low, m_decode_range);
    }
  }
  AttachData(source, pixel_size, !m_table.empty());
}

void OpaqueConverter::MakeDecodeTable() {
  bool is_identity = true;
  for (std::size_t i = 0; i < m_components; ++i) {
    for (int byte = 0; byte < 256; ++byte) {
      // With a low of 1 and a range of -1, byte 55 becomes 255 - 55 = 200.
      const double value = byte * m_decode_range[i] + 255 * m_decode_low[i];
      m_decode_table.push_back(Common::SaturatedInteger<std::uint8_t>(value));
      is_identity = is_identity && m_decode_table.back() == byte;
    }
  }
  if (is_identity) m_decode_table.clear();
}

std::uint64_t OpaqueConverter::FillBuffer() {
  if (!m_table.empty()) return FillFromTable();
  const std::size_t size = ReadBytes(m_input);
  if (size == 0) return 0;
  const std::size_t color_size = GetColorSize(m_target);
  if (m_pixel_converter) {
    std::uint8_t* out = mp_buf_begin;
    // A pixel cut off by the end of the data is dropped.
    for (std::size_t i = 0; i + m_components <= size; i += m_components)
      out = std::copy_n(m_pixel_converter->Convert(&m_input[i]), color_size, out);
    return static_cast<std::uint64_t>(out - mp_buf_begin);
  }
  // A short image ends in black or whatever 0 stands for.
  std::fill(m_input.begin() + static_cast<std::ptrdiff_t>(size), m_input.end(), std::uint8_t{0});
  for (std::size_t i = 0; i < size && !m_decode_table.empty(); i += m_components) {
    for (std::size_t j = 0; j < m_components; ++j) m_input[i + j] = m_decode_table[256 * j + m_input[i + j]];
  }
  // Counts the zeroed pixels too, so a short read still fills the buffer.
  const std::size_t converted_size = m_input.size() / m_components * color_size;
  if (m_target == PixelColor::cmyk) {
    m_cs.Convert2CMYK(m_input, mp_buf_begin);
  } else {
    m_cs.Convert2RGB(m_input, mp_buf_begin);
  }
  if (m_target == PixelColor::bgr) {
    for (std::size_t i = 0; i < converted_size; i += 3) std::swap(mp_buf_begin[i], mp_buf_begin[i + 2]);
  }
  return converted_size;
}

}  // namespace flx::PDF
