/*
 * Averages neighbouring bytes to halve rows in width, in height or in both. Process pulls one or
 * two rows from the attached filter and hands them to HalveRows or, at full width, to a plain mean
 * of the bytes. HalveRows leaves whole blocks to HalveBlocks and finishes the rest of the row with
 * Mean, so both have to round alike.
 */
#include "PDF/Render/PDFAGG/Slices/ImageSliceMipFilter.h"

#include <cstring>

#include "Common/Pixels/PixelKernels.h"

namespace flx::PDF::parallel_pipeline {
namespace {

// As the kernels round, so that no pixel depends on its place in a block.
std::uint8_t Mean(std::uint8_t a, std::uint8_t b) { return static_cast<std::uint8_t>((a + b + 1) >> 1); }

// Returns how many pixels of the source it has done.
std::size_t HalveBlocks(const std::uint8_t* upper, const std::uint8_t* lower, std::uint32_t width,
                        int channels, std::uint8_t* __restrict out) {
  // Block sizes differ: of 35 pixels with three channels the kernel does 32 and the caller 3.
  // After a 0 the caller does the whole row.
  switch (channels) {
    case 1:
      for (std::size_t i = 0; i < width / 2; ++i) {
        out[i] = Mean(Mean(upper[2 * i], lower[2 * i]), Mean(upper[2 * i + 1], lower[2 * i + 1]));
      }
      return width & ~1U;
    case 2:
      Common::SSE2HalfDownsample16(upper, lower, out, width / 16);
      return width & ~15U;
    case 3:
      Common::SSE2HalfDownsample24(upper, lower, out, width / 32);
      return width & ~31U;
    case 4:
      Common::SSE2HalfDownsample32(upper, lower, out, width / 16);
      return width & ~15U;
    default:
      return 0;
  }
}

}  // namespace

void HalveRows(const std::uint8_t* upper, const std::uint8_t* lower, int width, int channels,
               std::uint8_t* out) {
  const std::size_t size = channels, last = width - 1;
  for (std::size_t x = HalveBlocks(upper, lower, width, channels, out); x <= last; x += 2) {
    // The last pixel of an odd width pairs with itself: for width 5, x = 4 gives right = 4 too, so
    // nothing beyond the row is read.
    const std::size_t left = x * size, right = std::min(x + 1, last) * size;
    for (std::size_t c = 0; c < size; ++c) {
      out[left / 2 + c] =
          Mean(Mean(upper[left + c], lower[left + c]), Mean(upper[right + c], lower[right + c]));
    }
  }
}

ImageSliceMipFilter::ImageSliceMipFilter(std::unique_ptr<Filters::Filter> rows, int width, int channels,
                                         bool halves_width, bool halves_height)
    : BufFilter(std::move(rows), std::uint64_t(halves_width ? width - width / 2 : width) * channels, true),
      m_rows(*GetAttachedFilter(), std::uint64_t(width) * channels),
      m_width(width),
      m_channels(channels),
      m_halves_width(halves_width) {
  if (halves_height) m_upper = std::make_unique_for_overwrite<std::uint8_t[]>(m_rows.GetRowSize());
}

std::uint64_t ImageSliceMipFilter::Process() {
  const std::uint8_t* upper = m_rows.Next();
  if (!upper) return 0;
  const std::uint8_t* lower = nullptr;
  if (m_upper) {
    // A row of the reader is valid until its next call, so the first must be copied before the
    // second is fetched.
    upper = static_cast<std::uint8_t*>(std::memcpy(m_upper.get(), upper, m_rows.GetRowSize()));
    lower = m_rows.Next();
  }
  // Mean(a, a) is a, so a row without a partner keeps its values.
  if (!lower) lower = upper;
  if (m_halves_width) {
    HalveRows(upper, lower, m_width, m_channels, mp_buf_begin);
  } else {
    std::transform(upper, upper + BufSize(), lower, mp_buf_begin, Mean);
  }
  return BufSize();
}

}  // namespace flx::PDF::parallel_pipeline
