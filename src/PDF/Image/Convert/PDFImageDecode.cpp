/*
 * Maps samples linearly through the /Decode pairs, a row for each call of Process, and packs them
 * again. The constructor marks unusable parameters as finished, so that no buffer is allocated and
 * Process returns 0. Single bits take a shortcut by inversion, while other samples are read,
 * scaled and written one by one.
 */
#include "PDF/Image/Convert/PDFImageDecode.h"

#include <algorithm>
#include <utility>

#include "Common/Numbers.h"
#include "Filters/BitStreamReader.h"
#include "Filters/BitStreamWriter.h"
#include "SDF/Obj.h"

namespace flx::PDF {

PDFImageDecode::PDFImageDecode(std::unique_ptr<Filters::Filter> data, int width, int components,
                               int bits_per_component, const SDF::Obj* decode)
    : BufFilter(std::move(data), 0, true),
      m_bits(bits_per_component),
      m_width(width),
      m_components(static_cast<std::size_t>(std::max(components, 0))) {
  constexpr double largest_row = 0x7FFFFFFF;
  // Computed as a double, so that a product too large for an int is still compared correctly.
  const double row_bits = static_cast<double>(width) * components * bits_per_component;
  m_is_finished =
      !decode || width < 1 || components < 1 || m_bits < 1 || m_bits > 16 || row_bits / 8 > largest_row;
  if (m_is_finished) return;
  for (std::size_t i = 0; i < m_components; ++i) {
    m_low.push_back(decode->GetAt(2 * i)->GetNumber());
    m_range.push_back(decode->GetAt(2 * i + 1)->GetNumber() - m_low.back());
  }
  AllocateBuffer(static_cast<std::uint64_t>((row_bits + 7) / 8));
  BufFilter::ResetBuffer();
}

std::uint64_t PDFImageDecode::Process() {
  if (m_is_finished) return 0;
  const std::uint64_t size = m_bits == 1 && m_components == 1 ? DecodeBits() : DecodeSamples();
  GetAttachedFilter()->Flush();
  return size;
}

std::uint64_t PDFImageDecode::DecodeBits() {
  Filters::FilterReader reader(*GetAttachedFilter());
  const std::size_t size = reader.Read({mp_buf_begin, BufSize()});
  reader.ConsumeWindow();
  m_is_finished = size == 0;
  // [1 0] turns 0 bits into 1 and 1 bits into 0, so a bytewise NOT does 8 samples at once.
  if (m_low[0] != 0)
    std::transform(mp_buf_begin, mp_buf_begin + size, mp_buf_begin, [](int byte) { return ~byte; });
  return size;
}

std::uint64_t PDFImageDecode::DecodeSamples() {
  const auto bits = static_cast<unsigned>(m_bits);
  const double largest = (1 << m_bits) - 1;
  Filters::BitStreamReader reader(*GetAttachedFilter(), bits);
  Filters::BitStreamBufWriter writer(mp_buf_begin, bits);
  const auto decode_pixel = [&] {
    for (std::size_t i = 0; i < m_components; ++i) {
      if (reader.IsAtEnd()) return false;
      // At 4 bits with [1 0], sample 3 gives 15 * 1 + 3 * -1 = 12.
      const double value = largest * m_low[i] + reader.GetSample() * m_range[i];
      writer.WriteBits(Common::SaturatedInteger<std::uint32_t>(std::min(value, largest)));
    }
    return true;
  };
  int pixel_count = 0;
  while (pixel_count < m_width && decode_pixel()) ++pixel_count;
  m_is_finished = pixel_count < m_width;
  writer.Flush();
  reader.ConsumeWindow();
  // Only whole pixels count: 3 pixels of 3 components at 4 bits are 36 bits, so 5 bytes.
  return (static_cast<std::uint64_t>(pixel_count) * m_components * bits + 7) / 8;
}

}  // namespace flx::PDF
