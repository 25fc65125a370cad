#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

#include "Common/Geometry/Geometry.h"
#include "Common/Geometry/Matrix2D.h"
#include "PDF/Render/PDFAGG/Coverage/CoverTable.h"
#include "PDF/Render/PDFAGG/Coverage/ICoverage.h"

namespace flx::PDF {
class Polylines;

// A small shape that is filled many times at different places, such as a glyph of running text. Its sides are
// cut into pieces of at most a pixel each way. Wherever such a piece lands, it touches two rows of three
// cells at most, and so four of them are computed at once, without a branch.
class KeptOutline {
public:
  // The matrix gives pixels. The time for each use grows with the shape's area, and a shape of
  // more than a thousand pixels across stays empty.
  KeptOutline(const Polylines& lines, const Common::Matrix2D& matrix);

  std::size_t byte_size() const { return sizeof(*this) + m_batches.size() * sizeof(Batch); }

private:
  friend class PlacedOutline;

  // Four pieces, each from its upper end, which is counted from m_corner.
  struct alignas(16) Batch {
    void Set(std::size_t i, Common::Point top, Common::Point step, bool is_downwards);

    float x[4], y[4], left[4], height[4];
    float x_per_y[4], abs_y_per_x[4], direction[4];
  };

  Common::Point m_corner, m_size;
  std::vector<Batch> m_batches;
};

// The coverage of a kept outline at an exact position, by the non-zero rule. Keeps its memory.
class PlacedOutline final : public ICoverage {
public:
  // Nothing is clipped.
  void Place(const KeptOutline& outline, Common::Point origin, const CoverTable& gamma);

  IntBox Rewind() override;
  bool NextRow(int min_y, CoverRow& row) override;

private:
  void AddPieces(const KeptOutline& outline, float shift_x, float shift_y);
  void SumCells();

  IntBox m_bounds;
  int m_stride = 0;
  std::vector<float> m_cells;  // as in a CellBand, and all zero between two shapes
  std::vector<std::uint8_t> m_covers;
  int m_next_row = 0;
  Span m_span{};
};

}  // namespace flx::PDF
