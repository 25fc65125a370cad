/*
 * Lays out four pages of different sizes and compares where they land, written as "page@x,y ". The
 * sizes are chosen so that a wrong column width, row height or alignment changes some number. Lay
 * sets the mode and builds the grid, and ListVisible asks for the pages that overlap a rectangle.
 * With no spacing or margins, positions are plain sums of page sizes. Later tests add zoom,
 * rotation and documents with odd or missing pages.
 */
#include "PDF/View/Layout/PageLayout.h"

#include <sstream>

#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "PDF/Content/PagesDoc.h"
#include "SDF/PDFFile.h"

namespace flx::PDF {
namespace {

class PageLayoutTest : public testing::Test {
protected:
  // The boxes are 100 by 50, 200 by 60, 300 by 70 and 40 by 80. The layout keeps a pointer to the
  // document, so the document is declared before the view.
  PageLayoutTest() {
    for (const Rect& box :
         {Rect(0, 0, 100, 50), Rect(0, 0, 200, 60), Rect(0, 0, 300, 70), Rect(0, 0, 40, 80)})
      doc.PagePushBack(doc.PageCreate(box));
    view.layout.doc = &doc;
    view.column_spacing = view.row_spacing = view.horizontal_margin = view.vertical_margin = 0;
  }

  // The view and its layout each hold the mode and must agree. The page number decides what is
  // laid out in the modes that are not continuous.
  void Lay(PagePresentationMode mode, int page_number = 1) {
    view.mode = mode;
    view.layout.SetPagePresentationMode(mode);
    view.layout.LayoutCurrentPage(mode, page_number);
  }
  // As "page@x,y ".
  std::string ListVisible(const Rect& rect = Rect(0, 0, 9999, 9999)) {
    std::vector<PagePlacement> pages;
    view.GetVisiblePages(rect, pages, true);
    std::ostringstream list;
    for (const PagePlacement& page : pages) {
      list << page.page_number << '@' << page.x << ',' << page.y << ' ';
      // Checks along the way that the grid and a direct request for the placement agree with the
      // list.
      EXPECT_TRUE(view.layout.IsPageInGrid(page.page_number));
      EXPECT_EQ(view.GetPagePlacement(page.page_number, true).x, page.x);
    }
    return list.str();
  }

  PDFDoc doc;
  PageLayoutView view;
};

TEST_F(PageLayoutTest, PlacesPagesInEveryMode) {
  // Centred in one column, page 1 is at (300 - 100) / 2 = 100 and page 4 at (300 - 40) / 2 = 130.
  // In facing pairs the columns are as wide as their widest pages, 300 + 200 = 500. With alignment
  // 0 the pages meet at the gutter, so page 1 begins at 300 - 100 = 200. With 1 the pair moves to
  // the right edge, so page 3 begins at 500 - 40 - 300 = 160.
  const struct {
    PagePresentationMode mode;
    int page, alignment;
    bool right_to_left;
    double width, height;
    const char* pages;
  } cases[] = {
      {e_single_page, 3, 0, false, 300, 70, "3@0,0 "},
      {e_single_continuous, 1, 0, false, 300, 260, "1@100,0 2@50,50 3@0,110 4@130,180 "},
      {e_single_continuous, 1, -1, false, 300, 260, "1@0,0 2@0,50 3@0,110 4@0,180 "},
      {e_single_continuous, 1, 1, true, 300, 260, "1@200,0 2@100,50 3@0,110 4@260,180 "},
      {e_facing, 2, 0, false, 300, 60, "1@0,0 2@100,0 "},
      {e_facing, 3, 0, true, 340, 80, "3@40,0 4@0,0 "},
      {e_facing_cover, 1, 0, false, 200, 50, "1@100,0 "},
      {e_facing_cover, 1, 0, true, 200, 50, "1@0,0 "},
      {e_facing_cover, 3, 0, false, 500, 70, "2@0,0 3@200,0 "},
      {e_facing_cover, 4, 0, true, 80, 80, "4@40,0 "},
      {e_facing_continuous, 1, 0, false, 500, 140, "1@200,0 2@300,0 3@0,60 4@300,60 "},
      {e_facing_continuous, 1, -1, false, 500, 140, "1@0,0 2@100,0 3@0,60 4@300,60 "},
      {e_facing_continuous, 1, 1, false, 500, 140, "1@200,0 2@300,0 3@160,60 4@460,60 "},
      {e_facing_continuous, 1, 0, true, 500, 140, "1@200,0 2@0,0 3@200,60 4@160,60 "},
      {e_facing_continuous_cover, 1, 0, false, 500, 200, "1@200,0 2@0,50 3@200,50 4@160,120 "},
      {e_facing_continuous_cover, 1, -1, false, 500, 200, "1@200,0 2@0,50 3@200,50 4@0,120 "},
      {e_facing_continuous_cover, 1, 1, false, 500, 200, "1@200,0 2@0,50 3@200,50 4@460,120 "},
      {e_facing_continuous_cover, 1, 0, true, 500, 200, "1@200,0 2@300,50 3@0,50 4@300,120 "},
      {e_facing_continuous_cover, 1, -1, true, 500, 200, "1@0,0 2@300,50 3@0,50 4@0,120 "},
      {e_facing_continuous_cover, 1, 1, true, 500, 200, "1@0,0 2@300,50 3@0,50 4@460,120 "},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << "case " << &c - cases);
    // The alignment and the direction are also held twice, by the view and by its layout.
    view.row_alignment = view.layout.pair_alignment = c.alignment;
    view.right_to_left = view.layout.right_to_left = c.right_to_left;
    Lay(c.mode, c.page);
    EXPECT_EQ(ListVisible(), c.pages);
    EXPECT_EQ(view.layout.GetTotalWidth(), c.width);
    EXPECT_EQ(view.layout.GetTotalHeight(), c.height);
  }
}

TEST_F(PageLayoutTest, FindsWhatARectangleOverlaps) {
  // Spacing and margins are in pixels: at zoom 2 they take 5 and 2 units. Page 2 begins at 2 + 100
  // + 5 = 107 and the second row at 2 + 60 + 5 = 67.
  view.zoom = 2;
  view.column_spacing = view.row_spacing = 10;
  view.horizontal_margin = view.vertical_margin = 4;
  view.layout.pair_alignment = -1;
  Lay(e_facing_continuous);
  // Page 2 lies in the left column here.
  EXPECT_EQ(ListVisible(Rect(110, 0, 120, 10)), "2@107,2 ");
  // The gap between the rows runs from 62 to 67. Touching a page's edge does not count as
  // overlapping it.
  EXPECT_EQ(ListVisible(Rect(0, 62, 999, 67)), "");
  // Page 1 ends at 2 + 50 = 52, above the rectangle, although its row reaches down to 62.
  EXPECT_EQ(ListVisible(Rect(0, 61, 999, 68)), "2@107,2 3@2,67 4@307,67 ");
  EXPECT_EQ(ListVisible(Rect(0, 147, 999, 999)), "");
  // Without margins, so 67 - 2 = 65.
  EXPECT_EQ(view.GetPagePlacement(4, false).y, 65);

  Lay(e_facing);
  // Page 4 is not in the grid of pages 1 and 2, but still has a placement.
  const PagePlacement outside = view.GetPagePlacement(4, false);
  EXPECT_EQ(std::tuple(outside.page_number, outside.x, outside.y, outside.width), std::tuple(4, 5, 0, 40));
  EXPECT_FALSE(view.layout.IsPageInGrid(4));
}

TEST_F(PageLayoutTest, MeasuresTurnedAndTinyPages) {
  Lay(e_single_continuous);
  const Page page = doc.GetPage(2);
  page.SetRotation(Page::e_90);
  // The layout learns of the turned page through this call.
  view.layout.UpdatePage(page, 2);
  const PagePlacement turned = view.GetPagePlacement(2, false);
  EXPECT_EQ(std::tuple(turned.y, turned.width, turned.height), std::tuple(50, 60, 200));
  // The lower right corner of a page of 200 by 60 units. After a quarter turn clockwise it is at
  // the lower left, and y grows downwards in the layout.
  double x = 200, y = 0;
  turned.page_to_layout.Map(x, y);
  EXPECT_NEAR(x, 0, 1e-9);
  EXPECT_NEAR(y, 200, 1e-9);

  view.layout.view_rotation = Page::e_270;
  // The turns of page and view add up, 90 + 270 = 360, so the page is upright again.
  EXPECT_EQ(view.layout.GetPageSize(page).width, 200);
  page.SetBox(Page::e_crop, Rect(0, 0, 0.5, 10));
  EXPECT_EQ(view.layout.GetPageSize(page).width, 2.5);
}

TEST_F(PageLayoutTest, CopesWithMissingPages) {
  for (const int page_number : {-1, 0, 5}) {
    // Fills the grid first, so the layout for a missing page has something to clear.
    Lay(e_facing_continuous);
    EXPECT_EQ(view.GetPagePlacement(page_number, true).page_number, -1);
    Lay(e_facing, page_number);
    EXPECT_EQ(view.layout.GetColumnCount(), 0);
    EXPECT_EQ(view.GetPagePlacement(1, true).page_number, -1);
    EXPECT_EQ(ListVisible(), "");
  }
  const PDFDoc empty;
  view.layout.doc = &empty;
  EXPECT_THROW(Lay(e_single_continuous), Common::Exception);

  const PDFDoc boasting = PagesDoc().AddPage("").Open();
  // The tree claims two billion pages but has one. The rows must follow the pages that are really
  // there.
  IMPL_FLX_PDFDocGetPageTreeRoot(boasting.GetSDFDoc())->PutNumber("Count", 2e9);
  view.layout.doc = &boasting;
  Lay(e_single_continuous);
  EXPECT_EQ(view.layout.GetRowCount(), 1);

  SDF::PDFFile file;
  // The catalog leads straight to a page instead of a tree node, and that page counts as page 1.
  file.Add(1, "<< /Type /Catalog /Pages 2 0 R >>").Add(2, "<< /Type /Page /MediaBox [0 0 100 50] >>");
  const PDFDoc without_tree(file.AddXRef().Bytes());
  view.layout.doc = &without_tree;
  Lay(e_facing);
  EXPECT_EQ(ListVisible(), "1@0,0 ");
}

}  // namespace
}  // namespace flx::PDF
