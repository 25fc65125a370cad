/*
 * Gives out the rows of a box from top to bottom, each as one span of full cover; Rewind must come
 * before the first NextRow.
 */
#pragma once
#include <algorithm>

#include "PDF/Render/PDFAGG/Coverage/ICoverage.h"

namespace flx::PDF {

// Covers whole pixels fully.
class BoxCoverage final : public ICoverage {
public:
  explicit BoxCoverage(const IntBox& box) : m_box(box.IsEmpty() ? IntBox{} : box) {}

  IntBox Rewind() override {
    m_next_row = m_box.y1;
    return m_box;
  }
  bool NextRow(int min_y, CoverRow& row) override {
    row = {std::max(m_next_row, min_y), {&m_span, 1}};
    m_next_row = row.y + 1;
    return row.y < m_box.y2;
  }

private:
  IntBox m_box;
  // Made from m_box, which therefore has to be declared first.
  Span m_span{m_box.x1, m_box.Width(), nullptr, 255};
  int m_next_row = 0;
};

}  // namespace flx::PDF
