/*
 * Keeps, for each row of cells on a page, the sorted runs where text may not stand. Reset fixes
 * the size in cells, and Add, which clips to that size, needs it first. Add turns a shape's
 * coverage into runs widened by the distances and merges them into the rows. The two queries then
 * read the rows for a rectangle in layout units. Runs enter a row through Cover alone, so they
 * neither overlap nor touch, and both the queries and the comparisons of rows rely on that.
 */
#include "Layout/Floats/FloatRaster.h"

#include <algorithm>

#include "Common/Geometry/Geometry.h"
#include "PDF/Base/Rect.h"
#include "PDF/Render/PDFAGG/Coverage/ICoverage.h"

namespace flx::Layout {
namespace {

constexpr std::int32_t s_cell_size = 40;

// The whole cells of a stretch, or that in which it begins. A float also covers the cells that it only
// touches, so what ends where a float begins must not ask for the last one.
FloatRaster::Run ToCells(std::int32_t start, std::int32_t length) {
  // Rounds the start up and the end down: 50 with length 100 gives the one whole cell {2, 3}.
  // Length 20 would give {2, 1}, so the cell of the start is taken instead, {1, 2}.
  const FloatRaster::Run cells = {(start + s_cell_size - 1) / s_cell_size, (start + length) / s_cell_size};
  if (cells.start < cells.end) return cells;
  return {start / s_cell_size, start / s_cell_size + 1};
}

// The ends of a span can be empty.
FloatRaster::Run GetTouchedCells(const PDF::Span& span) {
  FloatRaster::Run run = {span.x, span.x + span.len};
  // Without a list, one value holds for the whole span. With one, only zeros at the ends are cut
  // off, and those in between stay covered.
  if (!span.covers) return span.cover > 0 ? run : FloatRaster::Run();
  while (run.start < run.end && span.covers[run.start - span.x] == 0) ++run.start;
  while (run.start < run.end && span.covers[run.end - 1 - span.x] == 0) --run.end;
  return run;
}

}  // namespace

void FloatRaster::Reset(Point page_size) {
  // One more cell takes in the remainder that the division drops.
  m_size = {page_size.x / s_cell_size + 1, page_size.y / s_cell_size + 1};
  m_rows.clear();
}

PDF::Rect FloatRaster::GetBounds() const { return PDF::Rect(0, 0, m_size.x, m_size.y); }

void FloatRaster::Cover(Row& row, Run run) {
  // Finds the first run that ends at or after the new start, so touching runs merge too: {5, 8}
  // added to {2, 5} and {8, 9} leaves {2, 9}.
  const auto first = std::lower_bound(row.begin(), row.end(), run.start,
                                      [](const Run& other, std::int32_t start) { return other.end < start; });
  auto last = first;
  for (; last != row.end() && last->start <= run.end; ++last) {
    run = {std::min(run.start, last->start), std::max(run.end, last->end)};
  }
  row.insert(row.erase(first, last), run);
}

// Each row also covers what the rows before it do. The steps double, so a large distance costs little more.
void FloatRaster::Spread(std::vector<Row>& rows, std::int32_t distance, bool is_downwards) {
  const auto row_at = [&](std::size_t i) -> Row& { return rows[is_downwards ? rows.size() - 1 - i : i]; };
  for (std::int32_t done = 0; done < distance;) {
    // A step of at most one more than what is done leaves no gaps. A distance of 10 takes steps of
    // 1, 2, 4 and 3.
    const std::int32_t step = std::min(done + 1, distance - done);
    // The source row lies ahead of the one being changed, so this pass hasn't touched it yet. In
    // the other order, coverage would travel too far.
    for (std::size_t i = 0; i + step < rows.size(); ++i) {
      if (row_at(i) == row_at(i + step)) continue;
      for (const Run& run : row_at(i + step)) Cover(row_at(i), run);
    }
    done += step;
  }
}

Rect FloatRaster::Add(PDF::ICoverage& shape, const PerSide<std::int32_t>& distances) {
  const PDF::IntBox box = shape.Rewind();
  if (box.IsEmpty()) return {};
  // Rounds down to whole cells, so 100 becomes 2, and a negative distance counts as 0.
  const auto cells = [&](Direction side) {
    return std::clamp(distances[side] / s_cell_size, 0, std::max(m_size.x, m_size.y));
  };
  const std::int32_t top = std::max(box.y1 - cells(eUpDir), 0);
  const std::int32_t bottom = std::min(box.y2 + cells(eDownDir), m_size.y);
  if (top >= bottom) return {};

  std::vector<Row> rows(bottom - top);
  Run bounds = {m_size.x, 0};
  PDF::CoverRow row;
  for (std::int32_t y = box.y1; shape.NextRow(y, row); y = row.y + 1) {
    if (row.y < top || row.y >= bottom) continue;
    for (const PDF::Span& span : row.spans) {
      const Run touched = GetTouchedCells(span);
      if (touched.start >= touched.end) continue;
      const Run run = {std::max(touched.start - cells(eLeftDir), 0),
                       std::min(touched.end + cells(eRightDir), m_size.x)};
      Cover(rows[row.y - top], run);
      bounds = {std::min(bounds.start, run.start), std::max(bounds.end, run.end)};
    }
  }
  // The bounds started out inverted and stay so if no run came. Leaving here keeps m_rows, and so
  // IsEmpty, as it was.
  if (bounds.start >= bounds.end) return {};
  // The runs already include the sideways distances, so the corners are filled as well.
  Spread(rows, cells(eUpDir), false);
  Spread(rows, cells(eDownDir), true);

  if (m_rows.size() < static_cast<std::size_t>(bottom)) m_rows.resize(bottom);
  for (std::int32_t y = top; y < bottom; ++y) {
    for (const Run& run : rows[y - top]) Cover(m_rows[y], run);
  }
  return {bounds.start * s_cell_size, top * s_cell_size, (bounds.end - bounds.start) * s_cell_size,
          (bottom - top) * s_cell_size};
}

std::vector<FloatRaster::Run> FloatRaster::GetFreeRuns(const Rect& rect) const {
  const Run all = {rect.x, rect.x + rect.width};
  const Run cells = ToCells(rect.x, rect.width), rows = ToCells(rect.y, rect.height);
  const std::int32_t top = std::max(rows.start, 0);
  const std::int32_t bottom = std::min(rows.end, static_cast<std::int32_t>(m_rows.size()));
  Row covered;
  for (std::int32_t y = top; y < bottom; ++y) {
    if (y > top && m_rows[y] == m_rows[y - 1]) continue;
    for (const Run& run : m_rows[y]) {
      // Runs go in at full length and may stick out of the rectangle.
      if (run.end > cells.start && run.start < cells.end) Cover(covered, run);
    }
  }
  if (covered.empty()) return {all};

  std::vector<Run> free;
  std::int32_t start = all.start;
  for (const Run& run : covered) {
    // With x 50, width 200 and cell 3 covered, this gives {50, 120}, and the rest after the loop
    // is {160, 250}. If all is covered, the list stays empty.
    if (run.start * s_cell_size > start) free.push_back({start, run.start * s_cell_size});
    start = std::max(start, run.end * s_cell_size);
  }
  if (start < all.end) free.push_back({start, all.end});
  return free;
}

std::int32_t FloatRaster::GetBlockedHeight(const Rect& rect) const {
  const Run cells = ToCells(rect.x, rect.width), rows = ToCells(rect.y, rect.height);
  const auto is_blocked = [&](const Row& row) {
    // One run has to hold all the cells. That is enough, since Cover joins neighbours.
    return std::any_of(row.begin(), row.end(),
                       [&](const Run& run) { return run.start <= cells.start && run.end >= cells.end; });
  };
  const std::int32_t row_count = static_cast<std::int32_t>(m_rows.size());
  std::int32_t y = std::max(rows.start, 0);
  while (y < std::min(rows.end, row_count) && !is_blocked(m_rows[y])) ++y;
  if (y >= std::min(rows.end, row_count)) return 0;
  while (y < row_count && is_blocked(m_rows[y])) ++y;
  // The blocked rows may go on below the rectangle. With y 100, height 80 and rows 3 to 6 blocked,
  // y ends at 7 and the result is 180.
  return y * s_cell_size - rect.y;
}

}  // namespace flx::Layout
