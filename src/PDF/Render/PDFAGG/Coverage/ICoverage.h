#pragma once
#include <cstdint>
#include <span>

#include "PDF/Render/PDFAGG/Pixels/IntBox.h"

namespace flx::PDF {

// A run of pixels and how much of each a shape covers, from 0 to 255. Without `covers`, all have `cover`.
struct Span {
  int x, len;
  const std::uint8_t* covers;
  std::uint8_t cover;
};

// The length is 0 or less when nothing is left.
inline Span CutToColumns(const Span& span, const IntBox& box) {
  const int x = std::max(span.x, box.x1), len = std::min(span.x + span.len, box.x2) - x;
  return {x, len, span.covers && len > 0 ? span.covers + (x - span.x) : nullptr, span.cover};
}

// The spans of one row, from left to right. They stay valid until the next row is asked for.
struct CoverRow {
  int y = 0;
  std::span<const Span> spans;
};

// A shape as rows of coverage, read with rising y.
class ICoverage {
public:
  // Starts again before the first row. No span lies outside the returned box.
  virtual IntBox Rewind() = 0;
  // The next row with y >= min_y; false after the last.
  virtual bool NextRow(int min_y, CoverRow& row) = 0;

protected:
  ~ICoverage() = default;
};

}  // namespace flx::PDF
