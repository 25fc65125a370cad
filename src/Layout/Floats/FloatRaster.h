#pragma once
#include <cstdint>
#include <vector>

#include "Layout/Base/Units.h"

namespace flx::PDF {
class ICoverage;
class Rect;
}  // namespace flx::PDF

namespace flx::Layout {

// Which cells of a page floats keep free of text. A cell is a square point.
class FloatRaster {
public:
  // Cells of a row, without the one at `end`.
  struct Run {
    std::int32_t start = 0, end = 0;
    bool operator==(const Run&) const = default;
  };

  // The size is in layout units.
  void Reset(Point page_size);
  bool IsEmpty() const { return m_rows.empty(); }
  // In cells.
  PDF::Rect GetBounds() const;

  // Covers every cell that the shape touches, and those in the distance around it. Distances, and the bounds
  // of all this that come back, are in layout units.
  Rect Add(PDF::ICoverage& shape, const PerSide<std::int32_t>& distances);
  // The free parts of the rectangle's width, as runs of layout units. One that is free throughout comes back
  // as it is.
  std::vector<Run> GetFreeRuns(const Rect& rect) const;
  // From the rectangle's top to where the rows end that leave nothing of its width. 0 without such rows.
  std::int32_t GetBlockedHeight(const Rect& rect) const;

private:
  using Row = std::vector<Run>;

  static void Cover(Row& row, Run run);
  static void Spread(std::vector<Row>& rows, std::int32_t distance, bool is_downwards);

  Point m_size;
  // From the top of the page, as far as something is covered.
  std::vector<Row> m_rows;
};

}  // namespace flx::Layout
