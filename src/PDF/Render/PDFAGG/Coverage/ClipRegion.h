#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

#include "PDF/Render/PDFAGG/Coverage/ICoverage.h"

namespace flx::PDF {

// A shape's coverage, kept as runs. It never changes, so any number of readers can share it.
class ClipRegion {
public:
  explicit ClipRegion(ICoverage& shape);
  ClipRegion(const ClipRegion&) = delete;
  ClipRegion& operator=(const ClipRegion&) = delete;

  // The box around the covered pixels.
  const IntBox& bounds() const { return m_bounds; }
  // True when all pixels of the bounds are fully covered.
  bool IsRectangle() const;
  // Without spans where the region has none.
  CoverRow FindRow(int y) const;
  // What the runs would take when written out: 12 bytes a row, 8 a span, and the covers.
  std::size_t byte_size() const;
  std::size_t GetMemorySize() const { return m_spans.size() * sizeof(Span) + m_covers.size(); }

private:
  void AddRow(const CoverRow& row);
  void AddCovers(const Span& span);
  void AddSolid(int x, int len, std::uint8_t cover);

  IntBox m_bounds;
  std::vector<std::size_t> m_row_starts;  // in m_spans, for each row of the bounds and the one below
  std::vector<Span> m_spans;
  std::vector<std::uint8_t> m_covers;
};

class RegionReader final : public ICoverage {
public:
  explicit RegionReader(const ClipRegion& region) : m_region(region) {}

  IntBox Rewind() override;
  bool NextRow(int min_y, CoverRow& row) override;

private:
  const ClipRegion& m_region;
  int m_next_row = 0;
};

}  // namespace flx::PDF
