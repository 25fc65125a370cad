/*
 * Reads a table into rows of cells with their spans, and finds a width for its columns. The rows
 * come first, because they decide how many columns there are. Widths are then taken from the
 * table's grid and, for what it leaves open, from the cells, and the remaining columns share the
 * room. Until then, a 0 in m_widths marks an open column.
 */
#include "OOXML/Tables/TableGrid.h"

#include <algorithm>
#include <numeric>

#include "Layout/Base/Units.h"
#include "Layout/Model/SimpleTable.h"
#include "OOXML/Base/ChildIterator.h"
#include "OOXML/Schema/Schema.h"

namespace flx::OOXML {
namespace {

constexpr std::uint32_t s_most_columns = Layout::SimpleTable::s_max_columns;
// What the padding usually takes of a column. Without more than that, there is no room for text.
constexpr std::int64_t s_usual_padding = 216;

// Rows and cells may stand in content controls.
template <class T>
std::vector<const ParserBranch*> FindParts(const ParserBranch& container) {
  // Nothing but content controls is entered, so the rows of a table inside a cell aren't taken for
  // those of this one.
  return FindItems(container, [](const ParserBranch& element) {
    if (element.GetTypeId() == T::type_id) return Visit::e_take;
    const bool is_control =
        element.GetElementId() == ElementId::e_sdt || element.GetElementId() == ElementId::e_sdtContent;
    return is_control ? Visit::e_enter : Visit::e_skip;
  });
}

bool HasText(const ParserBranch& cell) {
  ChildIteratorStack walk{ChildIterator(cell)};
  return FindNextItem(walk, [](const ParserBranch& element) {
    const auto* const text = As<CT::Text>(&element);
    if (text && text->value.view().find_first_not_of(" \u00A0") != std::string_view::npos)
      return Visit::e_take;
    // The text of a table inside the cell doesn't count.
    return element.GetElementId() == ElementId::e_tbl ? Visit::e_skip : Visit::e_enter;
  });
}

// A count of columns, of which there are at least so many.
std::uint32_t CountOf(const CT::DecimalNumber* count, std::int32_t least, std::uint32_t room) {
  // The lower limit comes first, so that no negative number is cast. With at least 1 and a room of
  // 5, a count of 0 gives 1 and one of 2000 gives 5.
  const std::int32_t value = count ? count->val.Or(least) : least;
  return std::min(static_cast<std::uint32_t>(std::max(value, least)), room);
}

}  // namespace

std::optional<std::int32_t> DetermineWidth(const CT::TblWidth* width, std::int32_t room) {
  if (!width || width->type == Token::e_auto || !width->w.given) return std::nullopt;
  if (width->type == Token::e_nil) return 0;
  const std::int32_t value = std::clamp(width->w.value, -Layout::s_max_length / 2, Layout::s_max_length / 2);
  const bool is_percentage = width->type == Token::e_pct || width->w.text.view().ends_with('%');
  if (!is_percentage) return value;
  constexpr std::int64_t whole = 5000;
  // Percentages come in fiftieths: 2500 of a room of 9000 gives 4500. They end at ten times the
  // room, and the product needs 64 bits.
  return static_cast<std::int32_t>(std::int64_t{room} * std::clamp(value, 0, 10 * 5000) / whole);
}

TableGrid::TableGrid(const CT::Tbl& table, std::int32_t room) {
  OpenMerges merges;
  for (const ParserBranch* const row : FindParts<CT::Row>(table)) AddRow(*As<CT::Row>(row), merges);
  FindMeantWidths(table.Child_tblGrid(), room);
  ShareRest(room);
}

void TableGrid::AddRow(const CT::Row& element, OpenMerges& merges) {
  const CT::TrPr* const properties = element.Child_trPr();
  // Rows that are left out don't touch the merges, so a cell can go on from the row above to the
  // one below.
  if (properties && properties->Child_del()) return;
  const std::vector<const ParserBranch*> cells = FindParts<CT::Tc>(element);
  if (cells.empty()) return;

  GridRow row;
  row.mp_element = &element;
  // Merges point at the cells.
  row.cells.reserve(cells.size());
  // Columns for those cells that still come.
  std::uint32_t needed = static_cast<std::uint32_t>(std::min<std::size_t>(cells.size(), s_most_columns));
  // The columns skipped here leave at least one for each cell: with 3 cells, at most three less
  // than the limit.
  row.first_column =
      CountOf(properties ? properties->Child_gridBefore() : nullptr, 0, s_most_columns - needed);
  std::uint32_t column = row.first_column;
  OpenMerges next_merges;
  for (const ParserBranch* const branch : cells) {
    if (column == s_most_columns) {
      m_has_lost_cells = true;
      break;
    }
    // This can't fall below 0: with too many cells, each takes one column, and the loop ends at
    // the limit.
    needed -= 1;
    const CT::Tc& cell = *As<CT::Tc>(branch);
    const CT::TcPr* const cell_properties = cell.Child_tcPr();
    const CT::VMerge* const merge = cell_properties ? cell_properties->Child_vMerge() : nullptr;
    const std::uint32_t span = CountOf(cell_properties ? cell_properties->Child_gridSpan() : nullptr, 1,
                                       s_most_columns - column - needed);
    // A merge goes on only from a cell with the same first column and the same span. Otherwise the
    // cell stands for itself.
    const auto above = merge && merge->val != Token::e_restart ? merges.find(column) : merges.end();
    if (above != merges.end() && above->second->column_span == span) {
      ++above->second->row_span;
      above->second->mp_last_element = &cell;
      next_merges.insert(*above);
    } else {
      row.cells.push_back({&cell, &cell, column, span});
      // What goes on without a beginning has its own text.
      if (merge && merge->val == Token::e_restart) next_merges[column] = &row.cells.back();
    }
    column += span;
  }
  row.end_column = column;
  // Only merges that this row began or continued stay open. One that it skips has ended.
  merges = std::move(next_merges);
  // Moving a vector leaves its elements where they are, so the pointers in merges still hold, also
  // when m_rows grows.
  m_rows.push_back(std::move(row));
}

void TableGrid::ReadGrid(const CT::TblGrid* grid) {
  std::uint32_t column_count = 0;
  for (const GridRow& row : m_rows) column_count = std::max(column_count, row.end_column);
  // The rows decide the count. Columns that the grid lacks stay open with 0, and those it has
  // beyond the rows are ignored.
  m_widths.resize(column_count);
  std::uint32_t column = 0;
  for (const ParserBranch* const child : grid ? grid->Children() : std::span<const ParserBranch* const>()) {
    const auto* const grid_column = As<CT::TblGridCol>(child);
    if (!grid_column) continue;
    if (column == column_count) break;
    // Negative widths become 0 and so leave the column open.
    m_widths[column++] = std::clamp(grid_column->w.Or(0), 0, Layout::s_max_length / 2);
  }
}

void TableGrid::FindMeantWidths(const CT::TblGrid* grid, std::int32_t room) {
  // What Word saves tells all here.
  ReadGrid(grid);
  // Some programs write the same 100 twips for each column, and leave the widths to the cells or to the
  // table.
  const auto known_count = static_cast<std::int64_t>(m_widths.size()) - CountOpenColumns();
  // Four columns of 100 twips have 400 in total, which isn't more than 4 * 216 = 864, so all four
  // are opened again.
  if (GetTotalWidth() <= s_usual_padding * known_count) std::fill(m_widths.begin(), m_widths.end(), 0);
  // Others write no grid, or one that lacks columns.
  if (CountOpenColumns() > 0) {
    // Cells of one column go first. Wider cells then share out only what the known columns under
    // them leave.
    TakeWidthsOfCells(true, room);
    TakeWidthsOfCells(false, room);
  }
  // Handwritten documents rely on Word to widen columns in which not even a letter fits.
  ForgetWidthsWithoutRoom();
}

void TableGrid::ShareRest(std::int32_t room) {
  const std::int64_t open_count = CountOpenColumns();
  if (open_count == 0) return;
  const std::int64_t known_width = GetTotalWidth();
  // With a room of 9000, known widths of 6000 and two open columns, each of these gets 1500.
  std::int64_t share = std::max<std::int64_t>(room - known_width, 0) / open_count;
  // Where the rows have more cells than the grid has columns, hardly any room may be left. Such cells are
  // then like the others, and all of them move together.
  const std::int64_t usual_share = known_width / static_cast<std::int64_t>(m_widths.size());
  const bool is_narrow = share <= std::max(s_usual_padding, usual_share / 4);
  // Three columns of 3000 fill a room of 9000 and leave a fourth nothing. It gets 9000 / 4 = 2250,
  // and the shrinking below turns the four into 2400, 2400, 2400 and 1800.
  if (is_narrow && HasCellInOpenColumn()) share = std::max(share, usual_share);
  // The share may be 0 where no cell begins in an open column. Such columns keep no width.
  std::replace(m_widths.begin(), m_widths.end(), 0, static_cast<std::int32_t>(share));
  ShrinkTo(Layout::CutLength(std::max<std::int64_t>(room, known_width)));
}

std::int64_t TableGrid::CountOpenColumns() const { return std::count(m_widths.begin(), m_widths.end(), 0); }

// Others only belong to wider cells.
bool TableGrid::HasCellInOpenColumn() const {
  return std::any_of(m_rows.begin(), m_rows.end(), [&](const GridRow& row) {
    return std::any_of(row.cells.begin(), row.cells.end(),
                       [&](const GridCell& cell) { return m_widths[cell.column] == 0; });
  });
}

std::int64_t TableGrid::GetTotalWidth() const {
  return std::accumulate(m_widths.begin(), m_widths.end(), std::int64_t{0});
}

void TableGrid::TakeWidthsOfCells(bool of_single_columns, std::int32_t room) {
  for (const GridRow& row : m_rows) {
    for (const GridCell& cell : row.cells) {
      if ((cell.column_span == 1) != of_single_columns) continue;
      const auto begin = m_widths.begin() + cell.column;
      const auto end = begin + cell.column_span;
      const std::int64_t unknown = std::count(begin, end, 0);
      const CT::TcPr* const properties = cell.mp_element->Child_tcPr();
      if (unknown == 0 || !properties) continue;
      const std::int64_t known_width = std::accumulate(begin, end, std::int64_t{0});
      const std::int64_t rest = DetermineWidth(properties->Child_tcW(), room).value_or(0) - known_width;
      // A cell of 6000 over three columns, one of them known with 2000, gives the other two 2000
      // each. Columns filled here are no longer open, so the first cell that tells a width wins.
      if (rest > 0) std::replace(begin, end, 0, static_cast<std::int32_t>(rest / unknown));
    }
  }
}

// Only where there is text.
void TableGrid::ForgetWidthsWithoutRoom() {
  constexpr std::int32_t narrowest_letter = 60;
  for (const GridRow& row : m_rows) {
    for (const GridCell& cell : row.cells) {
      // The column is opened again, and ShareRest gives it a new width. Narrow columns without
      // text keep theirs.
      std::int32_t& width = m_widths[cell.column];
      if (cell.column_span == 1 && width > 0 && width < narrowest_letter && HasText(*cell.mp_element))
        width = 0;
    }
  }
}

// The columns asked for must all exist, as nothing is checked here.
std::int32_t TableGrid::GetWidth(std::uint32_t column, std::uint32_t count) const {
  const auto begin = m_widths.begin() + column;
  return Layout::CutLength(std::accumulate(begin, begin + count, std::int64_t{0}));
}

void TableGrid::ShrinkTo(std::int32_t width) {
  if (width < GetTotalWidth()) ScaleTo(width);
}

void TableGrid::StretchTo(std::int32_t width) {
  if (width > GetTotalWidth()) ScaleTo(width);
}

// Widths are rounded down, so the sum can fall a little short: three columns of 100 scaled to 200
// get 66 each, 198 in all. A table without any width stays as it is.
void TableGrid::ScaleTo(std::int32_t width) {
  const std::int64_t total = GetTotalWidth();
  if (total <= 0) return;
  for (std::int32_t& column : m_widths)
    column = static_cast<std::int32_t>(column * std::int64_t{width} / total);
}

}  // namespace flx::OOXML
