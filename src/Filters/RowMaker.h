/*
 * Produces bytes from a callback instead of an input filter: each Process call clears the buffer,
 * has the callback fill it with the next row and returns its size, or 0 after the last row.
 * MakeRows deduces the callback's type, so a lambda can be passed.
 */
#pragma once
#include <algorithm>
#include <cstdint>
#include <memory>
#include <span>
#include <utility>

#include "Filters/Filter.h"

namespace flx::Filters {

// Delivers the rows of a picture as a function makes them: fill(y, row), into zeros.
template <class Fill>
class RowMaker final : public BufFilter {
public:
  // The name isn't copied, so it must outlive the filter, as a string literal does.
  RowMaker(const char* name, std::uint64_t row_size, std::uint64_t row_count, Fill fill)
      : BufFilter(nullptr, row_size, true), mp_name(name), m_row_count(row_count), m_fill(std::move(fill)) {}

  const char* GetName() const override { return mp_name; }
  void Flush() override {}
  std::uint64_t Process() override {
    if (m_next_row == m_row_count) return 0;
    std::fill(mp_buf_begin, mp_buf_end, 0);
    m_fill(m_next_row++, std::span(mp_buf_begin, mp_buf_end));
    return BufSize();
  }

private:
  const char* mp_name;
  std::uint64_t m_row_count, m_next_row = 0;
  Fill m_fill;
};

template <class Fill>
std::unique_ptr<Filter> MakeRows(const char* name, std::uint64_t row_size, std::uint64_t row_count,
                                 Fill fill) {
  return std::make_unique<RowMaker<Fill>>(name, row_size, row_count, std::move(fill));
}

}  // namespace flx::Filters
