#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include "PDF/Render/PDFAGG/Coverage/ICoverage.h"

namespace flx::PDF {

enum ClipOp {
  sbool_or,
  sbool_and,
  sbool_xor,
  sbool_xor_saddle,
  sbool_xor_abs_diff,
  sbool_a_minus_b,
  sbool_b_minus_a
};

// Two different shapes as one. Rows that can't be part of the result are never asked for.
class Combination final : public ICoverage {
public:
  Combination() = default;
  Combination(ClipOp op, ICoverage& a, ICoverage& b) { Reset(op, a, b); }
  // Takes other shapes and keeps the memory.
  void Reset(ClipOp op, ICoverage& a, ICoverage& b);

  IntBox Rewind() override;
  bool NextRow(int min_y, CoverRow& row) override;

private:
  struct Operation;

  struct Source {
    // Moves to the first row from y on, unless it is there already.
    void Seek(int y);

    ICoverage* shape = nullptr;
    CoverRow row;  // y is INT_MAX after the last
  };

  int SeekRow(int y);
  std::span<const Span> Combine(std::span<const Span> a, std::span<const Span> b);
  void AddOverlap(const Span& a, const Span& b);

  const Operation* mp_operation = nullptr;
  Source m_a, m_b;
  IntBox m_bounds;
  int m_next_row = 0;
  std::vector<Span> m_spans;
  std::vector<std::uint8_t> m_covers;
};

}  // namespace flx::PDF
