/*
 * Selects text on small pages by dragging, by rectangle and by highlights, and checks the text,
 * quads and HTML. The glyphs of s_content are 6 wide, so Before can aim at a character by its
 * column. SinglePageTextSelection holds the selection of one page, and TextSelectionData gathers
 * several pages by number. The last test reads text from under annotations through the extractor.
 */
#include "PDF/Text/Select/TextSelection.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "PDF/Annots/Annot.h"
#include "PDF/Content/PagesDoc.h"
#include "PDF/Text/Search/Highlights.h"
#include "PDF/Text/TextPage.h"

namespace flx::PDF {
namespace {

using Common::Point;

// A paragraph of three lines, and far below it a line of its own.
const std::string s_content = At(100, 700, "one two thr\\256 exam-") + At(100, 688, "ple four five six") +
                              At(100, 676, "seven eight nine.") + At(100, 500, "a<b");

// In front of that character of a line.
Point Before(int character, double baseline) { return {100.0 + 6 * character + 1, baseline + 3}; }

std::string Utf8(const std::u16string& text) { return UString(text).ConvertToUtf8(); }

TEST(TextSelection, FollowsADragInReadingOrder) {
  const struct {
    Point from, to;
    bool snaps;
    const char* text;
    // From column 8 to column 6 of the next line the hyphen of exam- drops out and the ligature
    // gives two letters: "thrfi example fo". A quad covers one line.
    std::size_t quad_count;
  } cases[] = {
      {Before(1, 700), Before(1, 700), false, "", 0},
      {Before(1, 700), Before(2, 700), false, "n", 1},
      {Before(1, 700), Before(6, 700), false, "ne tw", 1},
      {Before(1, 700), Before(6, 700), true, "one two", 1},
      {Before(8, 700), Before(6, 688), false, "thrfi example fo", 2},
      {Before(14, 688), Before(1, 676), false, "six s", 2},
      {Before(12, 676), Before(2, 500), false, "nine.\r\na<", 2},
      {{50, 703}, {300, 703}, false, "one two thrfi exam-", 1},
      {{400, 100}, {450, 150}, false, "", 0},
  };
  for (const Common::Matrix2D& turn : {Common::Matrix2D(), Common::Matrix2D(0, 1, -1, 0, 750, 0)}) {
    TextPage page((turn.IsIdentity() ? "" : "0 1 -1 0 750 0 cm ") + s_content);
    SinglePageTextSelection selection;
    // The case is copied since Map and swap change its points.
    for (auto c : cases) {
      turn.Map(c.from.x, c.from.y);
      turn.Map(c.to.x, c.to.y);
      // The second round drags backwards and must select the same. The selection is used again
      // throughout, so a drag over nothing has to clear the text before it.
      for (int direction = 0; direction < 2; ++direction, std::swap(c.from, c.to)) {
        EXPECT_EQ(selection.SelectByStruct(c.from, c.to, page.GetPage(), 1, false, {c.snaps, c.snaps}),
                  c.quad_count > 0);
        EXPECT_EQ(Utf8(selection.GetText()), c.text) << turn.m_a;
        EXPECT_EQ(selection.GetQuads().size(), c.quad_count) << c.text;
      }
    }
  }
}

TEST(TextSelection, EndsItsQuadsAtTheGlyphs) {
  TextPage page(s_content);
  SinglePageTextSelection selection;
  selection.SelectByStruct(Before(1, 700), Before(6, 700), page.GetPage(), 1, false, {});
  const Rect box = GetQuadBBox(selection.GetQuads().at(0));
  EXPECT_NEAR(box.x1, 106, 1);
  EXPECT_NEAR(box.x2, 136, 1);
}

TEST(TextSelection, ReachesTheEdgesOfThePage) {
  TextPage page(s_content);
  SinglePageTextSelection selection;
  selection.SelectToPageEdge(Before(6, 700), page.GetPage(), false, false, {});
  EXPECT_EQ(Utf8(selection.GetText()), "one tw");
  // Column 14 is the second n of "nine."; snapping the start moves it back to column 12.
  selection.SelectToPageEdge(Before(14, 676), page.GetPage(), true, false, {true, false});
  EXPECT_EQ(Utf8(selection.GetText()), "nine.\r\na<b");
}

TEST(TextSelection, TakesWholeWordsFromARectangle) {
  TextPage page(s_content + "1 0 0 rg " + At(124, 500, "c"));
  SinglePageTextSelection selection;
  // The corners come in reverse order. The rectangle covers parts of "one", "two", "ple" and
  // "four", and takes them whole.
  selection.SelectByRect(Rect(126, 703, 110, 690), page.GetPage(), 1, false, false);
  EXPECT_EQ(Utf8(selection.GetText()), "one two\r\nple four");
  EXPECT_EQ(selection.GetQuads().size(), 2u);
  // The rectangle ends within the a, but with both flags set the whole line comes out, with a new
  // span where the colour changes.
  selection.SelectByRect(Rect(0, 0, 101, 503), page.GetPage(), 1, true, true);
  const std::string span = "<span style=\"font-family:Courier; font-size:10; color: #";
  EXPECT_EQ(selection.GetHtml(), span + "000000;\">a&lt;b </span>\n" + span + "FF0000;\">c<br></span>");
}

TEST(TextSelection, KeepsRightToLeftQuadsOnThePage) {
  TextPage page(At(100, 700, "AB C"));
  SinglePageTextSelection selection(true);
  ASSERT_TRUE(selection.SelectByStruct({125, 703}, Before(1, 700), page.GetPage(), 1, false, {}));
  // Read from the right, the C comes first. The drag ends in the B, so the quad starts at 106.
  EXPECT_EQ(Utf8(selection.GetText()), "C B");
  EXPECT_NEAR(GetQuadBBox(selection.GetQuads().at(0)).x1, 106, 1);
}

TEST(TextSelectionData, KeepsTheTextOfFewPages) {
  PagesDoc pages;
  for (int i = 1; i <= 5; ++i) pages.AddPage("/F 10 Tf " + At(100, 100, "page" + std::to_string(i)));
  const PDFDoc doc = pages.Open();
  TextSelectionData selection;
  for (int i = 1; i <= 5; ++i)
    selection.SelectByRect(Rect(0, 0, 600, 600), doc.GetPage(i), i, false, false, false);
  // Five pages were selected, but the page text is kept for the last two. The selected text itself
  // outlives that, as page 2 shows below.
  for (int i = 1; i <= 5; ++i) EXPECT_EQ(selection.FindPage(i)->HasPageText(), i > 3);
  selection.KeepPageRange(2, 4);
  EXPECT_EQ(selection.GetText(2), u"page2");
  EXPECT_EQ(selection.GetText(1), u"");
  EXPECT_EQ(selection.GetLastPageNum(), 4);
  selection.FindPage(3)->SetOwnerMark(7);
  EXPECT_EQ(selection.GetPageMark(3), 7);
  // A page without a selection answers with 0 instead of failing.
  EXPECT_EQ(selection.GetPageMark(1), 0);

  Highlights highlights;
  // The document has no page 0 or 9, so these are skipped. Position 1 and length 3 in "page3" give
  // "age", and the earlier selection is gone.
  for (const int page : {0, 3, 9}) highlights.Add({page, 1, 3});
  int first_page = 0;
  EXPECT_TRUE(selection.SelectByHighlights(doc, highlights, false, &first_page));
  EXPECT_EQ(std::tuple(first_page, selection.GetLastPageNum(), selection.GetText(3)),
            std::tuple(3, 3, u"age"));
}

TEST(TextExtractor, GivesTheTextUnderAnAnnotation) {
  const std::string first = "148 708 300 708 148 698 300 698 ", second = "100 696 136 696 100 686 136 686";
  TextPage page(s_content, "/Annots [<< /Subtype /Highlight /Rect [0 680 300 710] /QuadPoints [" + first +
                               first + second + "] >> << /Subtype /Square /Rect [99 499 109 510] >>]");
  page.Extract();
  // The first quad is listed twice, yet its text appears once.
  EXPECT_EQ(page.extractor.GetAnnotationText(Annot(page.GetPage().GetAnnot(0))).ConvertToUtf8(),
            "thrfi example fo ");
  // A Square has no quads, so its Rect counts. It ends at 109, within the "<", which is still
  // taken.
  EXPECT_EQ(page.extractor.GetAnnotationText(Annot(page.GetPage().GetAnnot(1))).ConvertToUtf8(), "a< ");
}

}  // namespace
}  // namespace flx::PDF
