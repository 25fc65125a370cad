/*
 * Serves one row per Process call by pointing the inherited buffer straight at the caller's
 * memory, so nothing is copied.
 */
#include "Filters/IO/StridedExtBufFilter.h"

namespace flx::Filters {

StridedExtBufFilter::StridedExtBufFilter(const std::uint8_t* data, std::uint64_t stride,
                                         std::uint64_t row_size, std::uint32_t rows)
    : BufFilter(nullptr, 0, true), mp_data(data), m_stride(stride), m_row_size(row_size), m_rows(rows) {}

std::uint64_t StridedExtBufFilter::Process() {
  if (m_next_row == m_rows) return 0;
  // Row n starts n * stride bytes in: with a stride of 8, row 2 is at byte 16.
  UseBuffer(const_cast<std::uint8_t*>(mp_data) + m_next_row++ * m_stride, m_row_size);
  return m_row_size;
}

void StridedExtBufFilter::ResetBuffer() {
  m_next_row = 0;
  BufFilter::ResetBuffer();
}

}  // namespace flx::Filters
