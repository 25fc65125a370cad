#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include "PDF/Render/PDFAGG/Coverage/CoverTable.h"
#include "PDF/Render/PDFAGG/Coverage/ICoverage.h"

namespace flx::PDF {

enum class FillRule { e_non_zero, e_even_odd };

// A line of a polygon in 1/256 pixel.
struct Edge {
  enum { e_shift = 8, e_one = 1 << e_shift };
  int x1, y1, x2, y2;
};

// A few rows of the rasterizer's work. Each cell holds by how much the covered area changes from the pixel
// to its left, so a running sum gives the coverage, and only cells that an edge has touched are looked at.
class CellBand {
public:
  enum { e_rows = 32 };

  // Readies the band for a shape within the columns of the box.
  void Reset(const IntBox& bounds, FillRule rule, const CoverTable& table);
  // Drops the rows that weren't swept, and takes up to e_rows new ones.
  void MoveTo(int top, int bottom);
  int bottom() const { return m_bottom; }

  // Takes what lies within the band's rows.
  void Add(std::span<const Edge> edges);
  // Several times as fast: within each row, an edge counts as upright where it crosses the row's middle.
  void AddAsSteps(std::span<const Edge> edges);
  // The row's coverage. Rows are swept downwards, each once at most.
  std::span<const Span> Sweep(int y);

private:
  template <bool mark_groups>
  class EdgeWalker;

  void DropRowsAbove(int y);
  std::span<const Span> SweepRow(int index);
  std::span<const Span> SweepMarkedGroups(std::uint32_t* cells, std::uint64_t* marks);
  Span SweepCells(std::uint32_t* cells, int from, int to, std::uint32_t& sum);
  std::uint8_t CoverOf(std::uint32_t sum) const;

  int m_left = 0, m_width = 0;
  int m_top = 0, m_bottom = 0, m_unswept = 0;
  FillRule m_rule = FillRule::e_non_zero;
  const CoverTable* mp_table = nullptr;

  // Sweeping puts cells and marks back to zero, so no shape has to clear them.
  std::vector<std::uint32_t> m_cells;
  std::vector<std::uint64_t> m_marks;  // a bit for each group of four cells
  std::size_t m_cells_per_row = 0;
  std::size_t m_marks_per_row = 0;  // 0 for a narrow shape, whose rows are swept whole
  std::vector<std::uint8_t> m_covers;
  std::vector<Span> m_spans;
};

}  // namespace flx::PDF
