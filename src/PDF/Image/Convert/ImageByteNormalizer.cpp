#include "PDF/Image/Convert/ImageByteNormalizer.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace flx::PDF {

ImageByteNormalizer::ImageByteNormalizer(std::unique_ptr<Filters::Filter> data, int width, int components,
                                         int bits_per_component, bool scale)
    : BufFilter(std::move(data), 1024, true),
      m_bits(bits_per_component),
      m_row_samples(static_cast<std::uint64_t>(std::max(width, 0)) *
                    static_cast<std::uint64_t>(std::max(components, 0))),
      m_row_left(m_row_samples) {
  if (m_bits != 1 && m_bits != 2 && m_bits != 4) return;
  m_samples = std::make_unique<std::uint8_t[][8]>(256);
  const unsigned mask = (1U << m_bits) - 1;
  const unsigned factor = scale ? 255 / mask : 1;
  for (unsigned byte = 0; byte < 256; ++byte) {
    for (int i = 0; i < 8 / m_bits; ++i)
      m_samples[byte][i] = static_cast<std::uint8_t>((byte >> (8 - m_bits * (i + 1)) & mask) * factor);
  }
}

std::uint64_t ImageByteNormalizer::Process() {
  const bool is_known = m_samples || m_bits == 8 || m_bits == 16;
  if (!is_known || m_row_samples == 0) return 0;
  Filters::Filter& source = *GetAttachedFilter();
  std::uint8_t* out = mp_buf_begin;
  while (out + 8 <= mp_buf_end) {
    const std::uint64_t size = source.Size();
    if (size == 0) break;
    source.Consume(UnpackBlock(source.Begin(), size, out));
  }
  return static_cast<std::uint64_t>(out - mp_buf_begin);
}

// Returns how many of the bytes were used. There is room for 8 samples at least.
std::size_t ImageByteNormalizer::UnpackBlock(const std::uint8_t* bytes, std::size_t size,
                                             std::uint8_t*& out) {
  const auto room = static_cast<std::size_t>(mp_buf_end - out);
  if (m_bits == 8) {
    size = std::min(size, room);
    out = std::copy_n(bytes, size, out);
    return size;
  }
  if (m_bits == 16) {
    size = std::min(size, room);
    for (std::size_t i = 0; i < size; ++i, m_is_low_byte = !m_is_low_byte) {
      if (!m_is_low_byte) *out++ = bytes[i];
    }
    return size;
  }
  const auto samples_per_byte = static_cast<std::size_t>(8 / m_bits);
  // Always copies 8: what is too much gets overwritten.
  const std::size_t count =
      std::min<std::uint64_t>({size, (room - 8) / samples_per_byte + 1, m_row_left / samples_per_byte});
  for (std::size_t i = 0; i < count; ++i, out += samples_per_byte) std::memcpy(out, m_samples[bytes[i]], 8);
  m_row_left -= count * samples_per_byte;
  std::size_t used = count;
  if (m_row_left > 0 && m_row_left < samples_per_byte && used < size && out + 8 <= mp_buf_end) {
    std::memcpy(out, m_samples[bytes[used++]], 8);
    out += m_row_left;
    m_row_left = 0;
  }
  if (m_row_left == 0) m_row_left = m_row_samples;
  return used;
}

}  // namespace flx::PDF
