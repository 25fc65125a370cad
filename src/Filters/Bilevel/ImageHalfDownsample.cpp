/*
 * Shrinks images as a filter: each Process call pulls a group of rows from the attached stream and
 * leaves one row of truncated means in the output buffer. The gray class takes rows in pairs,
 * eight columns at a time where it can; the general one sums columns in ReadRowSums, then rows,
 * and divides by a shift. Where a group is incomplete, its last column or row counts again.
 * m_rows_left carries the progress between calls; at 0, Process returns 0.
 */
#include "Filters/Bilevel/ImageHalfDownsample.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

namespace flx::Filters {

namespace {

constexpr std::int64_t s_max_row_size = std::int64_t{1} << 30;
constexpr int s_max_level = 16;

std::int64_t Amount(std::int32_t value) { return std::abs(std::int64_t{value}); }

// The means of four squares of 2 x 2 pixels, from 8 columns of two rows.
std::uint32_t AverageSquares(const std::uint8_t* upper, const std::uint8_t* lower) {
  constexpr std::uint64_t even_bytes = 0x00FF00FF00FF00FF;
  std::uint64_t a, b;
  std::memcpy(&a, upper, sizeof a);
  std::memcpy(&b, lower, sizeof b);
  // Each 16-bit lane adds two neighbours from both rows, at most 4 * 255 = 1020, so no lane
  // carries into the next.
  std::uint64_t means = (a & even_bytes) + (a >> 8 & even_bytes) + (b & even_bytes) + (b >> 8 & even_bytes);
  // The mask also drops the two bits that the shift moves in from the lane above.
  means = means >> 2 & even_bytes;
  means = (means | means >> 8) & 0x0000FFFF0000FFFF;
  return static_cast<std::uint32_t>(means | means >> 16);
}

}  // namespace

// The row buffers hold at least m_width bytes even if the stride is smaller, since Process reads
// that many. m_lower takes its size from m_upper, which must stay declared before it.
ImageHalfDownsampleGrayscale::ImageHalfDownsampleGrayscale(std::unique_ptr<Filter> attached,
                                                           std::int32_t width, std::int32_t height,
                                                           std::int32_t row_stride)
    : CodecFilter(std::move(attached), static_cast<std::uint64_t>(Amount(width) + 1) / 2, true),
      m_width(Amount(width)),
      m_rows_left(Amount(height)),
      m_row_stride(static_cast<std::size_t>(Amount(row_stride))),
      m_upper(std::max(m_row_stride, static_cast<std::size_t>(m_width))),
      m_lower(m_upper.size()) {}

std::uint64_t ImageHalfDownsampleGrayscale::Process() {
  if (m_rows_left == 0 || m_width == 0) return 0;
  if (m_attached_stream.Read({m_upper.data(), m_row_stride}) == 0) {
    m_rows_left = 0;
    return 0;
  }
  const bool has_lower = m_rows_left >= 2 && m_attached_stream.Read({m_lower.data(), m_row_stride}) != 0;
  // A single last row or a failed read ends the image, but the row already read still gives
  // output.
  m_rows_left = has_lower ? m_rows_left - 2 : 0;

  const std::uint8_t* const upper = m_upper.data();
  const std::uint8_t* const lower = has_lower ? m_lower.data() : upper;
  std::int64_t x = 0;
  for (; x + 8 <= m_width; x += 8) {
    const std::uint32_t means = AverageSquares(upper + x, lower + x);
    std::memcpy(mp_buf_begin + x / 2, &means, sizeof means);
  }
  // Up to 7 columns remain. With a width of 5, the pixel at x = 4 is its own right neighbour and
  // counts twice.
  for (; x < m_width; x += 2) {
    const std::int64_t right = std::min(x + 1, m_width - 1);
    mp_buf_begin[x / 2] = static_cast<std::uint8_t>((upper[x] + upper[right] + lower[x] + lower[right]) / 4);
  }
  return BufSize();
}

ImageHalfDownsample::ImageHalfDownsample(std::unique_ptr<Filter> attached, std::int32_t components,
                                         std::int32_t width, std::int32_t height, std::int32_t row_stride,
                                         std::int32_t level)
    : CodecFilter(std::move(attached), 0, true),
      m_components(Amount(components)),
      m_width(Amount(width)),
      m_rows_left(Amount(height)),
      m_level(std::clamp(level, 0, s_max_level)),
      m_row_stride(static_cast<std::size_t>(Amount(row_stride))) {
  const std::int64_t factor = std::int64_t{1} << m_level;
  const std::int64_t output_width = (m_width + factor - 1) / factor;
  // Too wide a row leaves the sums empty and no rows to read, so Process returns 0 without
  // touching the output.
  if (m_components * m_width > s_max_row_size) {
    m_rows_left = 0;
    return;
  }
  const auto output_size = static_cast<std::size_t>(m_components * output_width);
  AllocateBuffer(output_size);
  ResetBuffer();
  m_row.resize(std::max(m_row_stride, static_cast<std::size_t>(m_components * m_width)));
  m_row_sums.resize(output_size);
  m_sums.resize(output_size);
}

// Adds up the columns that share an output pixel; those past the image repeat the last one.
bool ImageHalfDownsample::ReadRowSums() {
  if (m_attached_stream.Read({m_row.data(), m_row_stride}) == 0) return false;
  const std::int64_t factor = std::int64_t{1} << m_level;
  // Cleared only after a successful read: when the data end, Process still needs the sums of the
  // row before.
  std::fill(m_row_sums.begin(), m_row_sums.end(), 0);
  for (std::int64_t x = 0; x < m_width; ++x) {
    // Makes the weights for an output pixel add up to factor. With 10 columns at level 2, column 8
    // counts once and column 9 three times.
    const std::uint64_t weight = x + 1 < m_width ? 1 : static_cast<std::uint64_t>(factor - x % factor);
    const std::uint8_t* pixel = &m_row[static_cast<std::size_t>(x * m_components)];
    std::uint64_t* sums = &m_row_sums[static_cast<std::size_t>((x >> m_level) * m_components)];
    for (std::int64_t i = 0; i < m_components; ++i) sums[i] += weight * pixel[i];
  }
  return true;
}

std::uint64_t ImageHalfDownsample::Process() {
  const std::int64_t factor = std::int64_t{1} << m_level;
  std::fill(m_sums.begin(), m_sums.end(), 0);
  std::int64_t row_count = 0;
  const auto add = [this](std::int64_t weight) {
    for (std::size_t i = 0; i < m_sums.size(); ++i)
      m_sums[i] += static_cast<std::uint64_t>(weight) * m_row_sums[i];
  };
  for (; row_count < factor && m_rows_left > 0; ++row_count, --m_rows_left) {
    if (!ReadRowSums()) {
      m_rows_left = 0;
      break;
    }
    add(1);
  }
  if (row_count == 0) return 0;
  add(factor - row_count);  // The last row stands for those past the image.
  // Each sum holds factor * factor samples, hence twice the level. Even at level 16 it stays below
  // 2^40.
  for (std::size_t i = 0; i < m_sums.size(); ++i)
    mp_buf_begin[i] = static_cast<std::uint8_t>(m_sums[i] >> (2 * m_level));
  return BufSize();
}

}  // namespace flx::Filters
