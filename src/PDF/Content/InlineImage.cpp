/*
 * Keeps the decoded samples of an inline image in memory and serves them as an ImageBase. Read
 * replaces the previous image, and the filters from GetImageData use the same buffer, so they must
 * be done before the next Read or Clear.
 */
#include "PDF/Content/InlineImage.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Filters/FilterReader.h"
#include "Filters/IO/ExtBufInputFilter.h"

namespace flx::PDF {

namespace {

constexpr std::size_t s_max_size = std::size_t{256} << 20;
constexpr std::size_t s_first_read_size = 4096;
constexpr std::size_t s_max_kept_size = std::size_t{1} << 20;

}  // namespace

void InlineImage::Read(InlineImageInfo info, Filters::FilterReader& samples) {
  m_info = std::move(info);
  // Rows are padded to whole bytes: 10 pixels of 3 components at 1 bit are 30 bits, hence 4 bytes.
  // The factor 1.0 keeps the product out of integer arithmetic.
  const double row_bytes = std::ceil(1.0 * m_info.width * m_info.component_num * GetBitsPerComponent() / 8);
  const auto row_size = Common::SaturatedInteger<std::size_t>(row_bytes);
  const auto full_size = row_size ? Common::SaturatedInteger<std::size_t>(row_bytes * m_info.height) : 0;

  // The dictionary may promise gigabytes, so the buffer only grows as data arrive.
  std::size_t size = 0;
  // Emptied first so that every resize writes zeros, even over the previous image's memory; the
  // padding of a short last row relies on that.
  m_samples.clear();
  // A read that doesn't fill the buffer means the data have ended. Otherwise the size doubles,
  // from 4096 to 8192 and so on.
  while (size == m_samples.size() && size < full_size) {
    FLX_CHECK(size < s_max_size, "Inline image is too large");
    m_samples.resize(std::min(full_size, std::max(2 * size, s_first_read_size)));
    size += samples.Read(std::span(m_samples).subspan(size));
  }
  // Also leaves here when a row has no bytes, which keeps the divisions below from dividing by
  // zero.
  if (size == full_size) return;
  // Ten bytes in rows of 4 make 2 full rows and a begun one, so 12 bytes are kept.
  const std::size_t row_count = size / row_size + (size % row_size != 0);
  FLX_CHECK(row_count <= s_max_size / row_size, "Inline image is too large");
  m_samples.resize(row_count * row_size);
}

void InlineImage::Clear() {
  m_info = {};
  m_samples.clear();
  if (m_samples.capacity() > s_max_kept_size) m_samples.shrink_to_fit();
}

std::unique_ptr<Filters::Filter> InlineImage::GetImageData() const {
  return std::make_unique<Filters::ExtBufInputFilter>(m_samples);
}

ColorSpace InlineImage::GetImageColorSpace() const {
  if (!m_info.color_space && GetBitsPerComponent() == 1) return ColorSpace::CreateDeviceGray();
  return m_info.color_space;
}

}  // namespace flx::PDF
