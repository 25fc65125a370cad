/*
 * Keeps a table as a grid of pointers, in which a cell stands at each place it covers, so that
 * lookups, spans and neighbours need no search through the children. A row finds room for a new
 * cell with FindPlace, creates it, and enters it with PlaceCell. AddRow carries cells that span
 * further down into the new row. Each grid row has m_column_count entries, with null for a free
 * place. Column widths and row heights are kept apart from the grid, and cells sum them over their
 * spans.
 */
#include "Layout/Model/SimpleTable.h"

#include <algorithm>
#include <numeric>

#include "Layout/Base/Dump.h"
#include "Layout/Base/LayoutException.h"

namespace flx::Layout {
namespace {

// Entries that don't exist count as 0. With 4 lengths, first 2 and count 3, the end is cut from 5
// to 4 and two lengths are summed. The sum has 64 bits, so that it can't overflow before CutLength
// gets it.
double SumLengths(const std::vector<std::int32_t>& lengths, std::uint32_t first, std::uint32_t count) {
  const std::size_t begin = std::min<std::size_t>(first, lengths.size());
  const std::size_t end = std::min<std::size_t>(begin + count, lengths.size());
  return ToPoints(
      CutLength(std::accumulate(lengths.begin() + begin, lengths.begin() + end, std::int64_t{0})));
}

void SetLength(std::vector<std::int32_t>& lengths, std::uint32_t index, double points) {
  // The list of widths can be shorter than the table has columns, so it grows here. The entries in
  // between become 0.
  if (index >= lengths.size()) lengths.resize(index + 1);
  lengths[index] = ToLayoutUnits(points);
}

// Whether the first range covers the second. Both are a start and a length.
bool Covers(std::uint32_t start, std::uint32_t count, std::uint32_t other_start, std::uint32_t other_count) {
  // Ends are exclusive: rows 0 to 2 (0, 3) cover rows 1 and 2 (1, 2), since 0 <= 1 and 3 >= 3.
  return start <= other_start && start + count >= other_start + other_count;
}

}  // namespace

SimpleTableCell::SimpleTableCell(iContentNode& row, SimpleTable& table, std::uint32_t column,
                                 std::uint32_t row_index, std::uint32_t column_span, std::uint32_t row_span)
    : SimpleBox(row),
      m_table(table),
      m_column(column),
      m_row(row_index),
      m_column_span(column_span),
      m_row_span(row_span) {
  SetVerticalScalability(BoxExpandToNeighbours);
}

// An open span is the largest number, so the minimum cuts it to the rows there are: begun in row 1
// of 4, it gives 3. The result grows as rows are added, until the span is finalized.
std::uint32_t SimpleTableCell::RowSpan() const { return std::min(m_row_span, m_table.NumRows() - m_row); }

double SimpleTableCell::GetWidth() const { return SumLengths(m_table.m_sizes.x, m_column, m_column_span); }
double SimpleTableCell::GetHeight() const { return SumLengths(m_table.m_sizes.y, m_row, RowSpan()); }
void SimpleTableCell::SetWidth(double points) { SetLength(m_table.m_sizes.x, m_column, points); }
void SimpleTableCell::SetHeight(double points) { SetLength(m_table.m_sizes.y, m_row, points); }

// Looks up the place beside the cell's first row or column, then checks that the cell found there
// spans the whole edge. If this cell covers rows 0 and 1, and the one to its right only row 0, the
// result is null.
const SimpleTableCell* SimpleTableCell::Neighbour(Direction d) const {
  // At the left and upper edge this wraps round to a place that no table has.
  const std::uint32_t column = d == eLeftDir    ? m_column - 1
                               : d == eRightDir ? m_column + m_column_span
                                                : m_column;
  const std::uint32_t row = d == eUpDir ? m_row - 1 : d == eDownDir ? m_row + RowSpan() : m_row;
  const SimpleTableCell* cell = m_table.Cell(column, row);
  if (!cell) return nullptr;
  const bool covers_edge = IsHorizontal(d)
                               ? Covers(cell->m_row, cell->RowSpan(), m_row, RowSpan())
                               : Covers(cell->m_column, cell->m_column_span, m_column, m_column_span);
  return covers_edge ? cell : nullptr;
}

void SimpleTableCell::FinalizeVMergedCell() { m_table.FinalizeVMergedCell(*this); }

void SimpleTableCell::Serialize(KeyValueSerializerBase& serializer) const {
  serializer.PutCString("Type", "iTableCell");
  PutBorders(serializer);
  SimpleBox::Serialize(serializer);
}

SimpleTableCell& SimpleTableRow::AddHMergedCell(std::uint32_t num) {
  FLX_CHECK_AS(LayoutAssertException, num > 0, "horizontal span must be at least 1");
  return AddCell(num, 1);
}

SimpleTableCell& SimpleTableRow::AddVMergedCell(std::uint32_t x_span, std::uint32_t y_span) {
  FLX_CHECK_AS(LayoutAssertException, x_span > 0 && y_span > 0, "x and y spans must be at least 1");
  return AddCell(x_span, y_span);
}

SimpleTableCell& SimpleTableRow::BeginVMergedCell(std::uint32_t x_span) {
  FLX_CHECK_AS(LayoutAssertException, x_span > 0, "x and y spans must be at least 1");
  return AddCell(x_span, SimpleTableCell::s_open_span);
}

// The place must be found first, because FindPlace also widens the grid that PlaceCell then writes
// to.
SimpleTableCell& SimpleTableRow::AddCell(std::uint32_t column_span, std::uint32_t row_span) {
  const std::uint32_t column = m_table.FindPlace(m_index, column_span, row_span);
  auto& cell = AddNew<SimpleTableCell>(m_table, column, m_index, column_span, row_span);
  m_table.PlaceCell(cell);
  return cell;
}

SimpleTableCell* SimpleTableRow::FinalizeVMergedCell(std::uint32_t column) {
  // The lookup is in the table's last row, whichever row this is called on. Any column that the
  // open cell covers will do.
  SimpleTableCell* cell = m_table.Cell(column, m_table.NumRows() - 1);
  if (!cell || cell->m_row_span != SimpleTableCell::s_open_span) return nullptr;
  cell->FinalizeVMergedCell();
  return cell;
}

const SimpleTableCell* SimpleTableRow::Cell(std::uint32_t column) const {
  return m_table.Cell(column, m_index);
}
SimpleTableCell* SimpleTableRow::Cell(std::uint32_t column) { return m_table.Cell(column, m_index); }

// Counts places covered from above as well as the row's own cells. A gap ends the count: with
// columns 0 and 2 covered, the result is 1, and the next cell goes to column 1.
std::uint32_t SimpleTableRow::NumColumns() const {
  const auto& cells = m_table.m_cell_array[m_index];
  return static_cast<std::uint32_t>(std::find(cells.begin(), cells.end(), nullptr) - cells.begin());
}

void SimpleTableRow::SetNumColumns(std::uint32_t count) {
  while (NumColumns() < count) AddCell();
}

void SimpleTableRow::Serialize(KeyValueSerializerBase& serializer) const {
  // This can be more than the number of children, as cells that began in earlier rows or span
  // several columns count by the columns they cover.
  serializer.PutCString("Type", "iTableRow").PutUInt("NumColumns", NumColumns());
  PutBorders(serializer);
  SerializeChildren(serializer);
}

SimpleTable::SimpleTable(iContentNode& parent, SimpleParagraphStyle& default_cell_style)
    : iContentNode(&parent), m_default_cell_style(default_cell_style) {}

SimpleTableRow& SimpleTable::AddRow() {
  const std::uint32_t index = NumRows();
  std::vector<SimpleTableCell*> cells(m_column_count);
  if (index > 0) {
    // Cells that reach into the new row.
    for (std::uint32_t column = 0; column < m_column_count; ++column) {
      SimpleTableCell* above = m_cell_array.back()[column];
      // The difference is the number of rows the cell has covered so far. A cell begun in row 1
      // with a span of 3 enters row 3, as 3 > 2, but not row 4, as 3 > 3 fails.
      if (above && above->m_row_span > index - above->m_row) cells[column] = above;
    }
  }
  auto& row = AddNew<SimpleTableRow>(*this, index);
  m_rows.push_back(&row);
  m_cell_array.push_back(std::move(cells));
  // Only grows, so each row has a height, which is 0 until it is set.
  if (m_sizes.y.size() < m_rows.size()) m_sizes.y.resize(m_rows.size());
  return row;
}

const SimpleTableRow* SimpleTable::Row(std::uint32_t index) const {
  return index < m_rows.size() ? m_rows[index] : nullptr;
}
SimpleTableRow* SimpleTable::Row(std::uint32_t index) {
  return index < m_rows.size() ? m_rows[index] : nullptr;
}

// Indexes outside the grid give null, like free places. Neighbour depends on this at the table's
// edges.
const SimpleTableCell* SimpleTable::Cell(std::uint32_t column, std::uint32_t row) const {
  return column < m_column_count && row < m_cell_array.size() ? m_cell_array[row][column] : nullptr;
}
SimpleTableCell* SimpleTable::Cell(std::uint32_t column, std::uint32_t row) {
  return const_cast<SimpleTableCell*>(std::as_const(*this).Cell(column, row));
}

void SimpleTable::SetNumColumns(std::uint32_t count) {
  FLX_CHECK_AS(LayoutException, count <= s_max_columns, "The table has too many columns");
  if (count > m_column_count) {
    // All rows grow together with the count, since Cell checks a column only against
    // m_column_count.
    for (auto& cells : m_cell_array) cells.resize(count);
    m_column_count = count;
  }
  // This also shrinks. With 5 columns and a count of 3, the grid keeps 5 but only 3 widths remain,
  // and ColumnWidth(4) then fails its check.
  m_sizes.x.resize(count);
}

void SimpleTable::SetNumRows(std::uint32_t count) {
  while (NumRows() < count) AddRow();
}

// Only an unbroken series from the top counts: head, head, body, head gives 2.
std::uint32_t SimpleTable::NumHeadRows() const {
  const auto end = std::find_if(m_rows.begin(), m_rows.end(), [](auto* row) { return !row->IsHead(); });
  return end == m_rows.end() ? 0 : static_cast<std::uint32_t>(end - m_rows.begin());
}

double SimpleTable::ColumnWidth(std::uint32_t column_index) const {
  FLX_CHECK_AS(LayoutAssertException, column_index < m_sizes.x.size(),
               "Cannot get column width. Outside of range");
  return ToPoints(m_sizes.x[column_index]);
}

void SimpleTable::SetColumnWidth(std::uint32_t column_index, double points) {
  FLX_CHECK_AS(LayoutAssertException, column_index < m_sizes.x.size(),
               "Cannot set column width Outside of range");
  m_sizes.x[column_index] = ToLayoutUnits(points);
}

double SimpleTable::RowHeight(std::uint32_t row_index) const {
  FLX_CHECK_AS(LayoutAssertException, row_index < m_sizes.y.size(), "Cannot get row height. Outside of range");
  return ToPoints(m_sizes.y[row_index]);
}

void SimpleTable::SetRowHeight(std::uint32_t row_index, double points) {
  FLX_CHECK_AS(LayoutAssertException, row_index < m_sizes.y.size(), "Cannot set row height. Outside of range");
  m_sizes.y[row_index] = ToLayoutUnits(points);
}

// Begins at the row's first free column. All checks come before the grid is widened, so a refused
// cell leaves the table as it was.
std::uint32_t SimpleTable::FindPlace(std::uint32_t row_index, std::uint32_t column_span,
                                     std::uint32_t row_span) {
  const std::uint32_t column = m_rows[row_index]->NumColumns();
  // Subtracting from the limit avoids the overflow that column + column_span could have with a
  // huge span.
  FLX_CHECK_AS(LayoutException, column_span <= s_max_columns - column, "The table has too many columns");
  const std::uint32_t end = column + column_span;
  // The span is cut to the existing rows before it is added, so an open span can't overflow. Rows
  // that come later are left to AddRow.
  const std::uint32_t last_row = row_index + std::min(row_span, NumRows() - row_index) - 1;
  for (std::uint32_t row = row_index; row <= last_row; ++row) {
    const auto& cells = m_cell_array[row];
    // Columns beyond the present grid are free by definition, so only the part inside it is
    // searched. At column 2 with a span of 3 in a table of 4, columns 2 and 3 are checked, and the
    // table then grows to 5.
    const auto last = cells.begin() + std::min(end, m_column_count);
    const bool is_free = std::all_of(cells.begin() + column, last, [](const auto* cell) { return !cell; });
    FLX_CHECK_WITH_TEXT(LayoutAssertException, is_free, "m_cell_array.at(i, row_index).m_status.Empty()",
                        "horizontal span interferes with existing vertical table span");
  }
  if (end > m_column_count) SetNumColumns(end);
  return column;
}

// Needs the room that FindPlace made. Only existing rows are filled: a cell with a row span of 3
// in the last row is entered once here, and twice more by AddRow.
void SimpleTable::PlaceCell(SimpleTableCell& cell) {
  for (std::uint32_t row = cell.m_row; row < cell.m_row + cell.RowSpan(); ++row) {
    std::fill_n(m_cell_array[row].begin() + cell.m_column, cell.m_column_span, &cell);
  }
}

// Fixes the span at the rows reached so far, so that AddRow no longer carries the cell on. The
// grid already matches and needs no change.
void SimpleTable::FinalizeVMergedCell(SimpleTableCell& cell) { cell.m_row_span = cell.RowSpan(); }

void SimpleTable::Serialize(KeyValueSerializerBase& serializer) const {
  serializer.PutCString("Type", "iTable");
  PutObject(serializer, "DefaultCellStyle", m_default_cell_style);
  // The getters convert from layout units, so these lengths are written in points.
  serializer.PutDouble("SpaceBefore", SpaceBefore())
      .PutDouble("SpaceAfter", SpaceAfter())
      .PutDouble("CellSpacing", CellSpacing())
      .PutDouble("LeftIndent", LeftIndent())
      .PutUInt("NumColumns", NumColumns())
      .PutUInt("NumRows", NumRows());
  PutBorders(serializer);
  serializer.PutCString("HorizontalAlignment", GetName(m_horizontal_alignment));
  SerializeChildren(serializer);
}

}  // namespace flx::Layout
