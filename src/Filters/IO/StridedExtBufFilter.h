#pragma once
#include "Filters/Filter.h"

namespace flx::Filters {

// Reads the caller's rows in place, without the padding between them. They must outlive the filter.
class StridedExtBufFilter final : public BufFilter {
public:
  StridedExtBufFilter(const std::uint8_t* data, std::uint64_t stride, std::uint64_t row_size,
                      std::uint32_t rows);

  const char* GetName() const override { return "StrideExtBufFilter"; }
  void Flush() override {}
  std::uint64_t Process() override;
  // Starts again at the first row.
  void ResetBuffer() override;

private:
  const std::uint8_t* mp_data;
  std::uint64_t m_stride, m_row_size;
  std::uint32_t m_rows, m_next_row = 0;
};

}  // namespace flx::Filters
