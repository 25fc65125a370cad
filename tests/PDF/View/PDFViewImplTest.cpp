/*
 * Checks the pictures that a view draws and the threads that draw them. Some tests compare single
 * pixels or a whole picture with a known result; others make many moves and then ask LooksFresh
 * whether the picture is still right. A change to the document is made under a lock where a pass
 * could be reading it, and the view is told afterwards. The thread tests hold locks, cancel passes
 * or throw from callbacks, so a wrong wait shows up as a test that hangs. In the log of passes,
 * true stands for a cancelled one.
 */
#include <gmock/gmock.h>

#include <future>
#include <random>

#include "Common/Exception.h"
#include "PDF/Annots/Annot.h"
#include "PDF/DispCache/DispCache.h"
#include "PDF/View/ShownDoc.h"
#include "SDF/DocImpl.h"
#include "SDF/Obj.h"

namespace flx::PDF {
namespace {

using testing::ElementsAre;

constexpr RGB s_gray = {190, 190, 190};
// No content in these tests selects /G, so it can't change a colour by itself. Its presence among
// the resources is enough to have the page composited, which must give the same picture.
constexpr char s_blends[] = "/ExtGState << /G << /BM /Multiply >> >>";

// The page of 40 by 40 units lies at (12, 10), at zoom 1.
struct ShownPage : ShownDoc {
  explicit ShownPage(DrawnPage& page) : ShownDoc(std::move(page.GetDoc()), 64, 60) {}
  // Takes page coordinates, whose y axis points up: the lowest row of the page, y = 0, is row 10 +
  // 40 - 1 = 49 of the picture. Negative values reach the frame and the background.
  RGB At(int x, int y) const { return GetPicture().At(12 + x, 49 - y); }
};

// Does one random thing to the view. Nine of the sixteen numbers lead to a scroll, the commonest
// move, and the divisions by 97 and 7 give zooms and positions that aren't whole. The document
// needs at least one page, or the range for SetCurrentPage would be empty.
void MoveAtRandom(PDFViewImpl& view, std::mt19937& random) {
  // Both ends are included: pick(-40, 40) takes the remainder by 81, which is 0 to 80, and adds
  // -40.
  const auto pick = [&](int low, int high) { return low + static_cast<int>(random() % (high - low + 1)); };
  switch (pick(0, 15)) {
    case 0:
      view.SetZoom(pick(0, 200), pick(0, 200), pick(30, 400) / 97.0);
      break;
    case 1:
      return view.RotateClockwise();
    case 2:
      return view.SetPagePresentationMode(PagePresentationMode{pick(1, 6)});
    case 3:
      view.SetCurrentPage(pick(1, view.GetPageCount()));
      break;
    case 4:
      return view.OnSize(pick(150, 250), pick(150, 250));
    case 5:
      return view.SetVScrollPos(view.GetVScrollPos() + pick(-500, 500) / 7.0);
    case 6:
      return view.UpdateRect(Rect(pick(0, 200), pick(0, 200), pick(0, 200), pick(0, 200)));
    default:
      return view.Scroll(pick(-40, 40), pick(-90, 90));
  }
}

TEST(View, ShowsWhatPDFDrawDraws) {
  for (const char* entries : {"", "/Rotate 90", "/Rotate 180 /CropBox [20 30 180 280]"}) {
    ShownDoc shown(1, [&](int) { return entries; });
    // A page has 72 units to the inch, so 144 dots per inch equal zoom 2. Without spacing, and
    // with a view of the bitmap's size, both pictures must agree in each pixel.
    PDFDraw draw(144);
    const PDFDraw::Bitmap page = draw.GetBitmap(shown.doc.GetPage(1));
    shown.view.SetPageSpacing(0, 0, 0, 0);
    shown.view.SetZoom(2);
    shown.view.OnSize(page.width, page.height);
    EXPECT_EQ(shown.GetPicture().pixels, Picture(page.width, page.height, page.pixels).pixels) << entries;
  }
}

TEST(ViewThread, AnyMovesEndInAFreshPicture) {
  ShownDoc shown(11, GetOddEntries);
  std::mt19937 random(1);
  for (int step = 0; step < 400; ++step) {
    MoveAtRandom(shown.view, random);
    // The others are likely to be cancelled.
    if (random() % 3 == 0) continue;
    ASSERT_TRUE(shown.LooksFresh()) << step;
  }
}

TEST(View, AScrollDrawsOnlyWhatItUncovers) {
  ShownDoc shown(3);
  // The view isn't told of this, so pixels that it keeps still show the old contents, and pixels
  // that it draws again turn white.
  for (const int page : {1, 2}) shown.doc.GetPage(page).GetSDFObj()->Erase("Contents");
  shown.view.Scroll(0, 150);
  const Picture picture = shown.GetPicture();
  // The view now covers 150 to 550 of the canvas. Row 60 is canvas row 210, kept from the first
  // picture, while row 370 is canvas row 520, just uncovered.
  EXPECT_NE(picture.At(112, 60), white);
  EXPECT_EQ(picture.At(112, 370), white);
  // At 535 only the canvas rows from 535 to 550 are shared with the picture before. On the way
  // back row 210 has to be drawn again, without its contents.
  shown.view.Scroll(0, 385);
  shown.view.Scroll(0, -385);
  EXPECT_EQ(shown.GetPicture().At(112, 60), white);
}

TEST(View, EdgesAreSnappedAlikeInEveryBand) {
  // The first rectangle takes the edge at 10.4 to 11, where the second alone would take it to 10.
  for (const char* first : {"10.4 370 1.2 20 re f", "q 0 360 90 40 re W n 10.4 370 1.2 20 re f Q"}) {
    DrawnPage page(first + std::string(" 10.4 10 30 300 re f"), "", "/MediaBox [0 0 200 400]");
    ShownDoc shown(std::move(page.GetDoc()), 224, 200);
    // The first rectangle lies at canvas rows 20 to 40, outside the band from 200 to 300 that this
    // scroll uncovers. The band must nevertheless take the edge of the second one to 11, or it
    // wouldn't meet the rows that were kept.
    shown.view.Scroll(0, 100);
    EXPECT_TRUE(shown.LooksFresh()) << first;
  }
}

TEST(View, UpdatesOnlyAnAnnotation) {
  DrawnPage page("0 0 9 9 re f", "", "/Annots [5 0 R]");
  // Flag 2 hides the widget, so the first picture lacks it. Its appearance is one unit square,
  // which is stretched to the rectangle from 20 to 30.
  page.Add(5, "<< /Subtype /Widget /FT /Btn /T (a) /P 3 0 R /F 2 /Rect [20 20 30 30] /AP << /N 6 0 R >> >>");
  page.AddStream(6, "/BBox [0 0 1 1]", "1 0 0 rg 0 0 1 1 re f");
  ShownPage shown(page);
  SDF::Obj* const widget = shown.doc.GetPage(1).GetAnnot(0);
  {
    // The lock has to be gone before the view is asked to draw, hence the block.
    const DocLock lock = shown.view.LockDoc();
    widget->Erase("F");
    shown.doc.GetPage(1).GetSDFObj()->Erase("Contents");
  }
  shown.view.UpdateField(Field(widget));
  EXPECT_EQ(shown.At(20, 29), red);
  // The contents are erased already, but this pixel lies outside the widget and keeps its old
  // colour. It turns white below, once the option has changed and the whole page is drawn again.
  EXPECT_EQ(shown.At(5, 5), black);
  shown.view.SetDrawAnnotations(false);
  shown.view.UpdateAnnot(Annot(widget), 1);
  EXPECT_EQ(shown.At(20, 29), white);
  EXPECT_EQ(shown.At(5, 5), white);
}

TEST(View, FollowsItsOptions) {
  const struct {
    const char* name;
    // The functions only set an option; the loop calls Update after them. The four colours belong
    // to the points tested there, from the outside to the inside.
    std::function<void(PDFViewImpl&)> set;
    RGB background, frame, paper, ink;
  } cases[] = {
      {"none", [](auto&) {}, s_gray, black, white, red},
      {"background",
       [](auto& view) { view.SetBackgroundColor(255, 0, 100, 128); },
       {128, 0, 50},
       black,
       white,
       red},
      {"paper", [](auto& view) { view.SetDefaultPageColor(0, 255, 0); }, s_gray, black, green, red},
      {"borders", [](auto& view) { view.SetDrawPageBorders(false); }, s_gray, s_gray, white, red},
      {"transparency",
       [](auto& view) { view.SetPageTransparency(true); },
       s_gray,
       black,
       {253, 253, 253},
       red},
      {"night",
       [](auto& view) { view.SetPostProcessMode(RasterizerBase::e_postprocess_invert); },
       s_gray,
       black,
       black,
       {0, 255, 255}},
  };
  for (const auto& c : cases) {
    for (const char* resources : {"", s_blends}) {
      // The square reaches from -9 to 11, beyond the page, so the background and the frame also
      // show that the page is clipped.
      DrawnPage page("1 0 0 rg -9 -9 20 20 re f", resources);
      ShownPage shown(page);
      c.set(shown.view);
      shown.view.Update();
      EXPECT_THAT((std::array{shown.At(-5, 5), shown.At(-1, 5), shown.At(30, 18), shown.At(0, 0)}),
                  ElementsAre(c.background, c.frame, c.paper, c.ink))
          << c.name << resources;
    }
  }
}

TEST(View, ABarePageFillsTheBuffer) {
  DrawnPage page("0 0 20 10 re f", "", "/Rotate 90");
  ShownPage shown(page);
  shown.view.SetBarePage(true);
  shown.view.Update();
  const Picture picture = shown.GetPicture();
  // The page of 40 by 40 units is stretched to 64 by 60 pixels, by 1.6 and 1.5. Turned clockwise,
  // the rectangle's height of 10 runs to the right and covers 16 columns, and its width of 20 runs
  // down and covers 30 rows.
  EXPECT_THAT((std::array{picture.At(0, 0), picture.At(15, 29), picture.At(16, 30), picture.At(63, 59)}),
              ElementsAre(black, black, white, white));
}

TEST(View, KeepsTheStatesOfLayers) {
  DrawnPage page("/OC /L BDC 0 0 40 40 re f EMC", "/Properties << /L 5 0 R >>", "",
                 "/OCProperties << /OCGs [5 0 R] /D << >> >>");
  page.Add(5, "<< /Type /OCG /Name (a) >>");
  ShownPage shown(page);
  EXPECT_EQ(shown.At(5, 5), black);
  OCG::Context* const context = shown.view.GetOCGContext();
  SDF::Obj* const groups = IMPL_FLX_PDFDocGetOCGs(shown.doc.GetSDFDoc());
  context->SetState(groups->GetAt(0), false);
  // A group that is added later must get a state in the context that exists, without a loss of the
  // states already set.
  SDF::Obj* const new_group = shown.doc.GetSDFDoc().CreateIndirectDict();
  new_group->PutName("Type", "OCG");
  groups->PushBack(new_group);
  shown.view.Update();
  EXPECT_EQ(shown.At(5, 5), white);
  ASSERT_EQ(shown.view.GetOCGContext(), context);
  EXPECT_TRUE(context->GetState(new_group));
  // Null brings back the default states but doesn't take the context away.
  shown.view.SetOCGContext(nullptr);
  shown.view.Update();
  EXPECT_EQ(shown.At(5, 5), black);
  // Or no link could switch a layer any more.
  EXPECT_EQ(shown.view.GetOCGContext(), context);
}

TEST(View, FollowsChangesOfThePages) {
  ShownDoc shown(3);
  shown.view.GotoLastPage();
  {
    const DocLock lock = shown.view.LockDoc();
    shown.doc.PageRemove(shown.doc.GetPageIterator(1));
  }
  shown.view.UpdatePageLayout();
  shown.view.Update();
  EXPECT_EQ(shown.view.GetCurrentPage(), 2);
  // Two pages and three gaps remain: 2 * 300 + 3 * 10.
  EXPECT_EQ(shown.view.GetLayoutHeight(), 630);
  EXPECT_TRUE(shown.LooksFresh());
}

TEST(View, WorksWithoutADocument) {
  ShownDoc shown(2);
  PDFViewImpl& view = shown.view;
  PDFDoc empty;
  // The view showed a document until here. A call that fails leaves it without one, and the empty
  // document without a display cache.
  EXPECT_THROW(view.SetDoc(empty), Common::Exception);
  EXPECT_FALSE(empty.GetSDFDoc().GetImpl().GetCacheSet().IsDispCacheUsable());
  EXPECT_EQ(view.GetDoc(), nullptr);
  EXPECT_EQ(view.GetBuffer(), nullptr);
  EXPECT_THROW(view.GetVisiblePages(), Common::Exception);
  EXPECT_THROW(view.SetRasterizerType(PDFRasterizer::e_GDIPlus), Common::Exception);
  EXPECT_FALSE(view.GotoLastPage() || view.GotoNextPage() || view.SetZoom(2) || view.SmartZoom(5, 5) ||
               view.ShowRect(1, {}) || view.TryLockDoc(0));
  view.RotateClockwise();
  view.OnSize(500, 600);
  // The size set before is remembered although there is nothing to show, and a negative one is
  // ignored, as the width of 500 shows below.
  view.OnSize(-1, 9);
  EXPECT_THAT(shown.log.TakePasses(), ElementsAre());

  view.SetDoc(shown.doc);
  view.Refresh();
  EXPECT_EQ(view.GetViewWidth(), 500);
  EXPECT_TRUE(shown.LooksFresh());
}

TEST(ViewThread, ReportsEachPageAndZoomOnce) {
  // Declared before the view that gets its address, so that it outlives it.
  std::vector<double> reports;
  ShownDoc shown(3);
  shown.view.SetCurrentPageProc(
      [](int page, int count, void* to) {
        // Keeps the page and the count in one number: page 1 of 3 becomes 301. The zooms go to the
        // same list, which therefore shows the order of the reports too.
        static_cast<std::vector<double>*>(to)->push_back(100 * count + page);
      },
      &reports);
  shown.view.SetCurrentZoomProc(
      [](double zoom, void* to) { static_cast<std::vector<double>*>(to)->push_back(zoom); }, &reports);
  shown.view.Update();
  shown.view.Scroll(0, 5);
  shown.view.SetCurrentPage(2);
  shown.view.SetZoom(1.5);
  shown.view.WaitForRendering();
  EXPECT_THAT(reports, ElementsAre(301, 1, 302, 1.5));
}

TEST(ViewThread, ACallbackMayCancelAndThrow) {
  ShownDoc shown(2);
  shown.view.SetRenderBeginProc(
      [](void* view) {
        static_cast<PDFViewImpl*>(view)->CancelRendering();
        throw 1;
      },
      &shown.view);
  shown.view.Scroll(0, 30);
  shown.view.WaitForRendering();
  // Replaces the throwing callback. The log has been listening since the start: its first entry is
  // the pass that the callback cancelled, its second the one that now runs to its end.
  shown.log.Listen(shown.view);
  shown.view.Scroll(0, 30);
  EXPECT_TRUE(shown.LooksFresh());
  EXPECT_THAT(shown.log.TakePasses(), ElementsAre(true, false));
}

TEST(ViewThread, NothingWaitsForAPassThatWaitsForTheDocument) {
  ShownDoc shown(2);
  // While this thread holds the document, no pass can begin to read it. If Update, CloseDoc or the
  // destructor below waited for such a pass to finish, the test would never end.
  shown.view.LockDocExclusive(true);
  shown.view.Update();
  EXPECT_FALSE(shown.view.IsFinishedRendering());
  shown.view.Update();
  shown.view.CloseDoc();
  EXPECT_THAT(shown.log.TakePasses(), ElementsAre(true, true));

  auto view = std::make_unique<PDFViewImpl>();
  shown.log.Listen(*view);
  view->SetDoc(shown.doc);
  view->OnSize(50, 50);
  view.reset();
  // A view that is destroyed no longer reports the pass that it gives up.
  EXPECT_THAT(shown.log.TakePasses(), ElementsAre());
  // The view has let go of the document, so the lock is released through the document itself.
  shown.doc.GetSDFDoc().Unlock();
}

TEST(ViewThread, ShowsPartOfAPageThatIsComposited) {
  // The report of the stray operator is the moment between the two squares.
  DrawnPage page("0 0 9 9 re f ET 20 20 9 9 re f", s_blends);
  ShownPage shown(page);
  Picture picture(64, 60);
  std::vector<RGB> seen;
  RenderJob job(shown.view.GetViewport(), shown.view.GetViewport().GetVisiblePixels(), {});
  job.target = picture.GetSurface();
  // The points are (3, 4) and (23, 24) on the page, one in each square. Only the first square may
  // be there at this moment.
  job.on_partial = [&] { seen = {picture.At(15, 45), picture.At(35, 25)}; };
  RenderThread thread;
  thread.GetRasterizer().GetRasterizer().SetErrorCallback(
      [](const char*, void* to) { static_cast<RenderThread*>(to)->RequestPartial(); }, &thread);
  thread.Start(std::move(job));
  thread.Wait();
  EXPECT_THAT(seen, ElementsAre(black, white));
}

TEST(ViewThread, MarksAreShownOnceWhateverThePassesDo) {
  ShownDoc shown(1);
  const Viewport& viewport = shown.view.GetViewport();
  ViewBuffer buffer;
  // Moves a strip of 100 rows down the page, as a scroll would. No page is drawn; the pixels get
  // their black from the marks alone.
  const auto begin_pass = [&](int top) {
    RenderJob job(viewport, {0, top, 200, top + 100}, {});
    buffer.BeginPass(job, {});
  };
  const auto get_column = [&] {
    const Picture picture(200, 100, buffer.GetPixels());
    return std::array{picture.At(50, 20), picture.At(50, 90), picture.At(150, 20), picture.At(150, 90)};
  };
  buffer.SetMarks({{1, {ToQuad({0, 0, 100, 300})}}});
  // Each strip overlaps the one before it. From 30 to 40 the rows 0 to 89 are kept and row 90 is
  // the first new one, so the two rows tested cover the kept part and the new part, also after a
  // cancelled pass.
  for (const auto& [top, cancelled] : {std::pair(0, false), {30, true}, {40, false}}) {
    begin_pass(top);
    buffer.EndPass(cancelled);
    EXPECT_THAT(get_column(), ElementsAre(black, black, white, white)) << top;
  }
  begin_pass(70);
  // The marks change in the middle of a pass that began with the old ones; only the new ones may
  // remain.
  buffer.SetMarks({{1, {ToQuad({100, 0, 200, 300})}}});
  buffer.EndPass(false);
  EXPECT_THAT(get_column(), ElementsAre(white, white, black, black));
  buffer.SetMarks({});
  EXPECT_THAT(get_column(), ElementsAre(white, white, white, white));
}

TEST(ViewThread, SurvivesAWriterAndChangesOfOptions) {
  ShownDoc shown(11, GetOddEntries);
  // The thread works on the document while the view draws it. It writes an entry that doesn't
  // affect the picture, so only the locking is put to the test.
  const std::future<void> writer = std::async(std::launch::async, [&] {
    for (int i = 0; i < 200; ++i) {
      const DocLock lock(&shown.doc.GetSDFDoc(), true);
      shown.doc.GetPage(1 + i % 11).GetSDFObj()->PutNumber("Count", i);
    }
  });
  std::mt19937 random(2);
  for (int step = 0; step < 200; ++step) {
    MoveAtRandom(shown.view, random);
    shown.view.UpdatePartialBuffer();
    if (step % 7 == 0) shown.view.SetAntiAliasing(step % 2 == 0);
    if (step % 11 == 0) shown.view.UpdatePageLayout();
    if (step % 31 == 0) shown.view.SetDoc(shown.doc);
  }
  // The last comparison must not run beside the writer.
  writer.wait();
  shown.view.Update();
  EXPECT_TRUE(shown.LooksFresh());
}

TEST(ViewThreads, UsesTheDisplayCacheWhileAnyViewShowsTheDocument) {
  ShownDoc shown(3);
  const SDF::DocCacheSet& caches = shown.doc.GetSDFDoc().GetImpl().GetCacheSet();
  SDF::Obj* const page = shown.doc.GetPage(1).GetSDFObj();
  ASSERT_TRUE(caches.GetDispCache());
  EXPECT_TRUE(caches.GetDispCache()->IsCached(page));
  EXPECT_NE(caches.GetDispCache()->GetCurrentPage(), 0);

  // This would wait for a pass that didn't let go of its page.
  shown.view.Update();
  shown.view.CancelRendering();
  caches.GetDispCache()->RemoveDispView(page);

  PDFViewImpl other;
  // Two views now share the cache, so closing the first must leave it usable, and closing the last
  // must end its use.
  other.SetDoc(shown.doc);
  shown.view.CloseDoc();
  EXPECT_TRUE(caches.IsDispCacheUsable());
  other.CloseDoc();
  EXPECT_FALSE(caches.IsDispCacheUsable());
}

}  // namespace
}  // namespace flx::PDF
