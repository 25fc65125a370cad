#pragma once
#include <cstdint>
#include <vector>

#include "Layout/Engine/ResultBox.h"
#include "Layout/Style/SimpleBoxBorder.h"

namespace flx::Layout {
class PaginationCtx;
class SimpleTable;
class SimpleTableCell;
class TempSimpleBox;

// The row at which the layout of a table stands, with what is left of its cells. A cell that reaches into
// further rows is placed with its last one, or when the page ends.
//
// Lengths count from the table's origin, at which requests stand too. Their room ends with the page.
class MutableTableRow {
public:
  // What stands on one page of a row, which can still grow.
  struct Placement {
    struct Cell {
      ResultBox content;
      std::int32_t left, top, width;
      // Of its content.
      std::int32_t bottom;
      // The cell's background without its lines.
      SimpleBoxBorder background;
      // How far the background reaches below those of the cells to the right and underneath. Where they only
      // touched, paper would shine through.
      Point overlap;
    };

    std::vector<Cell> cells;
    std::int32_t bottom = 0;
    // The row goes on elsewhere.
    bool is_split = false;
  };

  explicit MutableTableRow(const SimpleTable& table);

  // Whether there are rows left.
  bool IsValid() const;
  std::uint32_t GetIndex() const { return m_current_row; }
  // Of the outermost cells, from the table's origin.
  std::int32_t GetLeft() const { return m_column_starts.front(); }
  std::int32_t GetRight() const { return m_column_starts.back() - m_cell_spacing; }
  // Between the cells, and around them.
  std::int32_t GetCellSpacing() const { return m_cell_spacing; }

  // Another page, on which the cells of the one before go on at `top`.
  void BeginPage(std::int32_t top);
  // Places the row from `top` on. If that is all of it, the next row is the current one. False when the row
  // doesn't fit; then nothing has changed.
  bool PlaceContent(const PaginationCtx& request, std::int32_t top, ResultBox& result, Placement& row);
  // At the end of the page: places the cells that reach beyond its last row, which grows with them. Returns
  // whether all of them are finished.
  bool PlaceOpenCells(const PaginationCtx& request, ResultBox& result, Placement& row);
  // Gives the cells their height, and adds them to the result.
  static void FinishRow(const PaginationCtx& request, ResultBox& result, Placement& row);

  void KeepAlive() const;
  MutableTableRow Clone(const PaginationCtx& context) const;

private:
  struct Cell {
    const SimpleTableCell* cell;
    // With the content that is still to be placed.
    TempSimpleBox* box;
    // On this page.
    std::int32_t top;
  };
  enum Outcome { e_finished, e_continues, e_nothing_fits };

  static bool ReachesBeyond(const Cell& cell, std::uint32_t row);
  void PrepareRow(const PaginationCtx& context, std::int32_t top);
  void SetCellBorders(const SimpleTableCell& cell, SimpleBoxBorder& borders) const;
  void AddPlacedCell(const Cell& cell, ResultBox& content, std::int32_t left, std::int32_t bottom,
                     Placement& row) const;
  std::int32_t GetMinimalHeight() const;
  Outcome PlaceCell(const Cell& cell, const PaginationCtx& request, ResultBox& result, Placement& row) const;
  bool GiveUp(Placement& row, std::size_t open_count);

  const SimpleTable& m_table;
  std::int32_t m_cell_spacing;
  // And where one behind the last would start.
  std::vector<std::int32_t> m_column_starts;
  std::uint32_t m_current_row = 0;
  bool m_is_split = false;
  std::vector<Cell> m_cells;
};

}  // namespace flx::Layout
