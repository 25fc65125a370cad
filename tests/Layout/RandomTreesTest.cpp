/*
 * Builds random documents from a seed, paginates them, and checks that the recorded pages hold
 * each numbered word once and in order, and as many images as were put in. RandomTree fills its
 * public document and description while it is constructed, and counts words and images as it goes.
 * FillNode recurses through boxes, tables and floats and gives each container a stream number of
 * its own. The test splits the page text back into words and holds them against these counts.
 */
#include <gtest/gtest.h>

#include <map>
#include <random>
#include <sstream>
#include <string>
#include <vector>

#include "Layout/Base/RunInfo.h"
#include "Layout/Model/SimpleFloatingBox.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "Layout/Model/SimpleImage.h"
#include "Layout/Model/SimpleParagraph.h"
#include "Layout/Model/SimpleTable.h"
#include "Layout/PageRecorder.h"

namespace flx::Layout {
namespace {

// Documents of any shape, whose words are numbered within each cell or section. The widths are such that no
// word is cut.
class RandomTree {
public:
  RandomTree(unsigned seed, int float_share) : m_random(seed), m_float_share(float_share) {
    document.DefaultParagraphStyle().TextStyle().SetFontFace("Courier New").SetPointSize(6);
    const int section_count = Pick(1, 3);
    for (int i = 0; i < section_count; ++i) {
      FillSection(i == 0 ? document.CurrentSection() : document.AddSection());
    }
  }

  SimpleFlowDocument document;
  PaginationDescription description;
  // The number of words in each cell or section.
  std::map<int, int> word_counts;
  int image_count = 0;

private:
  int Pick(int from, int to) { return std::uniform_int_distribution(from, to)(m_random); }
  bool Chance(int percent) { return Pick(1, 100) <= percent; }

  void FillSection(DocumentSection& section) {
    SimpleSectionDescription& pages = description.CreateSectionDescription(&section);
    pages.SetPageSize(300, m_page_height);
    pages.SetMargins(20, 20, 20, 20);
    section.SetPageBreakType(static_cast<PageBreakType>(Pick(1, 4)));
    const int column_count = Pick(1, 3);
    for (int i = 0; i < column_count; ++i) section.AddRelativeColumn(Pick(1, 2), false, 5);
    FillNode(section, 0, Pick(1, 8));
  }

  void FillNode(iContentNode& node, int depth, int child_count) {
    // Taken before any child is made, so that nested calls get other numbers, while all paragraphs
    // directly in this node go on counting in the same stream.
    const int stream = m_next_stream++;
    for (int i = 0; i < child_count; ++i) {
      if (depth < 5 && Chance(m_float_share)) AddFloat(node.AddFloatingBox(), depth);
      // Kinds 7 to 9 are tables, so none start from depth 3 on. Boxes (6) can still nest there,
      // but with 1.5 children on average and one child in seven a box, the recursion dies out.
      const int kind = Pick(0, depth < 3 ? 9 : 6);
      if (kind < 5) {
        AddParagraph(node.AddParagraph(), stream);
      } else if (kind == 5) {
        AddImage(node.AddImage());
      } else if (kind == 6) {
        SimpleBox& box = node.AddBox();
        box.SetHorizontalScalability(BoxExpandToFill);
        box.SetVerticalScalability(static_cast<BoxScalability>(Pick(2, 4)));
        box.SetVerticalJustification(static_cast<ContentAlignment>(Pick(1, 5)));
        box.SetInnerPadding(eUpDir, Pick(0, 10));
        FillNode(box.AddGroup(), depth + 1, Pick(0, 3));
      } else {
        AddTable(node.AddTable(), depth + 1);
      }
    }
  }

  void AddFloat(SimpleFloatingBox& floating_box, int depth) {
    constexpr SpaceFillingMode modes[] = {eSpaceFillingNone, eSpaceFillingThrough, eSpaceFillingTight,
                                          eSpaceFillingSquare, eSpaceFillingTopAndBottom};
    floating_box.SetSpaceFillingMode(modes[Pick(0, 4)]);
    floating_box.SetHorizontalRange(static_cast<PageArea>(Pick(1, 10)));
    floating_box.SetVerticalRange(static_cast<PageArea>(Chance(50) ? 6 : Pick(1, 10)));
    floating_box.SetHorizontalAlignment(static_cast<ContentAlignment>(Pick(1, 5)));
    floating_box.SetVerticalAlignment(static_cast<ContentAlignment>(Pick(1, 5)));
    floating_box.SetYPosition(40 * Pick(-20, 50));
    floating_box.SetIsBehindText(Chance(30));
    for (const Direction side : s_all_sides) floating_box.SetExtraOuterPadding(side, 40 * Pick(0, 10));
    SimpleBox& box = floating_box.AddBox();
    box.SetSize(eRightDir, Pick(40, 200));
    box.SetVerticalScalability(BoxExpandToContents);
    // The content of a float starts at depth 3 or more, which keeps tables out of it: a float at
    // depth 0 fills its box at max(0, 2) + 1 = 3.
    FillNode(box.AddGroup(), std::max(depth, 2) + 1, Pick(0, 3));
  }

  void AddParagraph(SimpleParagraph& paragraph, int stream) {
    if (Chance(m_float_share)) {
      SimpleFloatingBox& floating_box = paragraph.AddFloatingBox();
      floating_box.SetSpaceFillingMode(eSpaceFillingSquare);
      floating_box.SetVerticalRange(PageArea::Paragraph);
      floating_box.SetHorizontalRange(PageArea::Column);
      AddImage(floating_box.AddImage());
    }
    std::string text;
    for (int count = Pick(0, Chance(10) ? 200 : 12); count > 0; --count) {
      // Stream 3 gets "3.0; 3.1; " and so on. The semicolon marks the end of a word for the test.
      text += std::to_string(stream) + '.' + std::to_string(word_counts[stream]++) + "; ";
    }
    paragraph.AddTextRun(text);
    paragraph.ParagraphStyle().SetSpaceBefore(Pick(0, 5)).SetSpaceAfter(Pick(0, 5));
  }

  void AddImage(SimpleImage& image) {
    ++image_count;
    image.SetImageWidth(Pick(1, 400));
    // One image in five may be up to three pages high, so images that fit no page occur too.
    image.SetImageHeight(Chance(20) ? Pick(1, 3 * m_page_height) : Pick(1, 30));
  }

  void AddTable(SimpleTable& table, int depth) {
    const std::uint32_t column_count = Pick(1, 4);
    table.SetNumColumns(column_count);
    for (std::uint32_t i = 0; i < column_count; ++i) table.SetColumnWidth(i, Pick(40, 120));
    table.SetHorizontalAlignment(static_cast<ContentAlignment>(Chance(70) ? 1 : Pick(1, 5)));
    table.SetLeftIndent(Pick(-5, 5));
    if (Chance(30)) table.SetCellSpacing(Pick(1, 5));
    for (int rows = Pick(1, 6); rows > 0; --rows) AddRow(table.AddRow(), column_count, depth);
  }

  void AddRow(SimpleTableRow& row, std::uint32_t column_count, int depth) {
    while (row.NumColumns() < column_count) {
      const std::uint32_t column = row.NumColumns();
      // Counts the columns from this one up to the next that already has a cell, so that a span
      // can't run into it. With 4 columns, the next free one being 1 and a cell in 3, room becomes
      // 2.
      std::uint32_t room = 1;
      while (column + room < column_count && !row.Cell(column + room)) ++room;
      const std::uint32_t span = Chance(30) ? Pick(1, room) : 1;
      SimpleTableCell& cell = Chance(80)   ? row.AddHMergedCell(span)
                              : Chance(80) ? row.AddVMergedCell(span, Pick(1, 5))
                                           : row.BeginVMergedCell(span);
      if (Chance(20)) cell.SetHeight(Chance(20) ? Pick(1, 3 * m_page_height) : Pick(1, 40));
      cell.SetVerticalJustification(static_cast<ContentAlignment>(Pick(1, 3)));
      cell.SetInnerPadding(eDownDir, Pick(0, 5));
      if (Chance(90)) FillNode(cell.AddGroup(), depth, Pick(0, 3));
    }
  }

  std::mt19937 m_random;
  // How many of a hundred elements have a float before them.
  const int m_float_share;
  // Drawn from m_random, so it has to be declared after it: members are initialised in the order
  // of their declaration.
  int m_page_height = Pick(60, 400);
  int m_next_stream = 0;
};

TEST(RandomTreesHostile, EveryWordArrivesOnceAndInOrder) {
  for (unsigned seed = 0; seed < 100; ++seed) {
    SCOPED_TRACE(seed);
    // One seed in four has floats. With a share of 0, Chance is never true, as Pick starts at 1.
    RandomTree tree(seed, seed % 4 == 0 ? 20 : 0);
    PageRecorder recorder;
    RunInfo run_info;
    ASSERT_TRUE(tree.document.Paginate(tree.description, recorder, run_info));

    std::map<int, int> arrived;
    std::size_t image_count = 0;
    for (const PageRecorder::Page& page : recorder.pages) {
      image_count += page.images.size();
      // Words of neighbouring cells can touch.
      std::istringstream words(page.Text());
      for (std::string word; std::getline(words >> std::ws, word, ';');) {
        const int stream = std::stoi(word);
        // stoi stops at the dot and gives the stream. A lost, doubled or swapped word fails here:
        // after 3.0, the next word of stream 3 must be 3.1.
        ASSERT_EQ(word, std::to_string(stream) + '.' + std::to_string(arrived[stream]++));
      }
    }
    // Catches words missing from the end of a stream, which leave no gap to notice above. For a
    // stream that never showed up, arrived[stream] is 0.
    for (const auto& [stream, count] : tree.word_counts) ASSERT_EQ(arrived[stream], count) << stream;
    ASSERT_EQ(image_count, static_cast<std::size_t>(tree.image_count));
    ASSERT_EQ(run_info.GetSink().GetMessageCount(), 0u) << run_info.GetSink().GetMessageText(0);
  }
}

}  // namespace
}  // namespace flx::Layout
