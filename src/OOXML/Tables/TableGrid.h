#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include "OOXML/Schema/SchemaIds.h"

namespace flx::OOXML {

// A cell with the places that it covers.
struct GridCell {
  const CT::Tc* mp_element;
  // Of the cells that were merged into this one, the lowest: it has the lower border.
  const CT::Tc* mp_last_element;
  std::uint32_t column, column_span;
  std::uint32_t row_span = 1;
};

struct GridRow {
  const CT::Row* mp_element;
  // Those that begin in the row, from left to right.
  std::vector<GridCell> cells;
  // The row leaves out all columns before the first of these, and from the second on.
  std::uint32_t first_column = 0, end_column = 0;
};

// The rows and cells of a table, also those in content controls, and the widths of its columns. Deleted rows
// and those without cells are left out.
class TableGrid {
public:
  // In twips, as all widths here. Where neither the grid nor a cell tells a column's width, the table fills
  // the room. A grid that leaves no room for text tells nothing.
  TableGrid(const CT::Tbl& table, std::int32_t room);

  const std::vector<GridRow>& GetRows() const { return m_rows; }
  const std::vector<std::int32_t>& GetColumnWidths() const { return m_widths; }
  std::int32_t GetWidth(std::uint32_t column, std::uint32_t count) const;
  // Makes all columns narrower if the table is wider than that.
  void ShrinkTo(std::int32_t width);
  // Makes them wider if it is narrower.
  void StretchTo(std::int32_t width);
  // Whether there were more cells in a row than a table can have columns.
  bool HasLostCells() const { return m_has_lost_cells; }

private:
  // The cells that reach down to a row and may go on in the next, by their first column.
  using OpenMerges = std::map<std::uint32_t, GridCell*>;

  void AddRow(const CT::Row& element, OpenMerges& merges);
  // Which widths does the document mean? 0 for the columns that it leaves open.
  void FindMeantWidths(const CT::TblGrid* grid, std::int32_t room);
  void ReadGrid(const CT::TblGrid* grid);
  // For columns without a width, from cells that cover one column or several.
  void TakeWidthsOfCells(bool of_single_columns, std::int32_t room);
  void ForgetWidthsWithoutRoom();
  // Who gets the rest of the room? The columns that are still open.
  void ShareRest(std::int32_t room);
  std::int64_t CountOpenColumns() const;
  bool HasCellInOpenColumn() const;
  std::int64_t GetTotalWidth() const;
  void ScaleTo(std::int32_t width);

  std::vector<GridRow> m_rows;
  std::vector<std::int32_t> m_widths;
  bool m_has_lost_cells = false;
};

// None when the element says nothing, or leaves the width to the content. Percentages are those of the room.
std::optional<std::int32_t> DetermineWidth(const CT::TblWidth* width, std::int32_t room = 0);

}  // namespace flx::OOXML
