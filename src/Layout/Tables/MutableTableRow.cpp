/*
 * Places the cells of one table row at a time and moves on to the next row when all that end in it
 * are finished. m_cells holds the cells in progress: those spanning from earlier rows come first,
 * then the current row's own. A cell is placed in the last row it covers, or by PlaceOpenCells
 * when the page ends before that. Both collect cells in a Placement, and FinishRow stretches them
 * to the common height and adds them to the result. If a row is split, m_is_split keeps it current
 * for the next page.
 */
#include "Layout/Tables/MutableTableRow.h"

#include <algorithm>
#include <utility>

#include "Layout/Boxes/TempSimpleBox.h"
#include "Layout/Floats/FloatManager.h"
#include "Layout/Model/SimpleTable.h"

namespace flx::Layout {

MutableTableRow::MutableTableRow(const SimpleTable& table)
    : m_table(table), m_cell_spacing(std::max(ToLayoutUnits(table.CellSpacing()), 0)) {
  // Where the table is centred or stands at the end, its indent means nothing.
  const bool is_indented = table.HorizontalAlignment() == AlignmentBegin;
  std::int32_t start = m_cell_spacing + (is_indented ? ToLayoutUnits(table.LeftIndent()) : 0);
  // There is one start more than columns, for the right end. With a spacing of 20, no indent and
  // widths of 1000 and 500, the starts are 20, 1040 and 1560. A column without a width gets 0.
  m_column_starts.reserve(table.NumColumns() + 1);
  const std::span<const std::int32_t> widths = table.GetColumnWidths();
  for (std::uint32_t column = 0; column < table.NumColumns(); ++column) {
    m_column_starts.push_back(start);
    const std::int32_t width = column < widths.size() ? std::max(widths[column], 0) : 0;
    start = CutLength(start + width + m_cell_spacing);
  }
  m_column_starts.push_back(start);
}

bool MutableTableRow::ReachesBeyond(const Cell& cell, std::uint32_t row) {
  // A cell in row 2 with a span of 3 covers rows 2 to 4: it reaches beyond row 3, as 5 > 4, but
  // not beyond row 4.
  return cell.cell->GetRow() + cell.cell->RowSpan() > row + 1;
}

bool MutableTableRow::IsValid() const { return m_current_row < m_table.NumRows(); }

void MutableTableRow::BeginPage(std::int32_t top) {
  // Open cells go on from the top of the new page, no longer from where they began on the last
  // one.
  for (Cell& cell : m_cells) cell.top = top;
}

void MutableTableRow::KeepAlive() const {
  for (const Cell& cell : m_cells) iMutableElement::KeepSingleAlive(cell.box);
}

MutableTableRow MutableTableRow::Clone(const PaginationCtx& context) const {
  MutableTableRow clone = *this;
  // Copying the vector copies only pointers. Without boxes of its own, the clone would advance the
  // content of the original.
  for (Cell& cell : clone.m_cells) cell.box = &cell.box->Clone(context);
  return clone;
}

void MutableTableRow::PrepareRow(const PaginationCtx& context, std::int32_t top) {
  for (std::uint32_t column = 0, end = 0; column < m_table.NumColumns(); column = end) {
    const SimpleTableCell* const cell = m_table.Cell(column, m_current_row);
    end = cell ? cell->GetColumn() + cell->ColumnSpan() : column + 1;
    // A cell that spans from an earlier row is in m_cells already and mustn't be added twice.
    if (!cell || cell->GetRow() != m_current_row) continue;

    // The grid gives the width, and the row the height.
    BoxProperties properties = cell->GetProperties();
    // The next column's start less one spacing is the cell's right edge. In a table with starts
    // 20, 1040 and 1560 and a spacing of 20, a cell over both columns is 1560 - 20 - 20 = 1520
    // wide, which includes the gap between them.
    properties.size = {0, 0, m_column_starts[end] - m_cell_spacing - m_column_starts[column], 0};
    properties.margins = {};
    properties.scalability = {BoxSizeFixed, BoxExpandToNeighbours};
    auto& box = context.Make<TempSimpleBox>(properties, cell->GetBorders(), cell->Children());
    SetCellBorders(*cell, box.Borders());
    // It would cover the lines of the cells before.
    box.Borders().SetBackground(0);
    m_cells.push_back({cell, &box, top});
  }
}

// At the table's edges its own borders stand in for those that the cell doesn't have.
void MutableTableRow::SetCellBorders(const SimpleTableCell& cell, SimpleBoxBorder& borders) const {
  const SimpleBoxBorder* const table_borders = m_table.GetBorders();
  if (!table_borders) return;
  // Spans count: in a table of three columns, a cell in column 1 that spans two is at the right
  // edge.
  const PerSide<bool> is_at_edge = {cell.GetColumn() == 0, cell.GetRow() == 0,
                                    cell.GetColumn() + cell.ColumnSpan() == m_table.NumColumns(),
                                    cell.GetRow() + cell.RowSpan() == m_table.NumRows()};
  for (const Direction side : s_all_sides) {
    if (is_at_edge[side] && borders.GetThickness(side) == 0) {
      borders.SetBorder(side, table_borders->GetBorder(side));
    }
  }
}

// What was asked for is the height of the whole row.
std::int32_t MutableTableRow::GetMinimalHeight() const {
  return m_is_split ? 0 : std::max(ToLayoutUnits(m_table.RowHeight(m_current_row)), 0);
}

MutableTableRow::Outcome MutableTableRow::PlaceCell(const Cell& cell, const PaginationCtx& request,
                                                    ResultBox& result, Placement& row) const {
  const std::int32_t left = m_column_starts[cell.cell->GetColumn()];
  const std::int32_t width = cell.box->Properties().size.right;
  PaginationCtx cell_request = request;
  cell_request.position += {left, cell.top};
  cell_request.room = {{0, 0, width, std::max(request.room.extents.down - cell.top, 0)}, {}};
  cell_request.flags_along.vertical.Set(eSizeOpen);

  ResultBox content = result.OpenChild();
  std::int32_t& float_bottom = request.core->GetFloats().BottomInCell();
  // Set to 0 so that only floats of this cell are seen below. Afterwards the larger value is put
  // back, since a cell around this table has to contain them as well.
  const std::int32_t outer_float_bottom = std::exchange(float_bottom, 0);
  cell.box->PlaceContent(cell_request, content);
  // Text that runs round a float stays where it does.
  if (float_bottom > 0) cell.box->Properties().justification.vertical = AlignmentBegin;
  // The floats' bottom is a position on the page. It is made relative to the table, as cell.top
  // is, and ends at the room's lower edge at most.
  const std::int32_t own_float_bottom =
      std::min(float_bottom - request.position.y, request.room.extents.down);
  float_bottom = std::max(float_bottom, outer_float_bottom);
  const ResultFlags flags = content.Flags();
  Outcome outcome = e_finished;
  if (flags.Has(eCannotPlace) || content.HasOverstackNext()) {
    outcome = flags.HasAny(ResultFlags(eCannotPlace) | eNoContent) ? e_nothing_fits : e_continues;
    // The successor isn't needed, because m_cells keeps the box for the next page.
    if (content.HasOverstackNext()) content.TakeOverstackNext();
  } else {
    // An empty box still draws its borders if the row goes on. PlaceContent also relies on this: a
    // cell without a child doesn't count as progress.
    cell.box->SetChild(nullptr);
  }
  // Its borders and background are drawn in any case.
  content.Flags() = {};
  const std::int32_t bottom = std::max(cell.top + content.GetShape().Height(), own_float_bottom);
  row.bottom = std::max(row.bottom, bottom);
  AddPlacedCell(cell, content, left, bottom, row);
  return outcome;
}

void MutableTableRow::AddPlacedCell(const Cell& cell, ResultBox& content, std::int32_t left,
                                    std::int32_t bottom, Placement& row) const {
  // The background is drawn apart from the borders, so it gets the cell's colour, which PrepareRow
  // took from the box, and no lines.
  SimpleBoxBorder background = cell.box->Borders();
  background.SetThickness(0);
  background.SetBackground(cell.cell->GetBackGroundColor());
  Point overlap;
  if (IsVisible(background.GetBackground()) && m_cell_spacing == 0) {
    constexpr std::int32_t enough = 20;
    const auto is_filled = [](const SimpleTableCell* neighbour) {
      return neighbour && IsVisible(neighbour->GetBackGroundColor());
    };
    // Between touching cells that are both filled, the background reaches 20 units into the
    // neighbour. An unfilled neighbour would show it, so there it ends at the edge.
    if (is_filled(cell.cell->Neighbour(eRightDir))) overlap.x = enough;
    if (is_filled(cell.cell->Neighbour(eDownDir))) overlap.y = enough;
  }
  row.cells.push_back(
      {std::move(content), left, cell.top, cell.box->Properties().size.right, bottom, background, overlap});
}

bool MutableTableRow::PlaceContent(const PaginationCtx& request, std::int32_t top, ResultBox& result,
                                   Placement& row) {
  const bool is_forced = request.flags_along.vertical.HasAny(RequestFlags(eForce) | eForceFirst);
  const std::int32_t room = std::max(request.room.extents.down - top, 0);
  const std::int32_t height = GetMinimalHeight();
  // Up to a tenth of the height may be missing: a row of 1000 is still placed in a room of 900,
  // but not in 899.
  if (!is_forced && height - room > height / 10) return false;
  row.bottom = top + (is_forced ? std::min(height, room) : height);

  // Cells that began on this page can begin anew on the next. The others can't, so they wait until it is
  // clear that the row stays.
  const std::size_t open_count = m_is_split ? 0 : m_cells.size();
  if (!m_is_split) PrepareRow(request, top);
  bool has_progress = false;
  for (std::size_t i = open_count; i < m_cells.size(); ++i) {
    if (ReachesBeyond(m_cells[i], m_current_row)) continue;
    const bool had_content = m_cells[i].box->GetFirstChild() != nullptr;
    const Outcome outcome = PlaceCell(m_cells[i], request, result, row);
    has_progress |= had_content && outcome != e_nothing_fits;
    row.is_split |= outcome != e_finished;
    // A row that hasn't begun moves to the next page as a whole if one of its cells finds no room.
    if (outcome == e_nothing_fits && !is_forced && !m_is_split) return GiveUp(row, open_count);
  }
  // This holds even if the row is forced. A part without any content would leave the same work for
  // the next page, over and over.
  if (row.is_split && !has_progress) return GiveUp(row, open_count);
  for (std::size_t i = 0; i < open_count; ++i) {
    if (ReachesBeyond(m_cells[i], m_current_row)) continue;
    row.is_split |= PlaceCell(m_cells[i], request, result, row) != e_finished;
  }

  // A split row keeps all its cells, finished ones too, so that their borders go on beside the
  // others.
  m_is_split = row.is_split;
  if (m_is_split) return true;
  // Cells that span further stay at the front of m_cells, where the next call counts them as open.
  std::erase_if(m_cells, [&](const Cell& cell) { return !ReachesBeyond(cell, m_current_row); });
  ++m_current_row;
  return true;
}

bool MutableTableRow::GiveUp(Placement& row, std::size_t open_count) {
  row = {};
  // New cells are dropped because PrepareRow makes them again on the next try. Those of a split
  // row hold what earlier pages left over and have to stay.
  if (!m_is_split) m_cells.resize(open_count);
  return false;
}

bool MutableTableRow::PlaceOpenCells(const PaginationCtx& request, ResultBox& result, Placement& row) {
  bool are_finished = true;
  for (const Cell& cell : m_cells) {
    // After a complete row m_current_row is already the next one, so a cell that ends there is
    // open too, though it doesn't reach beyond it. In a split row, PlaceContent has placed the
    // cells that end in it, and only the others are left.
    if (!m_is_split || ReachesBeyond(cell, m_current_row))
      are_finished = PlaceCell(cell, request, result, row) == e_finished && are_finished;
  }
  return are_finished;
}

void MutableTableRow::FinishRow(const PaginationCtx& request, ResultBox& result, Placement& row) {
  // A picture that hangs over the edge of the paper mustn't pull the text beside it along.
  const bool is_too_high = request.position.y + row.bottom > request.core->GetPageSize().y;
  const std::int32_t row_bottom = is_too_high ? request.room.extents.down : row.bottom;
  for (Placement::Cell& cell : row.cells) {
    // A spanning cell has its top in an earlier row, so it is stretched over all the rows down to
    // this bottom.
    const std::int32_t bottom = std::max(cell.bottom, row_bottom);
    PaginationCtx cell_request = request;
    cell_request.position += {cell.left, cell.top};
    cell_request.room = {{0, 0, cell.width, bottom - cell.top}, {}};
    cell.content.DoPostResize(eDownDir, cell_request);
    cell.content.PlaceAt(eRightDir, cell.left);
    cell.content.PlaceAt(eDownDir, bottom);
    result.AddChild(cell.content);

    // Behind all cells of the table.
    iContentHandler& behind = result.Block().GetBackground();
    // All cells share this handler, so the move to the cell's lower left corner is undone after
    // drawing.
    behind.MoveBy(cell.left, bottom);
    cell.background.Draw({0, bottom - cell.top, cell.width + cell.overlap.x, cell.overlap.y}, behind, behind);
    behind.MoveBy(-cell.left, -bottom);
  }
  // The contents have been handed over, so finishing the same placement again adds nothing.
  row.cells.clear();
}

}  // namespace flx::Layout
