/*
 * Turns on address detection in a view, has pages drawn, and asks for the link under a glyph.
 * Addresses turn up some time after a drawing was asked for, so WaitForLink polls for one that
 * must come, while GetLink is asked directly where none is due or the page has already given one.
 * The usual order is SetUrlExtraction, Update, then the wait. Edits to the document are made under
 * the view's lock, which is released before the next Update.
 */
#include "PDF/View/Interaction/LinkDetector.h"

#include <filesystem>

#include <gtest/gtest.h>

#include "PDF/View/TextPages.h"
#include "PDF/View/TiledDoc.h"

namespace flx::PDF {
namespace {

std::string GetLink(const PDFViewImpl& view, int page, int line) {
  const Common::Point point = view.ConvPagePtToScreenPt(GlyphAt(line, 8), page);
  return view.GetLinkAt(static_cast<int>(point.x), static_cast<int>(point.y)).uri;
}

// Nothing tells of a page that is done.
std::string WaitForLink(const PDFViewImpl& view, int page, int line) {
  while (GetLink(view, page, line).empty()) std::this_thread::yield();
  return GetLink(view, page, line);
}

class LinkDetectorThreads : public testing::Test {
protected:
  ShownDoc shown{MakeTextPages({{"See www.one.org.", "no link in here"},
                                {"to ann@two.org", "\\(at http://x.org/a\\(b\\)\\)"},
                                {"See www.three.org"},
                                {"See www.four.org"}})};
  PDFViewImpl& view = shown.view;
};

TEST_F(LinkDetectorThreads, FindsTheAddressesOfAllPagesThatAreShown) {
  view.SetUrlExtraction(true);
  // Nothing has been drawn since extraction was turned on, so there is no link yet.
  EXPECT_EQ(GetLink(view, 1, 0), "");
  view.Update();
  EXPECT_EQ(WaitForLink(view, 1, 0), "www.one.org");
  EXPECT_EQ(GetLink(view, 1, 1), "");
  EXPECT_EQ(WaitForLink(view, 2, 0), "ann@two.org");
  // The bracket that opens within the address belongs to it with its partner; the one that closes
  // the whole remark does not.
  EXPECT_EQ(GetLink(view, 2, 1), "http://x.org/a(b)");
  // Page 4 is not in sight yet, so its address is not looked for.
  EXPECT_EQ(GetLink(view, 4, 0), "");

  view.SetPagePresentationMode(e_facing);
  view.RotateClockwise();
  view.SetCurrentPage(4);
  EXPECT_EQ(WaitForLink(view, 3, 0), "www.three.org");
  EXPECT_EQ(WaitForLink(view, 4, 0), "www.four.org");
  view.SetDoc(shown.doc);
  view.SetUrlExtraction(false);
  view.Update();
  EXPECT_EQ(GetLink(view, 1, 0), "");
}

TEST_F(LinkDetectorThreads, FollowsTheJobsOfATiledView) {
  TiledDoc tiled(MakeTextPages({{"See www.one.org"}, {"See www.two.org"}}), e_facing, 407, 300);
  tiled.view.SetUrlExtraction(true);
  tiled.DrawAll();
  EXPECT_EQ(WaitForLink(tiled.view, 1, 0), "www.one.org");
  EXPECT_EQ(WaitForLink(tiled.view, 2, 0), "www.two.org");
}

TEST_F(LinkDetectorThreads, LosesNothingToInterruptions) {
  view.SetUrlExtraction(true);
  for (int i = 0; i < 30; ++i) {
    view.SetDoc(shown.doc);
    for (int pass = 0; pass < 3; ++pass) {
      view.Update();
      view.WaitForRendering();
      // The lock is a temporary and is released at once. Taking it in even rounds interrupts
      // whatever is still at work.
      if (i % 2 == 0) view.LockDoc();
    }
    view.Update();
    EXPECT_EQ(WaitForLink(view, 1, 0), "www.one.org");
    EXPECT_EQ(WaitForLink(view, 2, 1), "http://x.org/a(b)");
  }
}

TEST_F(LinkDetectorThreads, KeepsLinksWithTheirPage) {
  view.SetUrlExtraction(true);
  view.Update();
  WaitForLink(view, 1, 0);
  {
    const DocLock lock = view.LockDoc();
    shown.doc.PageRemove(shown.doc.GetPageIterator(1));
  }
  view.UpdatePageLayout();
  view.Update();
  EXPECT_EQ(WaitForLink(view, 1, 0), "ann@two.org");
  EXPECT_EQ(WaitForLink(view, 2, 0), "www.three.org");
}

TEST_F(LinkDetectorThreads, ReadsAnEditedPageAgain) {
  view.SetUrlExtraction(true);
  view.Update();
  WaitForLink(view, 1, 0);
  {
    const DocLock lock = view.LockDoc();
    shown.doc.GetPage(1).GetSDFObj()->Put("Contents", shown.doc.GetPage(2).GetContents());
  }
  view.Update();
  EXPECT_EQ(WaitForLink(view, 1, 1), "http://x.org/a(b)");
  EXPECT_EQ(GetLink(view, 1, 0), "ann@two.org");
}

TEST_F(LinkDetectorThreads, StartsLikeTheSearchOnFirstUse) {
  const auto count_threads = [] {
    // Linux keeps one entry here for each thread of the process.
    return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
  };
  // The second drawing starts the workers of the display cache.
  view.Update();
  view.WaitForRendering();
  const auto before = count_threads();
  view.Update();
  view.WaitForRendering();
  view.CancelFindText();
  view.CancelLinkify();
  view.SetUrlExtraction(true);
  PDFViewImpl().SetUrlExtraction(true);
  // Fewer threads are fine, as one may have ended meanwhile, but none may have been added.
  EXPECT_LE(count_threads(), before);
}

}  // namespace
}  // namespace flx::PDF
