/*
 * Checks how a table assigns cells to columns and rows when cells are merged across, down, or down
 * to a row that is not known yet. GetGrid draws the result as letters, so a whole layout can be
 * compared with one string. The other tests cover the sizes, spans and neighbours of merged cells
 * and the calls that a table refuses. Each table belongs to a document of its own, which must live
 * as long as the table is used.
 */
#include "Layout/Model/SimpleTable.h"

#include <algorithm>
#include <functional>

#include <gtest/gtest.h>

#include "Common/MessageOf.h"
#include "Layout/Base/LayoutException.h"
#include "Layout/Model/SimpleFlowDocument.h"

namespace flx::Layout {
namespace {

// A letter for each cell, by the order in which they are met; dots where there is none.
std::string GetGrid(const SimpleTable& table) {
  std::string grid;
  std::vector<const SimpleTableCell*> cells;
  for (std::uint32_t row = 0; row < table.NumRows(); ++row) {
    for (std::uint32_t column = 0; column < table.NumColumns(); ++column) {
      const SimpleTableCell* const cell = table.Cell(column, row);
      // For a cell not met before, the search ends at the end of the list, whose index is the next
      // free letter. That is why the letter is added before the cell is stored. A merged cell is
      // found again and repeats its letter.
      const auto found = std::find(cells.begin(), cells.end(), cell);
      if (cell) grid += static_cast<char>('a' + (found - cells.begin()));
      if (!cell) grid += '.';
      if (cell && found == cells.end()) cells.push_back(cell);
    }
    // Each row ends with a space, the last one too, so the expected strings end with one.
    grid += ' ';
  }
  return grid;
}

TEST(SimpleTable, PlacesCells) {
  // A span may reach beyond the last row without making rows: the cell of 4000000000 rows still
  // gives a grid of one row, "a ".
  const struct {
    const char* name;
    void (*build)(SimpleTable&);
    const char* grid;
  } cases[] = {
      {"plain", [](SimpleTable& table) { table.SetNumRows(2), table.Row(0)->SetNumColumns(2); }, "ab .. "},
      {"merged columns",
       [](SimpleTable& table) {
         table.AddRow().AddCell();
         table.Row(0)->AddHMergedCell(3);
         table.AddRow().SetNumColumns(4);
       },
       "abbb cdef "},
      {"known height",
       [](SimpleTable& table) {
         // The cell takes columns 0 and 1 in two rows. In the second row AddCell therefore skips
         // to column 2, which gives "aac".
         table.AddRow().AddVMergedCell(2, 2);
         table.Row(0)->AddCell();
         table.AddRow().AddCell();
         table.AddRow().SetNumColumns(3);
       },
       "aab aac def "},
      {"known height beyond the table",
       [](SimpleTable& table) { table.AddRow().AddVMergedCell(1, 4000000000u); }, "a "},
      {"open height",
       [](SimpleTable& table) {
         table.AddRow().AddCell();
         table.Row(0)->BeginVMergedCell(1);
         table.AddRow().SetNumColumns(3);
         // The row that closes the cell still belongs to it, so this row reads ".b." and the one
         // after it is free again.
         table.AddRow().FinalizeVMergedCell(1);
         table.AddRow().SetNumColumns(3);
       },
       "ab. cbd .b. efg "},
      {"rows that exist already",
       [](SimpleTable& table) {
         // A span also claims its place in rows made earlier, so the cell added to row 1 goes to
         // column 1.
         table.SetNumRows(3);
         table.Row(0)->AddVMergedCell(1, 2);
         table.Row(1)->AddCell();
       },
       "a. ab .. "},
  };
  for (const auto& c : cases) {
    SimpleFlowDocument document;
    SimpleTable& table = document.AddTable();
    c.build(table);
    EXPECT_EQ(GetGrid(table), c.grid) << c.name;
  }
}

TEST(SimpleTable, MeasuresMergedCells) {
  SimpleFlowDocument document;
  SimpleTable& table = document.AddTable();
  SimpleTableCell& tall = table.AddRow().BeginVMergedCell(2);
  // Setting the width of a merged cell leaves room for the other columns it covers: with 2.5 for
  // column 1 the total is 12.5.
  tall.SetWidth(10);
  tall.SetHeight(20);
  table.SetColumnWidth(1, 2.5);
  table.AddRow().AddCell().SetHeight(30);
  table.AddRow().AddCell().SetHeight(40);
  // Closing in row 2 makes the span three rows, and the height is the sum of their heights: 20 +
  // 30 + 40 = 90. The 50 of row 3 stays out.
  table.Row(2)->FinalizeVMergedCell(0);
  table.AddRow().AddCell().SetHeight(50);
  EXPECT_EQ(tall.ColumnSpan(), 2u);
  EXPECT_EQ(tall.RowSpan(), 3u);
  EXPECT_DOUBLE_EQ(tall.GetWidth(), 12.5);
  EXPECT_DOUBLE_EQ(tall.GetHeight(), 90);
  // Nothing is open in that column any more, so there is no cell to return.
  EXPECT_EQ(table.Row(3)->FinalizeVMergedCell(0), nullptr);
}

// a b b
// a c d
TEST(SimpleTable, FindsNeighbours) {
  SimpleFlowDocument document;
  SimpleTable& table = document.AddTable();
  const SimpleTableCell* const a = &table.AddRow().AddVMergedCell(1, 2);
  const SimpleTableCell* const b = &table.Row(0)->AddHMergedCell(2);
  const SimpleTableCell* const c = &table.AddRow().AddCell();
  const SimpleTableCell* const d = &table.Row(1)->AddCell();
  // A side that touches two different cells has no single neighbour and gives null, as the edge of
  // the table does. This holds for the right of a, which meets b and c, and for the bottom of b,
  // which meets c and d.
  const struct {
    const SimpleTableCell *cell, *left, *up, *right, *down;
  } cases[] = {
      {a, nullptr, nullptr, nullptr, nullptr},
      {b, a, nullptr, nullptr, nullptr},
      {c, a, b, d, nullptr},
      {d, c, b, nullptr, nullptr},
  };
  for (const auto& k : cases) {
    EXPECT_EQ(k.cell->Neighbour(eLeftDir), k.left);
    EXPECT_EQ(k.cell->Neighbour(eUpDir), k.up);
    EXPECT_EQ(k.cell->Neighbour(eRightDir), k.right);
    EXPECT_EQ(k.cell->Neighbour(eDownDir), k.down);
  }
}

TEST(SimpleTable, RefusesWhatIsOutside) {
  SimpleFlowDocument document;
  SimpleTable& table = document.AddTable();
  table.SetNumColumns(3);
  table.SetNumRows(2);
  // Cells in row 1 block the last case below, where a cell of two rows starting in row 0 would
  // have to cover one of them.
  table.Row(1)->SetNumColumns(2);
  const struct {
    const char* message;
    std::function<void()> call;
  } cases[] = {
      {"Cannot get column width. Outside of range", [&] { table.ColumnWidth(3); }},
      {"Cannot set column width Outside of range", [&] { table.SetColumnWidth(3, 1); }},
      {"Cannot get row height. Outside of range", [&] { table.RowHeight(2); }},
      {"horizontal span must be at least 1", [&] { table.Row(0)->AddHMergedCell(0); }},
      {"x and y spans must be at least 1", [&] { table.Row(0)->AddVMergedCell(1, 0); }},
      {"x and y spans must be at least 1", [&] { table.Row(0)->BeginVMergedCell(0); }},
      {"horizontal span interferes with existing vertical table span",
       [&] { table.Row(0)->AddVMergedCell(1, 2); }},
  };
  for (const auto& c : cases) EXPECT_EQ(MessageOf(c.call), c.message);
  // Asking for a row or cell outside the table gives null, unlike widths and heights, which throw.
  EXPECT_EQ(table.Row(2), nullptr);
  EXPECT_EQ(table.Cell(3, 0), nullptr);
  table.SetNumColumns(1);
  // The table still counts three columns after the smaller number, but column 1 no longer has a
  // width. NumColumns is therefore no bound for ColumnWidth.
  EXPECT_EQ(table.NumColumns(), 3u);
  EXPECT_EQ(MessageOf([&] { table.ColumnWidth(1); }), "Cannot get column width. Outside of range");
}

TEST(SimpleTableHostile, RefusesTooManyColumns) {
  SimpleFlowDocument document;
  SimpleTable& table = document.AddTable();
  table.AddRow().AddHMergedCell(1000);
  // The limit is 1024 columns, and 1000 + 25 is one too many. The largest span would wrap to 999
  // in a 32-bit sum, so a check on the plain sum would let it pass.
  for (const std::uint32_t span : {25u, 2000000000u, 4294967295u}) {
    EXPECT_THROW(table.Row(0)->AddHMergedCell(span), LayoutException) << span;
  }
  EXPECT_THROW(table.SetNumColumns(1025), LayoutException);
  // Exactly 24 columns still fit, which also shows that the refused spans used up none.
  table.Row(0)->AddHMergedCell(24);
  EXPECT_EQ(table.NumColumns(), 1024u);
}

}  // namespace
}  // namespace flx::Layout
