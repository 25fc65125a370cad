#pragma once
#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

#include "Filters/FilterReader.h"

namespace flx::Filters {

// Hands rows of pixels to an image library, which may read more of each than the input has. What is missing
// is 0.
class RowReader {
public:
  RowReader(FilterReader& input, int row_stride, std::size_t library_row_size)
      : m_input(input),
        m_row_stride(static_cast<std::size_t>(std::max(row_stride, 0))),
        m_row(std::max(m_row_stride, library_row_size)) {}

  std::span<std::uint8_t> Next() {
    const std::size_t size = m_input.Read({m_row.data(), m_row_stride});
    std::fill(m_row.begin() + static_cast<std::ptrdiff_t>(size), m_row.end(), std::uint8_t{0});
    return m_row;
  }

private:
  FilterReader& m_input;
  std::size_t m_row_stride;
  std::vector<std::uint8_t> m_row;
};

}  // namespace flx::Filters
