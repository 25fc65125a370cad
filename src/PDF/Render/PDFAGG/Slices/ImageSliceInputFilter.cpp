/*
 * Hands out the part of a decoded image that lies in a box, row by row, as a filter. Process asks
 * ReadRow for rows until one lies in the box. ReadRow adds the size limit, cancelling and error
 * messages, and WholeRowReader joins the pieces that the source delivers. Rows are lent without a
 * copy where possible, so each is valid only until the next is read.
 */
#include "PDF/Render/PDFAGG/Slices/ImageSliceInputFilter.h"

#include <cstring>
#include <utility>

#include "Common/Exception.h"
#include "Filters/IFallible.h"
#include "Filters/Raster/JPXDecode.h"

namespace flx::PDF::parallel_pipeline {
namespace {

constexpr std::uint64_t s_max_row_size = 64 << 20;
// A few bytes of nested filters can hold any number of samples. This many are a sheet of A0 at 1,600 dpi.
constexpr std::int64_t s_max_samples = std::int64_t{1} << 32;
// A row takes at least the time of this many.
constexpr std::int64_t s_row_overhead = 256;

// Rounds up to whole bytes: 10 pixels of 1 bit take 2. The left edge of the box is counted in the
// same way, so it has to begin a byte.
std::uint64_t CountBytes(const ImageSliceInputFilter::Layout& layout, std::uint64_t pixels) {
  return (pixels * layout.components * layout.bits_per_component + 7) / 8;
}

Filters::Filter& RequireSource(const std::shared_ptr<Filters::Filter>& m_source_filter) {
  FLX_CHECK(m_source_filter, "Image does not have any source data");
  return *m_source_filter;
}

}  // namespace

WholeRowReader::WholeRowReader(Filters::Filter& source, std::uint64_t row_size, std::uint8_t padding)
    : m_source(source), m_row_size(row_size), m_padding(padding) {
  if (row_size <= s_max_row_size) return;
  throw Common::BadAllocException("image render buffers != 0", __LINE__, "ParallelImagePipelineImpl", "",
                                  "Bad Allocation", static_cast<unsigned>(row_size));
}

const std::uint8_t* WholeRowReader::Next() {
  // The last row was lent straight from the source's buffer, so its bytes are consumed only now,
  // when the caller is done with them.
  if (m_lent_bytes > 0) m_source.Consume(std::exchange(m_lent_bytes, 0));
  std::size_t available = m_source.Size();
  if (available == 0) return nullptr;
  if (available >= m_row_size) {
    m_lent_bytes = m_row_size;
    return m_source.Begin();
  }
  if (!m_row) m_row = std::make_unique_for_overwrite<std::uint8_t[]>(m_row_size);
  std::size_t done = 0;
  // If a row has 100 bytes and the source holds 60 and then 80, this takes 60 and then 40, and the
  // other 40 remain for the next row.
  while (available > 0) {
    std::memcpy(&m_row[done], m_source.Begin(), available);
    m_source.Consume(available);
    done += available;
    available = done < m_row_size ? std::min<std::uint64_t>(m_source.Size(), m_row_size - done) : 0;
  }
  // Data that end within a row still give a row, with the padding in place of what is missing.
  std::memset(m_row.get() + done, m_padding, m_row_size - done);
  return m_row.get();
}

// The limit on rows depends on their width: with 4,000 pixels of 3 components a row counts as
// 12,256 samples, which allows about 350,000 rows.
ImageSliceInputFilter::ImageSliceInputFilter(std::shared_ptr<Filters::Filter> source, const Layout& layout,
                                             const IntBox& box, const std::atomic<bool>* cancel)
    : BufFilter(nullptr, 0, true),
      m_source_filter(std::move(source)),
      // What is missing looks like paper.
      m_rows(RequireSource(m_source_filter), CountBytes(layout, layout.width),
             layout.components == 4 ? 0 : 255),
      m_box(box),
      m_first_byte(CountBytes(layout, box.x1)),
      m_end_byte(CountBytes(layout, box.x2)),
      m_max_rows(s_max_samples / (std::int64_t{layout.width} * layout.components + s_row_overhead)),
      mp_cancel(cancel) {}

const std::uint8_t* ImageSliceInputFilter::ReadRow() {
  // Leaves m_error as it is, so cancelling looks like a plain end of the data.
  if (mp_cancel && mp_cancel->load(std::memory_order_relaxed)) return nullptr;
  try {
    FLX_CHECK(m_rows_read < m_max_rows, "The image is too large");
    const std::uint8_t* const row = m_rows.Next();
    // This decoder ends its rows where it fails, also for want of memory.
    const auto* const decoder =
        row ? nullptr : dynamic_cast<const Filters::JPXDecode*>(m_source_filter.get());
    FLX_CHECK(!decoder || !decoder->HasFailed(), "The image's data can't be decoded to their end");
    // Others that decode all rows at once have those that they could paint.
    if (m_rows_read == 0 && Filters::HasFailed(*m_source_filter))
      m_error = "The image's data can't be decoded to their end";
    return row;
  } catch (const Common::Exception& error) {
    // The failed checks above end up here as well, so they end the rows with a message and the
    // caller keeps those before.
    m_error = error.ToString();
    return nullptr;
  }
}

std::uint64_t ImageSliceInputFilter::Process() {
  while (m_rows_read < m_box.y2) {
    const std::uint8_t* const row = ReadRow();
    if (!row) {
      // Shortens the box to the rows that came, so that later calls return 0 without asking the
      // source again.
      m_box.y2 = m_rows_read;
    } else if (++m_rows_read > m_box.y1) {
      UseBuffer(const_cast<std::uint8_t*>(row) + m_first_byte, m_end_byte - m_first_byte);
      return BufSize();
    }
  }
  return 0;
}

}  // namespace flx::PDF::parallel_pipeline
