/*
 * Lays out tables of pictures and compares where the pictures land with a string that is easy to
 * read. A test builds a table in the fixture's document, paginates it and gets "x,y" in points for
 * each picture, with a bar between pages. It may then change the same table and paginate again.
 * Tests that loop over cases with new tables empty the section after each one, because the
 * document lives as long as the test. Borders and backgrounds are checked by recorded lines
 * instead, in units of a fortieth of a point.
 */
#include <gtest/gtest.h>

#include <string>

#include "Layout/Base/RunInfo.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "Layout/Model/SimpleGroup.h"
#include "Layout/Model/SimpleImage.h"
#include "Layout/Model/SimpleParagraph.h"
#include "Layout/Model/SimpleTable.h"
#include "Layout/PageRecorder.h"

namespace flx::Layout {
namespace {

// The expected numbers rest on a page 400 points wide and high: a centred table of 300 begins at
// (400 - 300) / 2 = 50.
class MutableTableTest : public PicturePages {
protected:
  SimpleTable& AddTable(std::uint32_t column_count) {
    SimpleTable& table = m_document.AddTable();
    table.SetNumColumns(column_count);
    // Without indent or spacing, column k begins at 100 * k.
    for (std::uint32_t i = 0; i < column_count; ++i) table.SetColumnWidth(i, 100);
    return table;
  }
};

TEST_F(MutableTableTest, PlacesCellsByTheGrid) {
  SimpleTable& table = AddTable(3);
  SimpleTableRow& first = table.AddRow();
  AddImage(first.AddCell(), 20);
  // The merged cell is the higher one, so the second row begins at 30 and what follows the table
  // at 30 + 20 = 50.
  AddImage(first.AddHMergedCell(2), 30);
  SimpleTableRow& second = table.AddRow();
  for (int i = 0; i < 3; ++i) AddImage(second.AddCell(), 20);
  AddImage(m_document.CurrentSection(), 10);
  EXPECT_EQ(Paginate().GetImages(), "0,0 100,0 0,30 100,30 200,30 0,50 ");

  table.SetLeftIndent(7);
  EXPECT_EQ(Paginate().GetImages(), "7,0 107,0 7,30 107,30 207,30 0,50 ");
  // Between the cells and around them, also where they are merged.
  table.SetCellSpacing(2);
  // Across, 7 + 2 = 9 and 9 + 100 + 2 = 111. Down, 2 + 30 + 2 = 34 and 34 + 20 + 2 = 56.
  EXPECT_EQ(Paginate().GetImages(), "9,2 111,2 9,34 111,34 213,34 0,56 ");
  table.SetCellSpacing(0);
  table.SetHorizontalAlignment(AlignmentMiddle);
  EXPECT_EQ(Paginate().GetImages(), "50,0 150,0 50,30 150,30 250,30 0,50 ");
  for (std::uint32_t i = 0; i < 3; ++i) table.SetColumnWidth(i, 150);
  // A table wider than the page sticks out evenly on both sides, (400 - 450) / 2 = -25. The indent
  // of 7 is still set, but counts only at AlignmentBegin.
  EXPECT_EQ(Paginate().GetImages(), "-25,0 125,0 -25,30 125,30 275,30 0,50 ");
  table.SetHorizontalAlignment(AlignmentEnd);
  EXPECT_EQ(Paginate().GetImages(), "-50,0 100,0 -50,30 100,30 250,30 0,50 ");
  for (std::uint32_t i = 0; i < 3; ++i) table.SetColumnWidth(i, 100);
  // Which forgets the widths of the others.
  table.SetNumColumns(1);
  table.SetHorizontalAlignment(AlignmentBegin);
  EXPECT_EQ(Paginate().GetImages(), "7,0 107,0 7,30 107,30 107,30 0,50 ");
}

TEST_F(MutableTableTest, IsntMovedByWhatIsTooWide) {
  SimpleTable& centred = AddTable(1);
  centred.SetHorizontalAlignment(AlignmentMiddle);
  AddImage(centred.AddRow().AddCell(), 20);
  SimpleTable& wide = AddTable(9);
  AddImage(wide.AddRow().AddCell(), 20);
  // The first table is centred on the page, (400 - 100) / 2 = 150. If the 900 points of the second
  // widened the space, it would stand at 400.
  EXPECT_EQ(Paginate().GetImages(), "150,0 0,20 ");
}

TEST_F(MutableTableTest, MergedCellIsAsHighAsItsRows) {
  // The cell spans 20 + 30 + 40 = 90 points, so a picture of 10 stands at 80 at the end and at 40
  // in the middle. One of 150 makes the last row higher and leaves the rows at 0, 20 and 50. It is
  // recorded after the pictures of the rows it spans.
  const struct {
    const char* name;
    ContentAlignment alignment;
    double content_height;
    const char* images;
  } cases[] = {
      {"rows of 20, 30 and 40 points", AlignmentEnd, 10, "100,0 100,20 100,50 0,80 0,90 "},
      {"in the middle", AlignmentMiddle, 10, "100,0 100,20 100,50 0,40 0,90 "},
      {"higher than they are", AlignmentBegin, 150, "100,0 100,20 100,50 0,0 0,150 "},
  };
  for (const auto& c : cases) {
    SimpleTable& table = AddTable(2);
    for (const double height : {20, 30, 40}) {
      SimpleTableRow& row = table.AddRow();
      // Only the first row adds the merged cell. Its column stays taken in the next two, so their
      // single cell goes to the second column.
      if (height == 20) {
        SimpleTableCell& cell = row.AddVMergedCell(1, 3);
        cell.SetVerticalJustification(c.alignment);
        AddImage(cell, c.content_height);
      }
      SimpleTableCell& cell = row.AddCell();
      cell.SetHeight(height);
      AddImage(cell, 5);
    }
    AddImage(m_document.CurrentSection(), 10);
    EXPECT_EQ(Paginate().GetImages(), c.images) << c.name;
    DocumentSection& section = m_document.CurrentSection();
    while (section.Children()) section.DeleteChild(section.Children());
  }
}

TEST_F(MutableTableTest, MergedCellGoesOnBehindThePageBreak) {
  SimpleTable& table = AddTable(2);
  SimpleTableRow& row = table.AddRow();
  // Without a row count, the cell goes on to the last row. Two rows end at 300, yet it uses the
  // page down to 400 and holds four pictures there. The fifth stands beside the third row.
  SimpleGroup& group = row.BeginVMergedCell(1).AddGroup();
  for (int i = 0; i < 5; ++i) AddImage(group, 100);
  AddImage(row.AddCell(), 150);
  for (int i = 0; i < 2; ++i) AddImage(table.AddRow().AddCell(), 150);
  AddImage(m_document.CurrentSection(), 10);
  EXPECT_EQ(Paginate().GetImages(), "100,0 100,150 0,0 0,100 0,200 0,300 | 100,0 0,0 0,150 ");
}

TEST_F(MutableTableTest, BeginsPagesWithTheRowsThatAskForIt) {
  SimpleTable& table = AddTable(1);
  for (int i = 0; i < 3; ++i) AddImage(table.AddRow().AddCell(), 10 * (i + 1));
  for (const ContentAlignment alignment : {AlignmentBegin, AlignmentMiddle}) {
    table.SetHorizontalAlignment(alignment);
    const std::string x = alignment == AlignmentBegin ? "0," : "150,";
    for (std::uint32_t i = 0; i < 3; ++i) table.Row(i)->SetBeginsPage(i != 1);
    // The first one does already.
    EXPECT_EQ(Paginate().GetImages(), x + "0 " + x + "10 | " + x + "0 ");
    // A head doesn't stay alone.
    table.Row(0)->SetIsHead(true);
    for (std::uint32_t i = 0; i < 3; ++i) table.Row(i)->SetBeginsPage(i == 1);
    EXPECT_EQ(Paginate().GetImages(), x + "0 " + x + "10 " + x + "30 ");
    table.Row(0)->SetIsHead(false);
  }
  // Row 1 still asks for a page from the last round, and gets it now that no head comes before it.
  // The row of the second table gets one because this picture stands above it.
  AddImage(m_document.CurrentSection(), 10);
  SimpleTable& second = AddTable(1);
  AddImage(second.AddRow().AddCell(), 10);
  second.Row(0)->SetBeginsPage(true);
  EXPECT_EQ(Paginate().GetImages(), "150,0 | 150,0 150,20 0,50 | 0,0 ");
}

TEST_F(MutableTableTest, SplitsRowsOnlyWhereEachCellHasABeginning) {
  // A first row of 150 leaves 250, enough for two pictures of 100 in one cell and one of 150 in
  // the other. A first row of 300 leaves 100, which would hold a picture of the first cell only,
  // so the whole row moves on.
  const struct {
    const char* name;
    double first_height;
    const char* images;
  } cases[] = {
      {"both cells begin on the first page", 150, "0,0 0,150 0,250 100,150 | 0,0 100,0 100,150 "},
      {"no room for the second cell", 300, "0,0 | 0,0 0,100 0,200 100,0 100,150 | 100,0 "},
  };
  for (const auto& c : cases) {
    SimpleTable& table = AddTable(2);
    SimpleTableRow& first = table.AddRow();
    AddImage(first.AddCell(), c.first_height);
    first.AddCell();
    SimpleTableRow& second = table.AddRow();
    for (const double height : {100, 150}) {
      SimpleGroup& group = second.AddCell().AddGroup();
      for (int i = 0; i < 3; ++i) AddImage(group, height);
    }
    EXPECT_EQ(Paginate().GetImages(), c.images) << c.name;
    DocumentSection& section = m_document.CurrentSection();
    while (section.Children()) section.DeleteChild(section.Children());
  }
}

TEST_F(MutableTableTest, SetHeightIsAMinimumThatFitsThePage) {
  SimpleTable& table = AddTable(1);
  // The 1000 is cut to the height of the page, so this row fills a page by itself.
  for (const double height : {50, 1000, 50}) {
    SimpleTableCell& cell = table.AddRow().AddCell();
    cell.SetHeight(height);
    AddImage(cell, 10);
  }
  EXPECT_EQ(Paginate().GetImages(), "0,0 | 0,0 | 0,0 ");
}

TEST_F(MutableTableTest, HeadStandsOnEachPage) {
  // A head of 10 + 20 leaves room for two rows of 150. A row of 390 doesn't fit below a head of
  // 100, so its page goes without, and the next page has the head again. A head of 240 is more
  // than half of 400 and isn't repeated.
  const struct {
    const char* name;
    std::vector<double> heights;
    int head_rows;
    const char* images;
  } cases[] = {
      {"two rows", {10, 20, 150, 150, 150, 150}, 2, "0,0 0,10 0,30 0,180 | 0,0 0,10 0,30 0,180 "},
      {"no room for it above a high row", {100, 290, 390, 290}, 1, "0,0 0,100 | 0,0 | 0,0 0,100 "},
      {"half of the page and more", {240, 150, 150}, 1, "0,0 0,240 | 0,0 "},
      {"nothing but a head", {300, 300}, 2, "0,0 | 0,0 "},
  };
  for (const auto& c : cases) {
    SimpleTable& table = AddTable(1);
    for (const double height : c.heights) {
      SimpleTableRow& row = table.AddRow();
      row.SetIsHead(row.GetIndex() < static_cast<std::uint32_t>(c.head_rows));
      AddImage(row.AddCell(), height);
    }
    EXPECT_EQ(Paginate().GetImages(), c.images) << c.name;
    DocumentSection& section = m_document.CurrentSection();
    while (section.Children()) section.DeleteChild(section.Children());
  }
}

TEST_F(MutableTableTest, HeadHasRoomForCellsThatReachBeyondIt) {
  // On the first page the merged cell reaches into the row below, so the head is 10 points high.
  // Repeated, it has no such row and takes the full 50. With 250, the row below stretches to end
  // at 250, and the head is too high to repeat.
  const struct {
    const char* name;
    double height;
    const char* images;
  } cases[] = {
      {"fits", 50, "100,0 100,10 0,0 100,160 | 100,0 0,0 100,50 100,200 "},
      {"half of the page and more", 250, "100,0 100,10 0,0 100,250 | 100,0 100,150 "},
  };
  for (const auto& c : cases) {
    SimpleTable& table = AddTable(2);
    SimpleTableRow& head = table.AddRow();
    head.SetIsHead(true);
    AddImage(head.AddVMergedCell(1, 2), c.height);
    AddImage(head.AddCell(), 10);
    for (int i = 0; i < 4; ++i) {
      SimpleTableRow& row = table.AddRow();
      // In the first row below the head, the merged cell has already taken the first column.
      if (i > 0) row.AddCell();
      AddImage(row.AddCell(), 150);
    }
    EXPECT_EQ(Paginate().GetImages(), c.images) << c.name;
    DocumentSection& section = m_document.CurrentSection();
    while (section.Children()) section.DeleteChild(section.Children());
  }
}

// The text beside it stays in sight.
TEST_F(MutableTableTest, PicturesTallerThanThePageArePlacedAllTheSame) {
  SimpleTableRow& row = AddTable(3).AddRow();
  AddImage(row.AddCell(), 10);
  AddImage(row.AddCell(), 1000, 1000);
  SimpleTableCell& cell = row.AddCell();
  cell.SetVerticalJustification(AlignmentEnd);
  AddImage(cell, 10);
  AddImage(m_document.CurrentSection(), 10);
  // The tall picture makes the row as high as the page and no higher, so content at the end stands
  // at 400 - 10 = 390.
  EXPECT_EQ(Paginate().GetImages(), "0,0 100,0 200,390 | 0,0 ");
}

TEST_F(MutableTableTest, TableHasItsBordersAtTheEdges) {
  SimpleBorder border;
  border.SetThickness(20);
  border.SetColor(s_black);
  SimpleTable& table = AddTable(2);
  for (const Direction side : s_all_sides) table.SetBorder(side, border);
  for (int i = 0; i < 2; ++i) {
    SimpleTableRow& row = table.AddRow();
    for (int k = 0; k < 2; ++k) row.AddCell().SetHeight(50);
  }
  // Four cells with two outer sides each. The sides between cells get no line from the table's
  // border.
  EXPECT_EQ(Paginate().pages.at(0).lines.size(), 8u);

  // With room between the cells, the table has an outline too.
  table.SetCellSpacing(2);
  const PageRecorder recorder = Paginate();
  ASSERT_EQ(recorder.pages.at(0).lines.size(), 12u);
  // A corner of the outline, 2 + 100 + 2 + 100 + 2 = 206 across and 2 + 50 + 2 + 50 + 2 = 106
  // down.
  EXPECT_EQ(recorder.pages[0].lines[9].to, (Point{206 * 40, 106 * 40}));
}

// Or a cell would hide the lines that its neighbours share with it.
TEST_F(MutableTableTest, BackgroundsLieBehindAllLines) {
  SimpleTable& table = AddTable(1);
  SimpleBorder border;
  border.SetThickness(40);
  border.SetColor(s_black);
  for (int i = 0; i < 2; ++i) {
    SimpleTableCell& cell = table.AddRow().AddCell();
    cell.SetHeight(50);
    cell.SetBackGroundColor(0xFF808080);
    cell.SetBorder(eDownDir, border);
  }
  const PageRecorder recorder = Paginate();
  // Four sides of each background, and two borders. The first background reaches below the second.
  const std::vector<PageRecorder::Line>& lines = recorder.pages.at(0).lines;
  ASSERT_EQ(lines.size(), 10u);
  // The extra 20 is half the thickness of the border at this edge. The last row's background ends
  // at its edge without it.
  EXPECT_EQ(lines[1].to, (Point{100 * 40, 50 * 40 + 20}));
  EXPECT_EQ(lines[5].to, (Point{100 * 40, 100 * 40}));
  EXPECT_EQ(lines[8].from.y, 50 * 40);
  EXPECT_EQ(lines[9].from.y, 100 * 40);
}

TEST_F(MutableTableTest, CentresTextWithItsSpacing) {
  SimpleTableRow& row = AddTable(2).AddRow();
  for (const ContentAlignment alignment : {AlignmentBegin, AlignmentMiddle}) {
    SimpleTableCell& cell = row.AddCell();
    cell.SetVerticalJustification(alignment);
    SimpleParagraph& paragraph = cell.AddGroup().AddParagraph();
    paragraph.ParagraphStyle().SetSpaceBefore(20).SetSpaceAfter(60);
    paragraph.AddTextRun("text");
  }
  const PageRecorder recorder = Paginate();
  ASSERT_EQ(recorder.pages.at(0).words.size(), 2u);
  // The spaces of 20 and 60 count as content, so centring has nothing to share out. Without the
  // 60, the second text would stand 30 points lower.
  EXPECT_EQ(recorder.pages[0].words[0].position.y, recorder.pages[0].words[1].position.y);
}

}  // namespace
}  // namespace flx::Layout
