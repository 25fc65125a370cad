/*
 * Selects text by dragging, by page points, from a saved record and from search highlights, then
 * checks the words and the pixels. Drag gives its points in page units and converts them to the
 * screen, so a test holds for any rotation or layout. Describe lists the words by page, and
 * IsMarked looks for inverted paper in the picture. Other tests edit the document under a lock and
 * check which selections survive.
 */
#include "PDF/View/Interaction/ViewSelection.h"

#include <gtest/gtest.h>

#include "PDF/Text/Search/TextSearch.h"
#include "PDF/View/ShownDoc.h"
#include "PDF/View/TextPages.h"

namespace flx::PDF {
namespace {

using Common::Point;

// Pages 1 and 2 are in sight.
class ViewSelectionTest : public testing::Test {
protected:
  // The two snap flags belong to the drag's start and end, whichever of them comes first in the
  // document.
  bool Drag(TextSelectionMode mode, int page1, Point from, int page2, Point to, bool snap_start = false,
            bool snap_end = false) {
    from = view.ConvPagePtToScreenPt(from, page1);
    to = view.ConvPagePtToScreenPt(to, page2);
    return view.SelectByPoints(mode, from.x, from.y, to.x, to.y, snap_start, snap_end);
  }
  // Each page as "number:words|".
  std::string Describe() {
    std::string all;
    for (int page = 1; page <= view.GetPageCount(); ++page) {
      if (!view.HasSelection(page)) continue;
      // Reading word by word turns line breaks into single spaces, so "two" and "red" on two lines
      // give "1:two red|".
      std::istringstream words(UString(view.GetSelection(page).text).ConvertToUtf8());
      all += std::to_string(page) + ':';
      for (std::string word; words >> word;) all += word + ' ';
      // Replaces the space after the last word.
      all.back() = '|';
    }
    return all;
  }
  // Whether the paper in the space after the first word of a line is inverted.
  bool IsMarked(int page, int line) const {
    // Lines begin with words of three letters, so glyph 3 is a space and has no ink that could
    // pass for a mark.
    const Point point = view.ConvPagePtToScreenPt(GlyphAt(line, 3), page);
    return shown.GetPicture().At(static_cast<int>(point.x), static_cast<int>(point.y)) == RGB{0, 0, 0};
  }

  ShownDoc shown{
      MakeTextPages({{"one two", "red fox"}, {"six ten", "big cat"}, {"old owl", "shy elk"}, {"new day"}})};
  PDFViewImpl& view = shown.view;
};

TEST_F(ViewSelectionTest, FollowsTheTextBetweenTwoPoints) {
  for (int turns = 0; turns < 4; ++turns, view.RotateClockwise()) {
    EXPECT_TRUE(Drag(e_select_flow, 1, GlyphAt(0, 3.6), 1, GlyphAt(1, 2.4)));
    EXPECT_EQ(Describe(), "1:two red|");
    // Dragged backwards from page 4 to page 2. The result is in page order, with page 3 taken
    // whole.
    EXPECT_TRUE(Drag(e_select_flow, 4, GlyphAt(0, 2.4), 2, GlyphAt(1, 3.6)));
    EXPECT_EQ(Describe(), "2:cat|3:old owl shy elk|4:new|");
  }
  // Page 0 asks for the first page that has a selection. A page without one answers with -1.
  EXPECT_EQ(view.GetSelection(0).page, 2);
  EXPECT_EQ(view.GetSelectionEndPage(), 4);
  EXPECT_EQ(view.GetSelection(1).page, -1);
  EXPECT_NE(view.GetSelection(2).html, "");

  // Between two pages.
  EXPECT_FALSE(Drag(e_select_flow, 1, GlyphAt(0, 0), 1, {50, -5}));
  EXPECT_FALSE(view.SelectByPagePoints(false, e_select_flow, 0, 0, 0, 0, -1, 1));
  // A selection that was refused leaves the earlier one in place.
  EXPECT_EQ(Describe(), "2:cat|3:old owl shy elk|4:new|");
}

TEST_F(ViewSelectionTest, SnapsEachEndOnItsOwnPage) {
  // Of "red fox", a start at 4.6 leaves out the f, which is glyph 4. Of "six", an end at 1.4 would
  // stop after "si", but snapping takes the whole word.
  Drag(e_select_flow, 1, GlyphAt(1, 4.6), 2, GlyphAt(0, 1.4), false, true);
  EXPECT_EQ(Describe(), "1:ox|2:six|");
  // The same points in reverse: now page 1 has the snapped end and gives "fox", while page 2 keeps
  // the bare "si".
  Drag(e_select_flow, 2, GlyphAt(0, 1.4), 1, GlyphAt(1, 4.6), false, true);
  EXPECT_EQ(Describe(), "1:fox|2:si|");
}

TEST_F(ViewSelectionTest, TakesTheWordsInARectangle) {
  // The corners may come in any order. Glyphs 4 to 6 of both lines hold the second words.
  EXPECT_TRUE(Drag(e_select_rect, 1, GlyphAt(1, 6), 1, GlyphAt(0, 4)));
  EXPECT_EQ(Describe(), "1:two fox|");
  EXPECT_TRUE(Drag(e_select_rect, 1, GlyphAt(1, 0), 2, GlyphAt(0, 2)));
  EXPECT_EQ(Describe(), "1:red|2:six|");
  EXPECT_FALSE(view.SelectByPoints(e_select_rect, 0, 0, 5, 5));
  EXPECT_TRUE(view.SelectByPagePoints(false, e_select_rect, 5, 235, 25, 260, 3, 3));
  EXPECT_EQ(Describe(), "3:old shy|");

  // Page 2 lies between the two by its number only.
  view.SetPagePresentationMode(e_facing_continuous);
  EXPECT_TRUE(view.SelectByPagePoints(false, e_select_rect, 5, 241, 190, 253, 1, 3));
  EXPECT_EQ(Describe(), "1:red fox|3:old owl|");
}

TEST_F(ViewSelectionTest, ReplacesWhatWasSelectedOutOfSight) {
  // Page 4 is out of sight; page points need no place on the screen.
  view.SelectByPagePoints(false, e_select_flow, 10, 253, 27, 253, 4, 4);
  EXPECT_EQ(Describe(), "4:new|");
  view.SetSelectionFlag(false);
  // With true for the whole document, the points and page numbers do not count.
  EXPECT_TRUE(view.SelectByPagePoints(true, e_select_rect, 0, 0, 0, 0, 0, 0));
  EXPECT_EQ(Describe(), "1:one two red fox|2:six ten big cat|3:old owl shy elk|4:new day|");
  EXPECT_EQ(view.GetSelection(4).html, "");
}

TEST_F(ViewSelectionTest, ReadsAnEditedPageAgain) {
  SDF::Obj* const first_contents = shown.doc.GetPage(1).GetContents();
  // Makes the view read the text of page 1, so that the drag after the edit would show old words
  // if they were kept.
  Drag(e_select_flow, 1, GlyphAt(0, -0.4), 1, GlyphAt(0, 2.4));
  {
    const DocLock lock = view.LockDoc();
    shown.doc.GetPage(1).GetSDFObj()->Put("Contents", shown.doc.GetPage(2).GetContents());
  }
  Drag(e_select_flow, 1, GlyphAt(0, -0.4), 1, GlyphAt(0, 2.4));
  EXPECT_EQ(Describe(), "1:six|");

  // As another view of the document would do it.
  {
    // Locks the document itself and not the view, so the view has to notice the change at its next
    // Update.
    const DocLock lock(&shown.doc.GetSDFDoc(), true);
    shown.doc.GetPage(1).GetSDFObj()->Put("Contents", first_contents);
  }
  view.Update();
  Drag(e_select_flow, 1, GlyphAt(0, -0.4), 1, GlyphAt(0, 2.4));
  EXPECT_EQ(Describe(), "1:one|");
}

TEST_F(ViewSelectionTest, ForgetsTheWordsOfAChangedPage) {
  view.SelectByPagePoints(true, e_select_flow, 0, 0, 0, 0, 0, 0);
  {
    const DocLock lock = view.LockDoc();
    shown.doc.GetPage(4).GetSDFObj()->PutArray("Annots");
  }
  // A new annotation array leaves the text alone, so the selection stays.
  EXPECT_EQ(view.GetSelectionEndPage(), 4);
  {
    const DocLock lock = view.LockDoc();
    shown.doc.GetPage(3).GetSDFObj()->Erase("Contents");
    // The text of page 3 is gone, and with it the selection on the other pages, already while the
    // lock is held.
    EXPECT_EQ(Describe(), "");
  }
  EXPECT_EQ(view.GetSelectionEndPage(), -1);
  Drag(e_select_flow, 1, GlyphAt(0, -0.4), 1, GlyphAt(0, 2.4));
  EXPECT_EQ(Describe(), "1:one|");
}

TEST_F(ViewSelectionTest, DoesNotPassToAnotherPage) {
  Drag(e_select_flow, 1, GlyphAt(0, -0.4), 1, GlyphAt(0, 2.4));
  view.UpdatePageLayout();
  // Laying out the same pages again must not drop the selection.
  EXPECT_EQ(Describe(), "1:one|");
  {
    const DocLock lock = view.LockDoc();
    shown.doc.PageRemove(shown.doc.GetPageIterator(1));
  }
  view.UpdatePageLayout();
  view.Update();
  // The selection went with the removed page and does not move to the one that is now number 1.
  EXPECT_EQ(Describe(), "");
  EXPECT_TRUE(shown.LooksFresh());
}

TEST_F(ViewSelectionTest, MarksOnceAlsoWhileTheRenderThreadDraws) {
  // The second round selects the same words again. Inverting their paper twice would make it
  // white, so the marks must not add up.
  for (int times = 0; times < 2; ++times) {
    Drag(e_select_flow, 1, GlyphAt(1, 0), 2, GlyphAt(0, 6));
    EXPECT_TRUE(!IsMarked(1, 0) && IsMarked(1, 1) && IsMarked(2, 0) && !IsMarked(2, 1));
  }
  // Holds the drawing that the scroll starts, so the selection changes in the middle of it.
  // Release lets it finish.
  shown.log.HoldPass([&] { view.Scroll(0, 30); });
  Drag(e_select_flow, 1, GlyphAt(0, 0), 1, GlyphAt(0, 6));
  shown.log.Release();
  EXPECT_TRUE(IsMarked(1, 0) && !IsMarked(1, 1) && !IsMarked(2, 0));
  view.ClearSelection();
  EXPECT_TRUE(shown.LooksFresh());
}

TEST_F(ViewSelectionTest, EndsWithTheDocumentOrItsDirection) {
  view.SelectByPagePoints(true, e_select_flow, 0, 0, 0, 0, 0, 0);
  // A change of reading direction drops the selection.
  view.SetRightToLeftLanguage(true);
  EXPECT_EQ(Describe(), "");
  view.SelectByPagePoints(true, e_select_flow, 0, 0, 0, 0, 0, 0);
  view.CloseDoc();
  EXPECT_FALSE(view.HasSelection(1));
  EXPECT_FALSE(view.SelectByPagePoints(true, e_select_flow, 0, 0, 0, 0, 0, 0));
}

TEST_F(ViewSelectionTest, ShowsARecordOrHighlightsInEveryMode) {
  Drag(e_select_flow, 3, GlyphAt(0, -0.4), 3, GlyphAt(1, 6.4));
  const PageSelection record = view.GetSelection(3);
  TextSearch search;
  search.Begin(shown.doc, UString(u"big cat"), TextSearch::CollectHighlights);
  int page = 0;
  UString text, context;
  Highlights highlights;
  search.Run(page, text, context, highlights);

  // Enlarged like this, a selection may lie out of sight, so the view has to scroll to it before
  // IsMarked can read its pixel.
  view.SetZoom(3);
  for (int mode = e_single_page; mode <= e_facing_continuous_cover; ++mode) {
    view.SetPagePresentationMode(static_cast<PagePresentationMode>(mode));
    // Four turns bring the view upright again, so the next mode starts as this one did.
    for (int turns = 0; turns < 4; ++turns, view.RotateClockwise()) {
      SCOPED_TRACE(testing::Message() << "mode " << mode << ", turns " << turns);
      EXPECT_TRUE(view.SetSelection(record));
      EXPECT_EQ(Describe(), "3:old owl shy elk|");
      EXPECT_TRUE(IsMarked(3, 0));
      EXPECT_TRUE(view.SelectByHighlights(highlights));
      EXPECT_EQ(Describe(), "2:big cat|");
      EXPECT_TRUE(IsMarked(2, 1));
    }
  }
  EXPECT_FALSE(view.SetSelection({9, record.quads}));
  EXPECT_FALSE(view.SelectByHighlights({}));
  // After these two refusals nothing is selected, while a drag that is refused keeps the old
  // selection.
  EXPECT_EQ(Describe(), "");
}

TEST_F(ViewSelectionTest, ScrollsToAQuadOnlyWhenItMust) {
  view.Scroll(0, 20);
  view.EnsureQuadVisible(1, ToQuad({10, 100, 50, 110}));
  // The quad was in sight already, so the position stays.
  EXPECT_EQ(view.GetVScrollPos(), 20);

  // In sight at the foot of a page that isn't current, and whose top is far away.
  view.SetZoom(4);
  view.ShowPagePoint(1, 5, 20);
  // The check below needs a quad on a page that is not the current one.
  ASSERT_EQ(view.GetCurrentPage(), 2);
  view.EnsureQuadVisible(1, ToQuad({10, 5, 50, 15}));
  // The point is the middle of the quad: (10 + 50) / 2 = 30 and (5 + 15) / 2 = 10.
  EXPECT_NEAR(view.ConvPagePtToScreenPt({30, 10}, 1).y, 200, 1);
}

}  // namespace
}  // namespace flx::PDF
