/*
 * Turns a JBIG2 stream into the rows of an image in one go. Process joins the shared segments and
 * the stream's own, and DecodePage lets a page decoder read them and copies the page into the
 * buffer. The size is the constructor's, so a page of another size is cropped or padded with
 * white.
 */
#include "Filters/Bilevel/JBIG2Decode.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "Common/Exception.h"
#include "Filters/Bilevel/JBIG2PageDecoder.h"
#include "Filters/FilterReader.h"

namespace flx::Filters {

namespace {

void AppendAll(Filter& filter, std::vector<std::uint8_t>& data) {
  FilterReader reader(filter);
  std::vector<std::uint8_t> bytes;
  reader.ReadAll(bytes);
  reader.ConsumeWindow();
  data.insert(data.end(), bytes.begin(), bytes.end());
}

}  // namespace

JBIG2Decode::JBIG2Decode(std::unique_ptr<Filter> attached, std::unique_ptr<Filter> JBIG2Globals,
                         std::uint32_t width, std::uint32_t height)
    : BufFilter(std::move(attached), 0, true),
      m_globals(std::move(JBIG2Globals)),
      m_width(width),
      m_height(height) {}

JBIG2Decode::~JBIG2Decode() = default;

std::uint64_t JBIG2Decode::Process() {
  if (m_decoded) return 0;
  // Set before any work, so that a call after a failure returns 0 and doesn't decode again.
  m_decoded = true;
  std::vector<std::uint8_t> data;
  // The globals go first, since a segment can refer only to results that are already there.
  if (m_globals) {
    AppendAll(*m_globals, data);
    FlushFilterChain(*m_globals);
    m_globals.reset();
  }
  if (Filter* attached = GetAttachedFilter()) AppendAll(*attached, data);
  const bool m_dec_ok = DecodePage(data);
  FLX_CHECK(m_dec_ok, "An error occurred while decoding JBIG2 stream");
  return BufSize();
}

bool JBIG2Decode::DecodePage(std::span<const std::uint8_t> data) {
  constexpr std::uint64_t max_size = std::uint64_t{1} << 30;
  const std::uint64_t stride = (std::uint64_t{m_width} + 7) / 8;
  const std::uint64_t size = stride * m_height;
  if (size == 0 || size > max_size) return false;
  try {
    JBIG2::PageDecoder decoder(size, data, *this);
    const JBIG2::Bitmap* page = decoder.Decode();
    if (!page) return false;
    m_has_failed = decoder.HasFailed();
    AllocateBuffer(size);
    std::fill_n(mp_buf_begin, size, 0xFF);
    const std::uint64_t row_size = std::min(stride, (static_cast<std::uint64_t>(page->Width()) + 7) / 8);
    const std::int64_t row_count = std::min<std::int64_t>(m_height, page->Height());
    for (std::int64_t y = 0; y < row_count; ++y) {
      const std::span<std::uint8_t> row(mp_buf_begin + static_cast<std::uint64_t>(y) * stride, row_size);
      page->GetRowBytes(y, row);
      // JBIG2 has black as 1, the output as 0.
      for (std::uint8_t& byte : row) byte = ~byte;
      // Bits past the width become white: for a width of 10, 0xFF >> 2 sets the low six bits of
      // the second byte.
      if (m_width % 8 != 0 && row_size == stride) row.back() |= 0xFF >> m_width % 8;
    }
    return true;
  } catch (const Common::Exception&) {
    return false;
  }
}

}  // namespace flx::Filters
