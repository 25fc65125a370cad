/*
 * Checks where a view puts its pages: how zooms are fitted and limited, how scrolling and the
 * current page behave, and how points convert between page and screen. Each test builds its own
 * ShownDoc, moves its view and compares the result with positions worked out by hand. Those follow
 * from pages of 200 by 300 units with gaps of 10 pixels, in a view of 224 by 400 pixels unless a
 * test resizes it.
 */
#include <gmock/gmock.h>

#include <cmath>

#include "PDF/View/ShownDoc.h"

namespace flx::PDF {
namespace {

using testing::ElementsAre;

MATCHER_P2(IsAt, x, y, "") {
  *result_listener << arg.x << ", " << arg.y;
  return std::abs(arg.x - x) < 1e-6 && std::abs(arg.y - y) < 1e-6;
}

TEST(ViewNavigation, FitsTheZoom) {
  const struct {
    PagePresentationMode mode;
    PageViewMode fit;
    // Gaps and four more pixels come off the width: (1004 - 4 - 20) / 200 = 4.9, and with two
    // pages and three gaps (1000 - 30) / 400 = 2.425. The height loses only its gaps: (620 - 20) /
    // 300 = 2. Fitting a page takes the smaller of the two.
    double zoom;
  } cases[] = {
      {e_single_continuous, e_fit_width, 4.9},
      {e_single_continuous, e_fit_height, 2},
      {e_single_page, e_fit_page, 2},
      {e_facing, e_fit_width, 2.425},
      {e_facing_continuous_cover, e_fit_page, 2},
  };
  for (const auto& c : cases) {
    ShownDoc shown(5);
    shown.view.OnSize(1004, 620, false);
    shown.view.SetPagePresentationMode(c.mode);
    shown.view.SetPageViewMode(c.fit);
    EXPECT_DOUBLE_EQ(shown.view.GetZoom(), c.zoom) << c.mode << ' ' << c.fit;
  }
}

TEST(ViewNavigation, AlignsASmallCanvas) {
  ShownDoc shown(1);
  EXPECT_EQ(shown.view.GetLayoutWidth(), 220);
  EXPECT_EQ(shown.view.GetLayoutHeight(), 320);
  // The canvas leaves 4 pixels of width and 80 of height unused. Alignment 0 halves them, which
  // gives the positions -2 and -40. The scroll by 5 must not move a canvas that fits.
  for (const auto& [alignment, scroll] : {std::pair(0, -40), {1, -80}, {-1, 0}}) {
    shown.view.SetVerticalAlign(alignment);
    shown.view.SetHorizontalAlign(alignment);
    shown.view.Update();
    shown.view.Scroll(5, 5);
    EXPECT_EQ(shown.view.GetVScrollPos(), scroll);
    EXPECT_EQ(shown.view.GetHScrollPos(), scroll / 20);
  }
}

TEST(ViewNavigation, LimitsTheZoom) {
  ShownDoc shown(2);
  EXPECT_FALSE(shown.view.SetZoom(1));
  // Values that can't be a zoom are refused and start no pass. Those merely out of range are
  // clamped to 0.01 or 500 below, and still count as a change.
  for (const double zoom : {0.0, -1.0, HUGE_VAL, std::nan("")}) EXPECT_FALSE(shown.view.SetZoom(zoom));
  EXPECT_THAT(shown.log.TakePasses(), ElementsAre());
  EXPECT_TRUE(shown.view.SetZoom(0.001));
  EXPECT_EQ(shown.view.GetZoom(), 0.01);
  EXPECT_TRUE(shown.view.SetZoom(1000));
  EXPECT_EQ(shown.view.GetZoom(), 500);
  // An empty rectangle sets no bound on the zoom, so the upper limit applies.
  EXPECT_TRUE(shown.view.ShowRect(2, {50, 50, 50, 50}));
  EXPECT_EQ(shown.view.GetZoom(), 500);
}

TEST(ViewNavigationHostile, TheCanvasFits32Bits) {
  // At zoom 500 a height of 9,000,000 would make 4.5e9 pixels, more than an int holds.
  for (const char* box : {"[0 0 200 9000000]", "[0 0 9999999999999 9999999999999]", "[0 0 0 0]"}) {
    ShownDoc shown(3, [&](int) { return std::string("/MediaBox ") + box; });
    shown.view.SetZoom(500);
    shown.view.RotateClockwise();
    shown.view.GotoLastPage();
    shown.view.Scroll(INT_MAX, INT_MAX);
    EXPECT_LT(std::max(shown.view.GetLayoutWidth(), shown.view.GetLayoutHeight()), 0x1p31) << box;
    EXPECT_TRUE(shown.LooksFresh()) << box;
  }
}

TEST(ViewNavigation, ZoomsAroundAPoint) {
  ShownDoc shown(9, GetOddEntries);
  shown.view.SetCurrentPage(5);
  const Common::Point on_page = shown.view.ConvScreenPtToPagePt({100, 120}, 5);
  shown.view.SetZoom(100, 120, 3.7);
  EXPECT_THAT(shown.view.ConvPagePtToScreenPt(on_page, 5), IsAt(100, 120));
  EXPECT_EQ(shown.view.GetPageViewMode(), e_free_zoom);
}

TEST(ViewNavigation, ScrollsWithinTheCanvas) {
  ShownDoc shown(3);
  shown.view.Scroll(0, -5);
  EXPECT_THAT(shown.log.TakePasses(), ElementsAre());
  shown.view.Scroll(0, 9999);
  // The canvas is 3 * 300 + 4 * 10 = 940 pixels high, and the view takes 400 of them.
  EXPECT_EQ(shown.view.GetVScrollPos(), 540);
  EXPECT_THAT(shown.view.GetVisiblePages(), ElementsAre(2, 3));
  shown.view.SetVScrollPos(-3);
  EXPECT_EQ(shown.view.GetVScrollPos(), 0);
  EXPECT_EQ(shown.view.GetPageNumberFromScreenPt(100, 330), 2);
  // Page 2 begins at 320, so 315 lies in the gap between the pages.
  EXPECT_EQ(shown.view.GetPageNumberFromScreenPt(100, 315), -1);
}

TEST(ViewNavigation, TheCurrentPageChangesOnceAnotherClearlyShowsMore) {
  ShownDoc shown(3);
  // Page 1 ends at 310, and page 2 begins at 320.
  for (const auto& [position, page] : {std::pair(119, 1), {121, 2}, {111, 2}, {109, 1}}) {
    // At 119 the view shows 191 rows of page 1 and 199 of page 2, too small a lead to switch; at
    // 121 it is 189 against 201. The way back needs a similar lead, so tiny scrolls to and fro
    // don't flip the page.
    shown.view.SetVScrollPos(position);
    EXPECT_EQ(shown.view.GetCurrentPage(), page) << position;
  }
}

TEST(ViewNavigation, StepsByRows) {
  // With two columns a step goes two pages on and stops at the last page: 1, 3, 4.
  const std::pair<PagePresentationMode, std::vector<int>> cases[] = {{e_single_page, {2, 3, 4}},
                                                                     {e_single_continuous, {2, 3, 4}},
                                                                     {e_facing, {3, 4}},
                                                                     {e_facing_cover, {3, 4}}};
  for (const auto& [mode, expected] : cases) {
    ShownDoc shown(4);
    shown.view.SetPagePresentationMode(mode);
    EXPECT_FALSE(shown.view.GotoPreviousPage());
    std::vector<int> pages;
    while (shown.view.GotoNextPage()) pages.push_back(shown.view.GetCurrentPage());
    EXPECT_EQ(pages, expected) << mode;
    EXPECT_FALSE(shown.view.SetCurrentPage(5));
    EXPECT_TRUE(shown.view.GotoFirstPage());
    EXPECT_THAT(shown.view.GetVisiblePages(), testing::Contains(1));
  }
}

TEST(ViewNavigation, KnowsFacingPages) {
  ShownDoc shown(4);
  EXPECT_EQ(shown.view.GetFacingPage(1), -1);
  shown.view.SetPagePresentationMode(e_facing);
  EXPECT_EQ(shown.view.GetFacingPage(1), 2);
  // Page 3 isn't in the spread that is shown, so it has no place on the canvas.
  EXPECT_EQ(shown.view.GetPageRectOnCanvas(3).x2, 0);
  shown.view.SetRightToLeftLanguage(true);
  EXPECT_GT(shown.view.GetPageRectOnCanvas(1).x1, shown.view.GetPageRectOnCanvas(2).x2);
  shown.view.SetPagePresentationMode(e_facing_cover);
  for (const auto& [page, other] : {std::pair(1, -1), {2, 3}, {3, 2}, {4, -1}})
    EXPECT_EQ(shown.view.GetFacingPage(page), other);
}

TEST(ViewNavigation, KeepsThePageThroughChangesOfLayout) {
  ShownDoc shown(40);
  shown.view.OnSize(224, 150);
  shown.view.SetCurrentPage(21);
  for (const int mode : {4, 2, 1, 6, 3, 2}) {
    shown.view.SetPagePresentationMode(PagePresentationMode{mode});
    EXPECT_EQ(shown.view.GetCurrentPage(), 21) << mode;
  }
  shown.view.RotateCounterClockwise();
  EXPECT_EQ(shown.view.GetCurrentPage(), 21);
}

TEST(ViewNavigation, ShowsPoints) {
  // Page 3 is narrower than its column, and hasn't been seen.
  ShownDoc shown(5, [](int page) { return page == 1 ? "/MediaBox [0 0 900 300]" : ""; });
  shown.view.SetZoom(4);
  shown.view.ShowPagePoint(3, 50, 200);
  EXPECT_THAT(shown.view.ConvPagePtToScreenPt({50, 200}), IsAt(0, 0));
  shown.view.ShowPagePoint(4, 50, 200, true);
  // The last argument centres the point, at 224 / 2 and 400 / 2.
  EXPECT_THAT(shown.view.ConvPagePtToScreenPt({50, 200}, 4), IsAt(112, 200));
  // The page is only 200 wide, so 999 lies outside it, and its upper left corner is shown instead.
  shown.view.ShowPagePoint(2, 999, 5);
  EXPECT_THAT(shown.view.ConvScreenPtToPagePt({0, 0}), IsAt(0, 300));
}

TEST(ViewNavigation, ShowsRectanglesOfTurnedPages) {
  const struct {
    const char* entries;
    double zoom, x, y;
  } cases[] = {{"", 5.6, 80, 150},
               {"/Rotate 90", 4.48, 80, 100},
               {"/Rotate 180", 5.6, 120, 100},
               {"/Rotate 270", 4.48, 120, 150}};
  for (const auto& c : cases) {
    ShownDoc shown(3, [&](int) { return c.entries; });
    // The corners come in no particular order; they span 40 by 50 units. Upright, the width
    // decides: 224 / 40 = 5.6. On its side the rectangle is 50 wide, and 224 / 50 = 4.48. The
    // corner that the rotation turns to the upper left has to land at the origin of the screen.
    EXPECT_TRUE(shown.view.ShowRect(2, {120, 100, 80, 150}));
    EXPECT_DOUBLE_EQ(shown.view.GetZoom(), c.zoom) << c.entries;
    EXPECT_THAT(shown.view.ConvScreenPtToPagePt({0, 0}, 2), IsAt(c.x, c.y)) << c.entries;
  }
}

TEST(ViewNavigation, SmartZoomFillsTheViewWithAParagraph) {
  DrawnPage page(
      "BT /F 8 Tf 9 TL 50 200 Td (Some words of a paragraph) Tj (that goes on for a while and) ' (ends in "
      "line three.) '"
      " 0 -100 Td (A caption of one line) Tj ET",
      "/Font << /F << /Type /Font /Subtype /Type1 /BaseFont /Helvetica >> >>", "/MediaBox [0 0 200 300]");
  ShownDoc shown(std::move(page.GetDoc()));
  const auto zoom_at = [&](double x, double y) {
    const Common::Point point = shown.view.ConvPagePtToScreenPt({x, y});
    return shown.view.SmartZoom(static_cast<int>(point.x), static_cast<int>(point.y));
  };
  // A single line isn't taken for a paragraph, and (-5, 195) is off the page.
  EXPECT_FALSE(zoom_at(80, 85));
  EXPECT_FALSE(zoom_at(-5, 195));
  EXPECT_TRUE(zoom_at(80, 195));
  // The text begins at 50, so about 10 units of margin stay visible beside it.
  EXPECT_NEAR(shown.view.ConvScreenPtToPagePt({0, 0}).x, 40, 1);
  EXPECT_NEAR(shown.view.ConvScreenPtToPagePt({224, 0}).x, 157, 3);
  EXPECT_FALSE(zoom_at(80, 195));
}

}  // namespace
}  // namespace flx::PDF
