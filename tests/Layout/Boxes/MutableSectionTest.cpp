/*
 * Paginates small documents and compares where their content lands with positions worked out by
 * hand. The fixture holds a document and the descriptions of its pages; a test fills both, and
 * Paginate lays them out afresh into a new recorder, so a test can change a setting and paginate
 * again. GetImages gives the left and top of each picture in points, with a bar between pages,
 * while positions read from the recorder's fields are in units, 40 to a point.
 */
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "Layout/Base/RunInfo.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "Layout/Model/SimpleImage.h"
#include "Layout/Model/SimpleParagraph.h"
#include "Layout/PageRecorder.h"

namespace flx::Layout {
namespace {

// Pages of 340 by 400 points with margins of 20 and 50, filled with pictures, whose sizes are exact.
class MutableSectionTest : public testing::Test {
protected:
  // The default description gets the same pages as the first section. The text area is 300 by 300
  // points and begins at 20,50.
  MutableSectionTest() {
    m_document.DefaultParagraphStyle().TextStyle().SetFontFace("Courier New");
    SetPages(m_document.CurrentSection(), 50, 50);
    SetPages(nullptr, 50, 50);
  }

  SimpleSectionDescription& SetPages(const DocumentSection& section, double top, double bottom) {
    return SetPages(&section, top, bottom);
  }
  // Null stands for the default description. Headers and footers are sections too, so they can
  // have margins of their own.
  SimpleSectionDescription& SetPages(const DocumentSection* section, double top, double bottom) {
    SimpleSectionDescription& pages = section ? m_description.CreateSectionDescription(section)
                                              : m_description.GetDefaultSectionDescription();
    pages.SetPageSize(340, 400);
    pages.SetMargins(20, top, 20, bottom);
    return pages;
  }
  // The break belongs to the section that it starts, but a continuous one also changes how the
  // section before it ends.
  DocumentSection& AddSection(PageBreakType type) {
    DocumentSection& section = m_document.AddSection();
    section.SetPageBreakType(type);
    SetPages(section, 50, 50);
    return section;
  }
  static void AddImage(iContentNode& node, double width, double height) {
    SimpleImage& image = node.AddImage();
    image.SetImageWidth(width);
    image.SetImageHeight(height);
  }
  static void AddPageNumber(iContentNode& node, const char* text) {
    SimpleParagraph& paragraph = node.AddParagraph();
    paragraph.AddTextRun(text);
    paragraph.AddDynamicTextRun(DynamicContentType::PageNum);
  }

  // Uses EXPECT because an ASSERT can't leave a function that returns a value. A layout that logs
  // a message fails the test even if every position is right.
  PageRecorder Paginate() {
    PageRecorder recorder;
    RunInfo run_info;
    EXPECT_TRUE(m_document.Paginate(m_description, recorder, run_info));
    EXPECT_EQ(run_info.GetSink().GetMessageCount(), 0u);
    return recorder;
  }

  SimpleFlowDocument m_document;
  PaginationDescription m_description;
};

TEST_F(MutableSectionTest, FillsColumnsByTheirRelativeWidths) {
  DocumentSection& section = m_document.CurrentSection();
  // The space after the last column doesn't count: 300 - 2 * 18 = 264, shared out as 66, 132 and
  // 66. The second column begins at 20 + 66 + 18 = 104 and the third at 104 + 132 + 18 = 254.
  for (const double width : {1, 2, 1}) section.AddRelativeColumn(width, false, 18);
  for (int i = 0; i < 5; ++i) AddImage(section, 10, 200);
  // Of 300 points, 264 are left for the columns.
  EXPECT_EQ(Paginate().GetImages(), "20,50 104,50 254,50 | 20,50 104,50 ");
}

TEST_F(MutableSectionTest, StartsOnThePageThatTheBreakAsksFor) {
  const struct {
    PageBreakType type;
    const char* images;
  } cases[] = {
      {eBreakNewPage, "20,50 | 20,50 "},
      {eBreakOddPage, "20,50 | | 20,50 "},
      {eBreakEvenPage, "20,50 | 20,50 "},
      {eBreakContinuous, "20,50 20,60 "},
  };
  AddImage(m_document.CurrentSection(), 10, 10);
  DocumentSection& section = AddSection(eBreakNewPage);
  AddImage(section, 10, 10);
  for (const auto& c : cases) {
    // Page 1 is taken by the first section. An odd break therefore leaves page 2 empty but still
    // puts it out, while an even break does the same as a new page.
    section.SetPageBreakType(c.type);
    EXPECT_EQ(Paginate().GetImages(), c.images) << c.type;
  }
}

TEST_F(MutableSectionTest, ContinuousSectionFollowsTheLongestColumn) {
  DocumentSection& first = m_document.CurrentSection();
  for (int i = 0; i < 2; ++i) first.AddRelativeColumn(1, false, 0);
  AddImage(first, 10, 250);
  AddImage(first, 10, 100);
  DocumentSection& second = AddSection(eBreakContinuous);
  AddImage(second, 10, 40);
  AddImage(second, 10, 40);
  // The second picture finds only 50 points left in the first column and moves to the other. The
  // next section starts at 50 + 250 = 300, and its second picture would end at 380, below the
  // limit of 350.
  EXPECT_EQ(Paginate().GetImages(), "20,50 170,50 20,300 | 20,50 ");

  // It can't share a page of another size.
  m_description.CreateSectionDescription(&second).SetPageWidth(500);
  EXPECT_EQ(Paginate().GetImages(), "20,50 170,50 | 20,50 20,90 ");
}

TEST_F(MutableSectionTest, EndsWithEqualColumnsAboveAContinuousSection) {
  DocumentSection& first = m_document.CurrentSection();
  for (int i = 0; i < 2; ++i) first.AddRelativeColumn(1, false, 0);
  // A column holds six of these, so twelve fill the first page and three are left for the second.
  for (int i = 0; i < 15; ++i) AddImage(first, 10, 50);
  DocumentSection& second = AddSection(eBreakContinuous);
  AddImage(second, 10, 40);
  const std::string full_page =
      "20,50 20,100 20,150 20,200 20,250 20,300 170,50 170,100 170,150 170,200 170,250 170,300 | ";
  // The three are split into two and one, so the next section can start at 150 instead of 200.
  EXPECT_EQ(Paginate().GetImages(), full_page + "20,50 20,100 170,50 20,150 ");
  second.SetPageBreakType(eBreakNewPage);
  // With no section below them the columns aren't evened out, and the first takes all three.
  EXPECT_EQ(Paginate().GetImages(), full_page + "20,50 20,100 20,150 | 20,50 ");
}

TEST_F(MutableSectionTest, KeepsTheSpaceBelowEqualColumns) {
  DocumentSection& first = m_document.CurrentSection();
  for (int i = 0; i < 3; ++i) first.AddRelativeColumn(1, false, 0);
  SimpleParagraph* const paragraphs[] = {&first.AddParagraph(), &first.AddParagraph()};
  for (SimpleParagraph* const paragraph : paragraphs) paragraph->AddTextRun("a");
  AddSection(eBreakContinuous).AddParagraph().AddTextRun("b");
  const auto get_distance = [&](double space) {
    for (SimpleParagraph* const paragraph : paragraphs) paragraph->ParagraphStyle().SetSpaceAfter(space);
    const PageRecorder recorder = Paginate();
    // From the second a to the b of the next section. The test compares two such distances, so the
    // height of a line, which depends on the font, drops out.
    return recorder.pages.at(0).words.at(2).position.y - recorder.pages.at(0).words.at(1).position.y;
  };
  EXPECT_EQ(get_distance(30), get_distance(0) + 30 * 40);
}

TEST_F(MutableSectionTest, TallHeadersAndFootersTakeRoomFromTheText) {
  DocumentSection& section = m_document.CurrentSection();
  for (int i = 0; i < 3; ++i) AddImage(section, 10, 100);
  DocumentSection& header = section.GetOrCreateHeader(eFirstPage);
  AddImage(header, 20, 60);
  // The header reaches from 30 to 30 + 60 = 90, past the section's top margin of 50, so the text
  // has to give way.
  SetPages(header, 30, 50);
  DocumentSection& footer = section.GetOrCreateFooter(eFirstPage);
  AddImage(footer, 20, 25);
  // The footer ends at 400 - 40 = 360 and so begins at 335. That leaves the text 245 points,
  // enough for two of its three pictures.
  SetPages(footer, 50, 40);
  // Text from 90 to 335 points, and on the second page, which has neither, from 50.
  EXPECT_EQ(Paginate().GetImages(), "20,30 20,335 20,90 20,190 | 20,50 ");
}

TEST_F(MutableSectionTest, HeadersGoByTheNumberThatThePageShows) {
  const struct {
    const char* name;
    bool has_first;
    int first_number;
    const char* headers;
  } cases[] = {
      {"first page", true, 1, "first1 even2 odd3"},
      {"no header for the first page", false, 1, "odd1 even2 odd3"},
      {"numbers from 4", true, 4, "first4 odd5 even6"},
      {"numbers from 0", false, 0, "even0 odd1 even2"},
  };
  DocumentSection& section = m_document.CurrentSection();
  // Only one picture of 200 fits on a page, which makes three pages.
  for (int i = 0; i < 3; ++i) AddImage(section, 10, 200);
  AddPageNumber(section.GetOrCreateHeader(eOddPages), "odd");
  AddPageNumber(section.GetOrCreateHeader(eEvenPages), "even");
  for (const auto& c : cases) {
    // The cases share one section, so the first header of an earlier case has to go before the
    // next is made.
    section.RemoveHeader(eFirstPage);
    if (c.has_first) AddPageNumber(section.GetOrCreateHeader(eFirstPage), "first");
    m_description.CreateSectionDescription(&section).SetFirstPageNumber(c.first_number);
    // The first header goes by the page's place in the section, even when the page shows 4. The
    // others go by whether the shown number is odd or even, and serve the first page too if it has
    // no header of its own.
    EXPECT_EQ(Paginate().Text(), c.headers) << c.name;
  }
}

TEST_F(MutableSectionTest, MirrorsMarginsOnEvenPages) {
  DocumentSection& section = m_document.CurrentSection();
  SimpleSectionDescription& pages = SetPages(section, 50, 50).SetRightMargin(60);
  for (int i = 0; i < 3; ++i) AddImage(section, 10, 200);
  EXPECT_EQ(Paginate().GetImages(), "20,50 | 20,50 | 20,50 ");
  pages.SetMirroredMargins(true);
  // On page 2 the margins of 20 and 60 change places, so the text begins at 60.
  EXPECT_EQ(Paginate().GetImages(), "20,50 | 60,50 | 20,50 ");
  pages.SetFirstPageNumber(2);
  // The shown number decides, not the place in the document: the pages are now 2, 3 and 4.
  EXPECT_EQ(Paginate().GetImages(), "60,50 | 20,50 | 60,50 ");
}

TEST_F(MutableSectionTest, PlacesTextInTheHeightOfItsPage) {
  DocumentSection& section = m_document.CurrentSection();
  for (int i = 0; i < 2; ++i) AddImage(section, 10, 200);
  section.SetVerticalAlignment(AlignmentMiddle);
  // Each picture leaves 100 of the 300 points free: half of that above it gives 50 + 50 = 100, and
  // all of it gives 150.
  EXPECT_EQ(Paginate().GetImages(), "20,100 | 20,100 ");
  section.SetVerticalAlignment(AlignmentEnd);
  EXPECT_EQ(Paginate().GetImages(), "20,150 | 20,150 ");
  // What shares its last page with the next section begins at the top.
  AddImage(AddSection(eBreakContinuous), 10, 50);
  // The section's first page goes back to the top as well, though nothing shares it.
  EXPECT_EQ(Paginate().GetImages(), "20,50 | 20,50 20,250 ");
}

TEST_F(MutableSectionTest, NumbersGoOnFromTheSectionBefore) {
  m_description.CreateSectionDescription(&m_document.CurrentSection()).SetFirstPageNumber(10);
  AddPageNumber(m_document.CurrentSection(), "a");
  AddPageNumber(AddSection(eBreakNewPage), "b");
  AddPageNumber(AddSection(eBreakContinuous), "c");
  AddPageNumber(AddSection(eBreakOddPage), "d");
  AddPageNumber(AddSection(eBreakEvenPage), "e");
  // The continuous section shares page 11 with b. The odd break then passes over 12, which stays
  // empty and adds no text.
  EXPECT_EQ(Paginate().Text(), "a10 b11 c11 d13 e14");
}

TEST_F(MutableSectionTest, EachPageHasOneHeaderFooterAndBorder) {
  DocumentSection& section = m_document.CurrentSection();
  for (const auto role : {eOddPages, eEvenPages}) {
    SimpleParagraph& header = section.GetOrCreateHeader(role).AddParagraph();
    header.AddTextRun("of ");
    // The total is settled only with the last page, yet the first page has to show it.
    header.AddDynamicTextRun(DynamicContentType::TotalNumPages);
    AddPageNumber(section.GetOrCreateFooter(role), "p");
  }
  SimpleBorder border;
  border.SetThickness(40);
  border.SetColor(s_black);
  for (const Direction side : s_all_sides) section.SetBorder(side, border);
  for (int i = 0; i < 2; ++i) section.AddRelativeColumn(1, false, 0);
  // Two of these go on a page, one in each column, so the fifth shares page 3 with the next
  // section, which must not bring a second set of lines.
  for (int i = 0; i < 5; ++i) AddImage(section, 10, 200);
  AddImage(AddSection(eBreakContinuous), 10, 50);

  const PageRecorder recorder = Paginate();
  ASSERT_EQ(recorder.pages.size(), 3u);
  for (std::size_t i = 0; i < 3; ++i) {
    EXPECT_EQ(recorder.pages[i].Text(), "of 3 p" + std::to_string(i + 1));
    ASSERT_EQ(recorder.pages[i].lines.size(), 4u);
    // The border follows the text area, from its top left corner at 20,50 to its bottom right one
    // at 320,350.
    EXPECT_EQ(recorder.pages[i].lines[0].from, (Point{20 * 40, 50 * 40}));
    EXPECT_EQ(recorder.pages[i].lines[1].to, (Point{320 * 40, 350 * 40}));
  }
}

TEST_F(MutableSectionTest, BreaksLeaveTheColumnOrThePage) {
  DocumentSection& section = m_document.CurrentSection();
  for (int i = 0; i < 3; ++i) section.AddRelativeColumn(1, false, 0);
  // The \r moves on to the next column and the \f to the next page, although the third column is
  // still empty.
  section.AddParagraph().AddTextRun("first\rcolumn\fpage");
  // In a header they do nothing.
  section.GetOrCreateHeader(eFirstPage).AddParagraph().AddTextRun("one\ftwo\rthree");

  const PageRecorder recorder = Paginate();
  ASSERT_EQ(recorder.pages.size(), 2u);
  EXPECT_EQ(recorder.pages[0].Text(), "one two three first column");
  // Word 4 is "column", after three words of the header. Columns are 100 wide, so the second
  // begins at 120.
  EXPECT_EQ(recorder.pages[0].words.at(4).position.x, 120 * 40);
  EXPECT_EQ(recorder.pages[1].Text(), "page");
}

TEST_F(MutableSectionTest, EmptySectionTakesUpALine) {
  AddImage(AddSection(eBreakContinuous), 10, 10);
  const PageRecorder recorder = Paginate();
  ASSERT_EQ(recorder.pages.size(), 1u);
  // Only a lower bound, because the height of the empty line depends on the font.
  EXPECT_GT(recorder.pages[0].images.at(0).y, 50 * 40);
}

TEST_F(MutableSectionTest, HeaderThatFillsThePageIsCutOff) {
  DocumentSection& section = m_document.CurrentSection();
  DocumentSection& header = section.GetOrCreateHeader(eOddPages);
  for (int i = 0; i < 20; ++i) AddImage(header, 20, 30);
  AddImage(section, 10, 10);
  const PageRecorder recorder = Paginate();
  ASSERT_EQ(recorder.pages.size(), 1u);
  // Eight pictures of the header and the one of the text. The header stops at 50 + 8 * 30 = 290,
  // which leaves the text the 60 points down to 350.
  EXPECT_EQ(recorder.pages[0].images.size(), 9u);
  EXPECT_EQ(recorder.pages[0].images.back(), (Rect{20 * 40, 290 * 40, 10 * 40, 10 * 40}));
}

TEST_F(MutableSectionTest, PagesWithoutASizeAreLetter) {
  // Each side is corrected by itself: a width of 0 becomes the 612 of Letter, while a huge height
  // is cut to 14400.
  m_description.CreateSectionDescription(&m_document.CurrentSection()).SetPageSize(0, 1e9);
  const PageRecorder recorder = Paginate();
  ASSERT_EQ(recorder.pages.size(), 1u);
  EXPECT_EQ(recorder.pages[0].width, 612 * 40);
  EXPECT_EQ(recorder.pages[0].height, 14400 * 40);
}

}  // namespace
}  // namespace flx::Layout
