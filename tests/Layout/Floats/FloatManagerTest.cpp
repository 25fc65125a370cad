/*
 * Paginates small documents with floating pictures and frames, and compares where images and words
 * were recorded. AddPicture anchors a picture in a paragraph, section or header; the tests then
 * change its ranges, alignment or offsets before they paginate. Recorded positions are in layout
 * units, 40 to a point, while page and image sizes are given in points. Since the font has a fixed
 * width, line breaks and word positions can be worked out by hand, and CountHiddenWords finds text
 * that a picture covers.
 */
#include "Layout/Floats/FloatManager.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <map>
#include <random>
#include <string>
#include <vector>

#include "Layout/Base/RunInfo.h"
#include "Layout/Model/SimpleBox.h"
#include "Layout/Model/SimpleFloatingBox.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "Layout/Model/SimpleGroup.h"
#include "Layout/Model/SimpleImage.h"
#include "Layout/Model/SimpleParagraph.h"
#include "Layout/Model/SimpleTable.h"
#include "Layout/PageRecorder.h"

namespace flx::Layout {
namespace {

using testing::ElementsAre;

// On pages of 200 by 200 points with margins of 20, in Courier: 10 points make 6 for each character.
class Floats : public testing::Test {
protected:
  // Leaves 160 by 160 points between the margins, from 20 to 180 in both directions. A line across
  // that width takes 26 characters.
  Floats() {
    m_pages.SetPageSize(200, 200);
    m_pages.SetMargins(20, 20, 20, 20);
  }

  // Gives "0 1 2 " for 3, with a space at the end. Recorded text has none there, so comparisons
  // either add one or go on with another word.
  static std::string GetWords(int count) {
    std::string text;
    for (int i = 0; i < count; ++i) text += std::to_string(i) + ' ';
    return text;
  }

  // Stands at the beginning of the column and at the top of its paragraph unless the test changes
  // that. Returns the floating box, not the image, so that ranges can be set and a caption added.
  static SimpleFloatingBox& AddPicture(iContentNode& parent, double width, double height,
                                       SpaceFillingMode mode = eSpaceFillingSquare) {
    SimpleFloatingBox& floating_box = parent.AddFloatingBox();
    floating_box.SetSpaceFillingMode(mode);
    floating_box.SetHorizontalRange(PageArea::Column);
    floating_box.SetVerticalRange(PageArea::Paragraph);
    SimpleImage& image = floating_box.AddImage();
    image.SetImageWidth(width);
    image.SetImageHeight(height);
    return floating_box;
  }

  PageRecorder Paginate() {
    PageRecorder recorder;
    EXPECT_TRUE(m_document.Paginate(m_pages, recorder, m_run_info));
    return recorder;
  }

  // How many words lie under pictures, at least in part.
  static int CountHiddenWords(const PageRecorder& recorder) {
    int count = 0;
    for (const PageRecorder::Page& page : recorder.pages) {
      for (const PageRecorder::Word& word : page.words) {
        const auto length = static_cast<std::int32_t>(word.text.size());
        // The ink is taken to be 5 points high above the position of the word, and half a point
        // narrower at either end. A word of two characters at x thus reaches from x + 20 to x +
        // 460, and one that merely touches a picture doesn't count.
        const Rect ink = {word.position.x + 20, word.position.y - 200, length * 240 - 40, 200};
        count += std::any_of(page.images.begin(), page.images.end(),
                             [&](const Rect& image) { return AreaQuadtree::Overlap(image, ink); });
      }
    }
    return count;
  }

  CourierDocument m_document;
  SimpleSectionDescription m_pages;
  RunInfo m_run_info;
};

// Columns are tried out in several lengths, and nothing of that may stay.
TEST_F(Floats, LeaveColumnsAboveAnotherSectionEquallyLong) {
  DocumentSection& first = m_document.CurrentSection();
  for (int i = 0; i < 2; ++i) first.AddRelativeColumn(1, false, 0);
  // Anchored outside the columns, this one must survive the attempts as well and be drawn once.
  AddPicture(first.GetOrCreateHeader(eOddPages).AddParagraph(), 10, 10);
  for (int i = 0; i < 12; ++i) {
    SimpleParagraph& paragraph = first.AddParagraph();
    if (i == 2) AddPicture(paragraph, 30, 30, eSpaceFillingTopAndBottom);
    paragraph.AddTextRun("a");
  }
  DocumentSection& second = m_document.AddSection();
  second.SetPageBreakType(eBreakContinuous);
  second.AddParagraph().AddTextRun("b");

  const PageRecorder recorder = Paginate();
  ASSERT_EQ(recorder.pages.size(), 1u);
  // One from the header and one from the third paragraph, neither lost nor doubled by the
  // attempts.
  EXPECT_EQ(recorder.pages[0].images.size(), 2u);
  const std::vector<PageRecorder::Word>& words = recorder.pages[0].words;
  // The picture takes up about three lines.
  EXPECT_EQ(
      std::count_if(words.begin(), words.end(), [](const auto& word) { return word.position.x >= 4000; }), 7);
  // The second column starts at 100 points, or 4000 units. With 7 of the 12 words there, words[4]
  // is the last one in the first column, and the next section must begin below it.
  EXPECT_GT(words.back().position.y, words[4].position.y);
}

TEST_F(Floats, StandWhereTheirRangesAndAlignmentsSay) {
  // Left, top, right and bottom differ, so that a mix-up shows. The content reaches from 20 to 160
  // across and from 30 to 150 down; a picture of 10 by 20 at its end and middle stands at 160 - 10
  // = 150 and 90 - 10 = 80.
  m_pages.SetMargins(20, 30, 40, 50);
  const struct {
    PageArea column, row;
    ContentAlignment x_alignment, y_alignment;
    Point place;  // in points
  } cases[] = {
      {PageArea::Page, PageArea::Page, AlignmentBegin, AlignmentBegin, {0, 0}},
      {PageArea::Page, PageArea::Page, AlignmentMiddle, AlignmentEnd, {95, 180}},
      {PageArea::Content, PageArea::Content, AlignmentEnd, AlignmentMiddle, {150, 80}},
      {PageArea::LeadingMargin, PageArea::LeadingMargin, AlignmentMiddle, AlignmentEnd, {5, 10}},
      {PageArea::TrailingMargin, PageArea::TrailingMargin, AlignmentBegin, AlignmentBegin, {160, 150}},
      // The first page is a right one.
      {PageArea::InnerMargin, PageArea::InnerMargin, AlignmentInside, AlignmentBegin, {0, 0}},
      {PageArea::OuterMargin, PageArea::OuterMargin, AlignmentOutside, AlignmentBegin, {190, 150}},
      {PageArea::Column, PageArea::Paragraph, AlignmentEnd, AlignmentBegin, {150, 30}},
  };
  SimpleParagraph& paragraph = m_document.AddParagraph();
  for (const auto& c : cases) {
    // As nothing has to give way to these pictures, they can overlap freely and don't disturb each
    // other's places.
    SimpleFloatingBox& picture = AddPicture(paragraph, 10, 20, eSpaceFillingNone);
    picture.SetHorizontalRange(c.column);
    picture.SetVerticalRange(c.row);
    picture.SetHorizontalAlignment(c.x_alignment);
    picture.SetVerticalAlignment(c.y_alignment);
  }
  SimpleFloatingBox& moved = AddPicture(paragraph, 10, 20, eSpaceFillingNone);
  moved.SetHorizontalRange(PageArea::Content);
  // The position is in layout units, so 80 are 2 points. The relative offset adds half of the 140
  // points between the margins, and both count from the left margin at 20.
  moved.SetXPosition(80);
  moved.SetXRelativeOffset(0.5);

  const std::vector<Rect> images = Paginate().pages.at(0).images;
  ASSERT_EQ(images.size(), std::size(cases) + 1);
  for (std::size_t i = 0; i < std::size(cases); ++i) {
    EXPECT_EQ(images[i].Origin(), cases[i].place * 40) << i;
  }
  EXPECT_EQ(images.back().x, (20 + 2 + 70) * 40);
}

TEST_F(Floats, CountFromTheSpaceBeforeTheirParagraph) {
  for (int i = 0; i < 2; ++i) {
    SimpleParagraph& paragraph = m_document.AddParagraph();
    paragraph.ParagraphStyle().SetSpaceBefore(30).SetSpaceAfter(10);
    AddPicture(paragraph, 10, 10, eSpaceFillingNone);
    paragraph.AddTextRun("text");
  }
  const PageRecorder::Page page = Paginate().pages.at(0);
  ASSERT_EQ(page.images.size(), 2u);
  // The picture stands at the top margin, 30 points of space above the text of its paragraph.
  EXPECT_EQ(page.images[0].y, 20 * 40);
  // The space after the first paragraph is part of that before the second.
  EXPECT_EQ(page.words.at(1).position.y - page.images[1].y, page.words.at(0).position.y - 20 * 40 - 10 * 40);
}

TEST_F(Floats, StandInTheMarginThatTheirFooterLeaves) {
  m_document.AddParagraph().AddTextRun("body");
  DocumentSection& footer = m_document.CurrentSection().GetOrCreateFooter(eOddPages);
  // This image makes the footer higher than the bottom margin of 20 points. The margin then begins
  // where the footer does, so the picture must stand level with the image and well above 180,
  // where the margin would begin otherwise.
  SimpleImage& content = footer.AddImage();
  content.SetImageWidth(5);
  content.SetImageHeight(30);
  SimpleFloatingBox& picture = AddPicture(footer.AddParagraph(), 10, 10, eSpaceFillingNone);
  picture.SetVerticalRange(PageArea::TrailingMargin);
  const std::vector<Rect> images = Paginate().pages.at(0).images;
  ASSERT_EQ(images.size(), 2u);
  EXPECT_EQ(images[0].y, images[1].y);
  EXPECT_LT(images[1].y, 150 * 40);
}

TEST_F(Floats, TextRunsRoundThem) {
  SimpleParagraph& paragraph = m_document.AddParagraph();
  // Lines are 60 points wide on the left and 40 on the right of it.
  AddPicture(paragraph, 60, 10).SetXPosition(60 * 40);
  // The column starts at 20, so the picture covers 80 to 140. "left12345" takes 54 of the 60
  // points on the left, and "right" 30 of the 40 on the right.
  paragraph.AddTextRun("left12345 right left 9876 5432 all of the line");
  const PageRecorder recorder = Paginate();
  std::vector<std::pair<std::string, int>> words;
  for (const PageRecorder::Word& word : recorder.pages.at(0).words) {
    words.emplace_back(word.text, word.position.x / 40);
  }
  using Word = std::pair<std::string, int>;
  // The picture is only as high as the first line. The second one uses the full width: each word
  // starts 6 points for each character and space further on, until "line" would reach from 176 to
  // 200, beyond the margin at 180.
  EXPECT_THAT(words, ElementsAre(Word("left12345", 20), Word("right", 140), Word("left", 20),
                                 Word("9876", 50), Word("5432", 80), Word("all", 110), Word("of", 134),
                                 Word("the", 152), Word("line", 20)));
}

TEST_F(Floats, LayersLieInTheirOrder) {
  SimpleParagraph& paragraph = m_document.AddParagraph();
  // The width tells them apart.
  const struct {
    int width, z_height;
    bool is_behind;
  } pictures[] = {{1, 5, true}, {2, -3, true}, {3, 7, false}, {4, 2, false}, {5, 7, false}, {6, 9, true}};
  for (const auto& p : pictures) {
    SimpleFloatingBox& picture = AddPicture(paragraph, p.width, 1, eSpaceFillingNone);
    picture.SetZHeight(p.z_height);
    picture.SetIsBehindText(p.is_behind);
  }
  const PageRecorder recorder = Paginate();
  std::vector<int> widths;
  for (const Rect& image : recorder.pages.at(0).images) widths.push_back(image.width / 40);
  // Pictures behind the text come first, by height: -3, 5, 9. Those before it follow with 2, 7, 7,
  // so even the highest one behind is drawn before the lowest one in front. Equal heights keep the
  // order in which they were added, 3 before 5.
  EXPECT_THAT(widths, ElementsAre(2, 1, 6, 4, 3, 5));
}

TEST_F(Floats, FramesTooLongForAPageStandInTheFlow) {
  m_document.AddParagraph().AddTextRun("before");
  SimpleFloatingBox& frame = m_document.CurrentSection().AddFloatingBox();
  frame.SetSpaceFillingMode(eSpaceFillingSquare);
  SimpleBox& box = frame.AddBox();
  box.SetSize(eRightDir, 80);
  box.SetVerticalScalability(BoxExpandToContents);
  // The 200 words are 690 characters long, far too much for one page at this width. The frame must
  // be split like ordinary text, and its words must stay between those of its neighbours.
  box.AddGroup().AddParagraph().AddTextRun(GetWords(200));
  m_document.AddParagraph().AddTextRun("behind");
  const PageRecorder recorder = Paginate();
  EXPECT_EQ(recorder.Text(), "before " + GetWords(200) + "behind");
  EXPECT_GT(recorder.pages.size(), 2u);
}

// The page could hold it, but not between its margins.
TEST_F(Floats, FramesTooLongForAColumnStandInTheFlow) {
  m_document.AddParagraph().AddTextRun("before");
  SimpleFloatingBox& frame = m_document.CurrentSection().AddFloatingBox();
  frame.SetSpaceFillingMode(eSpaceFillingSquare);
  frame.SetVerticalRange(PageArea::Paragraph);
  SimpleBox& box = frame.AddBox();
  box.SetSize(eRightDir, 80);
  box.SetVerticalScalability(BoxExpandToContents);
  // At 13 characters to a line, the 66 words take about 16 lines.
  box.AddGroup().AddParagraph().AddTextRun(GetWords(66));
  m_document.AddParagraph().AddTextRun("behind");
  const PageRecorder recorder = Paginate();
  EXPECT_EQ(recorder.Text(), "before " + GetWords(66) + "behind");
  EXPECT_EQ(recorder.pages.size(), 2u);
  // Text must not run on into the bottom margin, which begins at 180 points.
  for (const PageRecorder::Page& page : recorder.pages)
    for (const PageRecorder::Word& word : page.words)
      EXPECT_LE(word.position.y, ToLayoutUnits(180)) << word.text;
}

TEST_F(Floats, InitialsLeaveTheLineAboveThemAlone) {
  m_document.AddParagraph().AddTextRun("above");
  SimpleFloatingBox& frame = m_document.CurrentSection().AddFloatingBox();
  frame.SetSpaceFillingMode(eSpaceFillingSquare);
  frame.SetHorizontalRange(PageArea::Column);
  frame.SetVerticalRange(PageArea::Paragraph);
  SimpleBox& box = frame.AddBox();
  box.SetHorizontalScalability(BoxExpandToContents);
  box.SetVerticalScalability(BoxExpandToContents);
  SimpleParagraph& initial = box.AddGroup().AddParagraph();
  // The line is half as high as the letter, so the frame is lower than the glyph in it.
  initial.ParagraphStyle().SetLineHeightExact(20);
  initial.AddTextRun("I").TextStyle().SetPointSize(40);
  m_document.AddParagraph().AddTextRun("beside");
  const PageRecorder recorder = Paginate();
  std::map<std::string, std::int32_t> places;
  for (const PageRecorder::Word& word : recorder.pages[0].words) places[word.text] = word.position.x;
  EXPECT_EQ(places["above"], 800);
  EXPECT_EQ(places["I"], 800);
  // The letter is 40 points high and so 24 wide. The paragraph behind the frame must start to the
  // right of it, while the one above keeps its place at the margin of 20 points, or 800 units.
  EXPECT_GE(places["beside"], 800 + 24 * 40);
}

TEST_F(Floats, GoToTheNextPageWithTheirParagraphs) {
  // Makes nine lines, the first with 12 words and the others with up to 9. That leaves less than
  // the 100 points which the next picture needs, so picture and paragraph move on together.
  m_document.AddParagraph().AddTextRun(GetWords(80));
  SimpleParagraph& paragraph = m_document.AddParagraph();
  AddPicture(paragraph, 50, 100);
  paragraph.AddTextRun("beside");
  // Needs 140 points, but the second page has only 60 left below the picture before. The caption
  // is part of the floating box and goes along.
  AddPicture(m_document.CurrentSection(), 50, 140).AddParagraph().AddTextRun("caption");
  const PageRecorder recorder = Paginate();
  ASSERT_EQ(recorder.pages.size(), 3u);
  EXPECT_EQ(recorder.pages[0].images.size(), 0u);
  EXPECT_EQ(recorder.pages[1].Text(), "beside");
  EXPECT_EQ(recorder.pages[1].images.size(), 1u);
  EXPECT_EQ(recorder.pages[2].images.size(), 1u);
  EXPECT_EQ(recorder.pages[2].Text(), "caption");
}

// The first one moves the end of the text, and with it the second one, to the next page.
TEST_F(Floats, LeaveNoGapInTheTextWhenTheyGoToTheNextPage) {
  SimpleParagraph& paragraph = m_document.AddParagraph();
  paragraph.AddTextRun(GetWords(20));
  AddPicture(paragraph, 50, 60, eSpaceFillingTopAndBottom);
  SimpleParagraph& text = m_document.AddParagraph();
  text.AddTextRun(GetWords(60));
  AddPicture(text, 50, 100);
  const PageRecorder recorder = Paginate();
  ASSERT_EQ(recorder.pages.size(), 2u);
  EXPECT_EQ(recorder.pages[1].images.size(), 1u);
  std::map<std::int32_t, std::int32_t> starts;
  // Keeps the first word recorded for each line, since emplace doesn't replace an entry. The
  // second picture stands at the left of the column, so a line that still made way for it would
  // start further right than 800.
  for (const PageRecorder::Word& word : recorder.pages[0].words)
    starts.emplace(word.position.y, word.position.x);
  for (const auto& [line, start] : starts) EXPECT_EQ(start, 800) << line;
}

// On each page there is room for 160 points.
TEST_F(Floats, ThatFillTheWidthStayAboveTheMargin) {
  const struct {
    const char* name;
    int height;
    std::string before, behind;
  } cases[] = {{"reaches into the margin", 60, "", "text "},
               {"leaves no room for its text", 35, "", "text "},
               {"belongs to the third line", 60, GetWords(20), "text "},
               {"alone", 60, "", ""}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    CourierDocument document;
    // Takes up 120 of the 160 points, so 40 remain. A picture of 60 is too high for them; one of
    // 35 fits but leaves 5, too little for a line of text. In either case the picture has to move.
    SimpleImage& filler = document.CurrentSection().AddImage();
    filler.SetImageWidth(1);
    filler.SetImageHeight(120);
    SimpleParagraph& paragraph = document.AddParagraph();
    // The 20 words fill two lines, the first with 12 words, and "text" no longer fits behind the
    // other 8. These lines could stay on the first page, but the picture belongs to the top of the
    // paragraph and takes them along.
    paragraph.AddTextRun(c.before);
    AddPicture(paragraph, 50, c.height, eSpaceFillingTopAndBottom);
    paragraph.AddTextRun(c.behind);
    document.AddParagraph().AddTextRun("end");
    PageRecorder recorder;
    ASSERT_TRUE(document.Paginate(m_pages, recorder, m_run_info));
    ASSERT_EQ(recorder.pages.size(), 2u);
    // This is the filler alone.
    EXPECT_EQ(recorder.pages[0].images.size(), 1u);
    ASSERT_EQ(recorder.pages[1].images.size(), 1u);
    EXPECT_EQ(recorder.pages[1].images[0].y, 20 * 40);
    EXPECT_EQ(recorder.pages[1].Text(), c.before + c.behind + "end");
    EXPECT_EQ(CountHiddenWords(recorder), 0);
  }
}

TEST_F(Floats, ThatFillTheWidthHaveAnEmptyLineBelowThem) {
  std::vector<std::int32_t> positions;
  for (const char* const text : {"text", ""}) {
    CourierDocument document;
    SimpleParagraph& paragraph = document.AddParagraph();
    AddPicture(paragraph, 50, 30, eSpaceFillingTopAndBottom);
    paragraph.AddTextRun(text);
    document.AddParagraph().AddTextRun("end");
    PageRecorder recorder;
    ASSERT_TRUE(document.Paginate(m_pages, recorder, m_run_info));
    positions.push_back(recorder.pages.at(0).words.back().position.y);
  }
  // The paragraph without text must take up a line below its picture just like the one with text,
  // so "end" lands at the same height in both documents.
  EXPECT_EQ(positions[0], positions[1]);
}

TEST_F(Floats, ThatFillTheWidthMoveOtherColumnsOnlyWhereTheyReach) {
  const struct {
    int width;
    bool moves_other;
  } cases[] = {{50, false}, {130, true}};
  for (const auto& c : cases) {
    CourierDocument document;
    // Gives two columns of 70 points with 20 between them, from 20 to 90 and from 110 to 180. A
    // picture of 50 ends at 70, inside the first one, while one of 130 reaches to 150 in the
    // second.
    for (const double space : {20, 0}) document.CurrentSection().AddRelativeColumn(50, false, space);
    SimpleParagraph& paragraph = document.AddParagraph();
    AddPicture(paragraph, c.width, 30, eSpaceFillingTopAndBottom);
    paragraph.AddTextRun("one\rtwo");
    PageRecorder recorder;
    ASSERT_TRUE(document.Paginate(m_pages, recorder, m_run_info));
    const auto& words = recorder.pages.at(0).words;
    ASSERT_EQ(words.size(), 2u);
    // "two" stands at the top of the second column. If it is level with "one", it was moved below
    // the picture too.
    EXPECT_EQ(words[1].position.y == words[0].position.y, c.moves_other) << c.width;
  }
}

TEST_F(Floats, HaveRoomInTheirCells) {
  SimpleTable& table = m_document.AddTable();
  table.SetNumColumns(1);
  table.SetColumnWidth(0, 100);
  SimpleParagraph& paragraph = table.AddRow().AddCell().AddGroup().AddParagraph();
  AddPicture(paragraph, 30, 50);
  paragraph.AddTextRun("text");
  m_document.AddParagraph().AddTextRun("end");
  const PageRecorder::Page page = Paginate().pages.at(0);
  EXPECT_EQ(page.words.back().text, "end");
  EXPECT_EQ(page.words.back().position.x, 20 * 40);
  // The text of the cell is a single line, so the row must have grown for the picture. What
  // follows the table starts below the picture and at the margin, without making way for it.
  EXPECT_GT(page.words.back().position.y, page.images.at(0).y + 50 * 40);
}

// The text of the first column is there before the picture comes.
TEST_F(Floats, KeepTextOfEarlierColumnsAway) {
  const struct {
    const char* name;
    int words_before;
    std::size_t page;
  } cases[] = {{"there is room for the picture and its text", 45, 0},
               {"its text must leave the page", 98, 1}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    CourierDocument document;
    for (const double space : {20, 0}) document.CurrentSection().AddRelativeColumn(50, false, space);
    document.AddParagraph().AddTextRun(GetWords(c.words_before));
    SimpleParagraph& paragraph = document.AddParagraph();
    SimpleFloatingBox& picture = AddPicture(paragraph, 60, 30);
    picture.SetHorizontalRange(PageArea::Page);
    // Covers 70 to 130 points, and with that the last 20 points of the first column and the first
    // 20 of the second. Its height is fixed on the page as well, from 50 to 80, so lines placed
    // earlier have to be broken anew.
    picture.SetHorizontalAlignment(AlignmentMiddle);
    picture.SetVerticalRange(PageArea::Page);
    picture.SetYPosition(50 * 40);
    paragraph.AddTextRun("anchor");
    PageRecorder recorder;
    ASSERT_TRUE(document.Paginate(m_pages, recorder, m_run_info));
    EXPECT_EQ(CountHiddenWords(recorder), 0);
    // Breaking lines again must not lose or repeat words, nor change their order.
    EXPECT_EQ(recorder.Text(), GetWords(c.words_before) + "anchor");
    // With 98 words there is no room left for the anchor on the first page once lines make way for
    // the picture. Both must then go to the second page together.
    ASSERT_EQ(recorder.pages.size(), c.page + 1);
    EXPECT_EQ(recorder.pages[c.page].images.size(), 1u);
    EXPECT_EQ(recorder.pages[c.page].words.back().text, "anchor");
  }
}

TEST_F(Floats, KeepTheTextOfTheirCellsAtTheTop) {
  for (const ContentAlignment alignment : {AlignmentBegin, AlignmentMiddle, AlignmentEnd}) {
    CourierDocument document;
    SimpleTable& table = document.AddTable();
    table.SetNumColumns(2);
    for (const std::uint32_t column : {0, 1}) table.SetColumnWidth(column, 80);
    SimpleTableRow& row = table.AddRow();
    SimpleTableCell& cell = row.AddCell();
    cell.SetVerticalJustification(alignment);
    SimpleParagraph& paragraph = cell.AddGroup().AddParagraph();
    AddPicture(paragraph, 30, 30);
    paragraph.AddTextRun("beside the picture");
    // Makes the row higher than the text and picture need. Without this spare height the three
    // alignments would have nothing to shift, and the test would show nothing.
    row.AddCell().SetHeight(120);
    PageRecorder recorder;
    ASSERT_TRUE(document.Paginate(m_pages, recorder, m_run_info));
    EXPECT_EQ(CountHiddenWords(recorder), 0) << alignment;
  }
}

TEST_F(Floats, StandAtTheCharacterThatTheyFollow) {
  m_document.AddParagraph().AddTextRun("some words before");
  SimpleParagraph& paragraph = m_document.AddParagraph();
  paragraph.ParagraphStyle().SetStartIndent(30);
  // Added before the text, so the element that it follows is the start of the paragraph. Its left
  // edge therefore includes the indent of 30 points.
  SimpleFloatingBox& picture = AddPicture(paragraph, 10, 10, eSpaceFillingNone);
  picture.SetHorizontalRange(PageArea::LastElement);
  picture.SetVerticalRange(PageArea::LastElement);
  paragraph.AddTextRun("text");
  const PageRecorder::Page page = Paginate().pages.at(0);
  const Rect image = page.images.at(0);
  EXPECT_EQ(image.x, (20 + 30) * 40);
  EXPECT_GT(image.y, page.words.at(0).position.y);
  // Word 3 is the first one of the second paragraph, after the three above it. The picture must
  // begin between the two lines of text.
  EXPECT_LT(image.y, page.words.at(3).position.y);
}

TEST_F(Floats, ThatLeaveNoRoomDontStopTheText) {
  for (const bool is_in_header : {false, true}) {
    SCOPED_TRACE(is_in_header);
    CourierDocument document;
    SimpleParagraph& paragraph = document.AddParagraph();
    paragraph.AddTextRun("before ");
    iContentNode& anchor =
        is_in_header ? document.CurrentSection().GetOrCreateHeader(eOddPages).AddParagraph() : paragraph;
    // Larger than the page in both directions, so there is no place beside or below it for text.
    // The words must come out all the same, on one page and under the picture, whether it is
    // anchored among them or in the header.
    SimpleFloatingBox& picture = AddPicture(anchor, 300, 300);
    picture.SetHorizontalRange(PageArea::Page);
    picture.SetVerticalRange(PageArea::Page);
    paragraph.AddTextRun(GetWords(20));
    PageRecorder recorder;
    ASSERT_TRUE(document.Paginate(m_pages, recorder, m_run_info));
    EXPECT_EQ(recorder.Text() + ' ', "before " + GetWords(20));
    EXPECT_EQ(recorder.pages.size(), 1u);
    EXPECT_EQ(recorder.pages[0].images.size(), 1u);
  }
}

// Pages with many floats are laid out several times.
TEST_F(Floats, NeitherHideNorLoseWords) {
  for (unsigned seed = 0; seed < 100; ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    // Both limits are included. The standard fixes the numbers of the generator but not those of
    // the distribution, so a seed can give different documents with different libraries.
    const auto pick = [&](int from, int to) { return std::uniform_int_distribution(from, to)(random); };
    CourierDocument document;
    std::string text;
    int word_count = 0;
    std::size_t picture_count = 0;
    // The numbers go on through the whole document, so each word occurs once and the text shows a
    // loss, a repetition or a wrong order.
    const auto add_words = [&](SimpleParagraph& paragraph, int count) {
      std::string words;
      for (; count > 0; --count) words += std::to_string(word_count++) + ' ';
      paragraph.AddTextRun(words);
      text += words;
    };
    for (int paragraphs = pick(1, 20); paragraphs > 0; --paragraphs) {
      SimpleParagraph& paragraph = document.AddParagraph();
      if (pick(0, 1) == 0) add_words(paragraph, pick(1, 20));
      if (pick(0, 1) == 0) {
        // The numbers picked here and for the alignment below are values of the enumerations.
        // Whoever renumbers these changes what gets tested.
        const auto mode = static_cast<SpaceFillingMode>(pick(4, 6));
        SimpleFloatingBox& picture = AddPicture(paragraph, pick(5, 100), pick(5, 60), mode);
        picture.SetHorizontalAlignment(static_cast<ContentAlignment>(pick(1, 5)));
        if (pick(0, 4) == 0) picture.SetVerticalRange(PageArea::Page);
        // From 5 points above the start of its range to 50 below, so a picture can also reach into
        // lines that were placed before its paragraph.
        picture.SetYPosition(40 * pick(-5, 50));
        for (const Direction side : s_all_sides) picture.SetExtraOuterPadding(side, 40 * pick(0, 9));
        ++picture_count;
      }
      // Follows the picture if there is one, so pictures get anchored before, between and behind
      // words. Zero words are possible, which leaves some paragraphs empty.
      add_words(paragraph, pick(0, 50));
    }
    PageRecorder recorder;
    ASSERT_TRUE(document.Paginate(m_pages, recorder, m_run_info));
    // The words end with a space that the recorded text lacks. If there are no words at all, the
    // left side is a lone space, and the right side needs one too.
    EXPECT_EQ(recorder.Text() + ' ', text + (text.empty() ? " " : ""));
    EXPECT_EQ(CountHiddenWords(recorder), 0);
    std::size_t drawn = 0;
    for (const PageRecorder::Page& page : recorder.pages) drawn += page.images.size();
    // However often a page is laid out, each picture must be drawn exactly once.
    EXPECT_EQ(drawn, picture_count);
  }
}

}  // namespace
}  // namespace flx::Layout
