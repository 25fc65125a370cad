/*
 * Checks a view that hands its picture to the app as tiles instead of keeping one buffer. TiledDoc
 * collects the tiles and the removals that the view reports: DrawNext returns the tiles of the
 * next job, DrawAll goes on until nothing is left to draw, and LooksFresh judges the tiles as
 * joined. The tests count on tiles that stand 102 pixels apart and are numbered row by row, in a
 * view of 204 by 160 pixels. Locks and HoldPass stop a job at a known point, so that the calls
 * made meanwhile meet a job under way.
 */
#include "PDF/View/PDFViewImplTiled.h"

#include <climits>
#include <random>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "Common/MessageOf.h"
#include "PDF/Annots/Annot.h"
#include "PDF/Content/PagesDoc.h"
#include "PDF/Navigation/Action.h"
#include "PDF/Navigation/Destination.h"
#include "PDF/View/TiledDoc.h"

namespace flx::PDF {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr PagePresentationMode s_modes[] = {e_single_page,  e_single_continuous,
                                            e_facing,       e_facing_continuous,
                                            e_facing_cover, e_facing_continuous_cover};

std::vector<TileId> GetIds(const std::vector<Tile>& tiles) {
  std::vector<TileId> ids;
  for (const Tile& tile : tiles) ids.push_back(tile.id);
  return ids;
}

// One of the things that readers do.
void ActAtRandom(PDFViewImplTiled& view, std::mt19937& random) {
  const auto pick = [&](int low, int high) { return low + static_cast<int>(random() % (high - low + 1)); };
  const int first = pick(-150, 150), second = pick(-150, 150), page = pick(1, 7);
  switch (pick(0, 19)) {
    case 0:
    case 1:
      // The zoom lies between 0.2 and about 3.3, mostly at values that don't end on whole pixels.
      view.SetZoom(std::abs(first), std::abs(second), 0.2 + pick(0, 300) / 97.0, page % 2 == 0);
      break;
    case 2:
      return first > 0 ? view.RotateClockwise() : view.RotateCounterClockwise();
    case 3:
      view.SetCurrentPage(page);
      break;
    case 4:
      view.GotoNextPage();
      break;
    case 5:
      view.ShowRect(page, Rect(40, 50, 200 + first / 2, 200 + second / 2));
      break;
    case 6:
      return view.SetPageViewMode(static_cast<PageViewMode>(page % 4));
    case 7:
      return view.OnSize(200 + first, 200 + second, page % 2 == 0);
    case 8:
      return view.SetVScrollPos(view.GetVScrollPos() + first / 7.0);
    case 9:
      return view.UpdateRect(Rect(0, 0, first, second));
    case 10:
      return view.ShrinkToVisible();
    case 11:
      return first > 0 ? view.SetHorizontalAlign(page % 3 - 1) : view.SetRightToLeftLanguage(second > 0);
    default:
      return view.Scroll(first, second, page > 1);
  }
}

// --- The picture

TEST(TiledView, TilesJoinIntoAFreshDrawingWhateverTheReaderDoes) {
  for (const PagePresentationMode mode : s_modes) {
    TiledDoc shown(7, mode, GetOddEntries);
    // The mode is the seed, so a failure can be repeated from the mode and the step in its
    // message.
    std::mt19937 random(mode);
    for (int step = 0; step < 150; ++step) {
      ActAtRandom(shown.view, random);
      // Skips the wait for a picture, so the next action may meet a job that is still running.
      if (step % 3 == 0) continue;
      ASSERT_TRUE(shown.LooksFresh()) << "mode " << mode << ", step " << step;
      // In every third step the tiles ahead are drawn too, so that later actions find old tiles to
      // reuse or to drop.
      if (step % 3 == 1) shown.DrawAll();
    }
  }
}

TEST(TiledView, ImagesAndPatternsJoinToo) {
  const struct {
    const char *name, *content;
  } cases[] = {
      {"a period larger than a job", "/Pattern cs /P scn 0 0 612 792 re f"},
      {"pixels on the edges of samples",
       "610 0 0 778.05 1 3 cm BI /W 8 /H 6 /IM true ID \x55\xAA\x55\xAA\x55\xAA EI"},
  };
  for (const auto& c : cases) {
    TiledDoc shown(
        PagesDoc()
            .AddPage(c.content, "/Resources << /Pattern << /P 100 0 R >> >>")
            .AddTilingPattern(100, "0 0 m 1 0.3 l 0.2 1 l f", "/PaintType 1 /Matrix [400 0 0 400 0 0]")
            .Open());
    for (int step = 0; step < 20; ++step) {
      // Zooms from 0.33 to about 1.16, whose fractions move the edges of samples and patterns
      // against those of the tiles.
      shown.view.SetZoom(0.33 + step / 23.0);
      shown.view.WaitForRendering();
      // This rectangle is a single point, inside the tile of column 1 and row 1. What is drawn
      // again must still join its neighbours, which come from an earlier job.
      shown.view.UpdateRect(Rect(150, 150, 150, 150));
      ASSERT_TRUE(shown.LooksFresh()) << c.name << ", step " << step;
    }
  }
}

TEST(TiledView, ShowsWhatThePlainViewShows) {
  TiledDoc tiled(3, e_facing_continuous, GetOddEntries);
  ShownDoc plain(PDFDoc(MakeNumberedFile(3, GetOddEntries).Bytes()), 204, 160);
  // Both views get the same size, options and moves, so any difference comes from the tiles. The
  // cast gives both pointers the same type, which the list needs.
  for (PDFViewImpl* const view : {&plain.view, static_cast<PDFViewImpl*>(&tiled.view)}) {
    view->SetPagePresentationMode(e_facing_continuous);
    view->SetPageSpacing(7, 5, 4, 3);
    view->SetDrawPageBorders(true);
    view->SetPageTransparency(true);
    view->Update(true);
    view->SetZoom(0, 0, 0.83);
    view->Scroll(131, 111);
  }
  tiled.DrawAll();
  EXPECT_TRUE(LookAlike(tiled.Stitch(), plain.GetPicture()));
  EXPECT_EQ(tiled.view.GetBuffer(), nullptr);
}

TEST(TiledView, DescribesEachTile) {
  TiledDoc shown(2);
  shown.view.SetZoom(0, 0, 1.1, false);
  // With false at the end neither call starts to draw, so one job does all the work. The canvas is
  // 220 wide, so 16 is as far as it scrolls, and the view then touches three columns and two rows.
  shown.view.Scroll(16, 0, false);
  EXPECT_FALSE(shown.view.IsFinishedRendering(true));
  const std::vector<Tile> tiles = shown.DrawNext();
  EXPECT_TRUE(shown.view.IsFinishedRendering(true));
  ASSERT_THAT(GetIds(tiles), ElementsAre(0, 1, 2, 3, 4, 5));
  for (const Tile& tile : tiles) {
    EXPECT_EQ(tile.remaining, 5 - tile.id);
    EXPECT_EQ(tile.is_first, tile.id == 0);
    EXPECT_TRUE(tile.is_finished && !tile.is_prefetch);
  }
  const Tile& last = tiles.back();
  // Tile 5 is column 2 of row 1, so it begins at 2 * 102 and 102. The tiles are 103 wide here, one
  // pixel more than the distance between them; the last one has the remaining 16 columns of the
  // canvas and that extra pixel.
  EXPECT_THAT((std::array{last.left, last.top, last.width, last.height}), ElementsAre(204, 102, 17, 103));
  EXPECT_THAT(
      (std::array{last.key, last.canvas_width, last.canvas_height, last.tile_size, last.columns, last.rows}),
      ElementsAre(0, 220, 663, 103, 3, 7));
}

TEST(TiledView, HandsOverUnfinishedTilesWhenAsked) {
  TiledDoc shown(1);
  // The pass is held before it finishes, so the request for a partial picture surely meets it. The
  // four tiles then come twice, first unfinished and then finished.
  shown.passes.HoldPass([&] { shown.view.Refresh(); });
  shown.view.UpdatePartialBuffer();
  shown.passes.Release();
  shown.view.WaitForRendering();
  const std::vector<Tile> tiles = shown.tiles.TakeTiles();
  ASSERT_THAT(GetIds(tiles), ElementsAre(0, 1, 2, 3, 0, 1, 2, 3));
  EXPECT_FALSE(tiles[3].is_finished);
  EXPECT_TRUE(tiles[4].is_finished && tiles[4].is_first);
  EXPECT_TRUE(shown.LooksFresh());
}

// --- What is drawn when

TEST(TiledView, DrawsAheadQuietlyAndNoTileTwice) {
  TiledDoc shown(9);
  EXPECT_THAT(GetIds(shown.DrawNext()), ElementsAre(0, 1, 2, 3));
  const std::vector<Tile> ahead = shown.DrawNext();
  EXPECT_THAT(GetIds(ahead), ElementsAre(4, 5, 6, 7));
  EXPECT_TRUE(ahead.at(0).is_prefetch);
  EXPECT_THAT(GetIds(shown.DrawNext()), ElementsAre(8));
  EXPECT_THAT(shown.DrawNext(), IsEmpty());
  // Three jobs have drawn tiles, but only the one for the tiles in sight reports a pass. Drawing
  // ahead stays out of the log.
  EXPECT_THAT(shown.passes.TakePasses(), ElementsAre(false));

  // The view now covers 200 to 360, which are rows 1 to 3 with the tiles 2 to 7, all drawn ahead.
  // The next 60 pixels bring row 4 into sight; its tile 8 is there, and only 9 is missing.
  shown.view.Scroll(0, 200, false);
  EXPECT_TRUE(shown.view.IsFinishedRendering(true));
  shown.view.Scroll(0, 60, false);
  EXPECT_THAT(GetIds(shown.DrawNext()), ElementsAre(9));
}

TEST(TiledView, LeavesAJobAloneThatCoversEnough) {
  TiledDoc shown(9);
  shown.passes.HoldPass([&] { shown.view.Refresh(); });
  // Each would wait for the held pass if it cancelled it.
  shown.view.Refresh();
  // The view needs tiles 2 to 5 from here on. The held job draws 0 to 3, half of them, so it may
  // finish, and the next job adds the rest.
  shown.view.Scroll(0, 120);
  shown.passes.Release();
  shown.view.WaitForRendering();
  EXPECT_THAT(GetIds(shown.tiles.TakeTiles()), ElementsAre(0, 1, 2, 3));
  EXPECT_THAT(GetIds(shown.DrawNext()), ElementsAre(4, 5));
}

TEST(TiledView, GivesAJobUpForTheTilesInSight) {
  TiledDoc shown(9);
  DocLock lock = shown.view.LockDoc();
  shown.view.Refresh();
  // Rows 10 and 11, with the tiles 20 to 23, are in sight now. The waiting job has none of them,
  // so it is cancelled.
  shown.view.Scroll(0, 1020);
  lock.Unlock();
  shown.view.WaitForRendering();
  EXPECT_THAT(GetIds(shown.tiles.TakeTiles()), ElementsAre(20, 21, 22, 23));
  EXPECT_THAT(shown.passes.TakePasses(), ElementsAre(true, false));
}

TEST(TiledView, DrawsNeighbouringSpreadsAhead) {
  TiledDoc shown(9, e_facing, GetOddEntries);
  shown.view.SetMemoryBudget(1e7);
  shown.view.SetCurrentPage(3);
  shown.view.WaitForRendering();
  std::vector<int> keys = {shown.tiles.TakeTiles().at(0).key};
  for (std::vector<Tile> tiles; !(tiles = shown.DrawNext()).empty();) keys.push_back(tiles[0].key);
  // A spread goes by the number of its last place: pages 3 and 4 have the key 4. The next spread
  // comes first, then the previous one, then those further on. Page 9 stands alone, but its spread
  // still counts as 10.
  EXPECT_THAT(keys, ElementsAre(4, 6, 2, 8, 10));
  EXPECT_EQ(shown.view.GetSpreadEndPage(), 4);

  for (const int page : {5, 9, 1}) {
    shown.view.SetCurrentPage(page);
    EXPECT_TRUE(shown.LooksFresh());
    EXPECT_THAT(shown.DrawNext(), IsEmpty());
  }
}

TEST(TiledView, DrawsBothWaysAheadWhenSpreadsAreLargerThanTheView) {
  TiledDoc shown(3, e_single_page);
  shown.view.SetMemoryBudget(1e7);
  // At the width of the view a page is higher than the view, and the pages on both sides must
  // still be drawn ahead.
  shown.view.SetPageRefViewMode(e_fit_width);
  shown.view.SetCurrentPage(2);
  shown.DrawAll();
  EXPECT_THAT(shown.tiles.GetKeys(), ElementsAre(1, 2, 3));
}

TEST(TiledView, KeepsToItsBudgetAndComesToRest) {
  for (const PagePresentationMode mode : s_modes) {
    // Tiles have 41,616 bytes. A view that lies across the grid touches 5 more than its area.
    for (const auto& [bytes, most] : {std::pair{0.0, 14}, {1e6, 29}}) {
      TiledDoc shown(40, mode);
      shown.view.SetMemoryBudget(bytes);
      for (int step = 0; step < 30; ++step) {
        if (step % 10 == 5) shown.view.SetZoom(2.5);
        // Both sides of the conditional must be void, as Scroll is, hence the cast.
        step % 3 == 0 ? static_cast<void>(shown.view.GotoNextPage()) : shown.view.Scroll(45, 130);
        shown.DrawAll();
        EXPECT_TRUE(shown.view.IsFinishedRendering(true));
      }
      const std::int64_t peak = shown.tiles.TakePeak();
      EXPECT_LE(peak, most) << mode;
      // A lower bound, so that a view that draws next to nothing can't pass.
      EXPECT_GT(peak, most / 2) << mode;
    }
  }
}

// --- What each operation costs

TEST(TiledView, DropsTheTilesThatAChangeSpoils) {
  using View = PDFViewImplTiled;
  // A removal is written as key:tile, with -1 for all. Pages in a continuous mode share the key 0,
  // while in e_single_page each page has its own number as the key. The two texts are therefore
  // what the same change spoils in either mode.
  const struct {
    const char* name;
    void (*change)(View&);
    const char *continuous, *page_by_page;
  } cases[] = {
      {"the same size", [](View& view) { view.OnSize(204, 160, false); }, "-1:-1 ", "-1:-1 "},
      {"no size", [](View& view) { view.OnSize(0, 160); }, "", ""},
      {"zoom", [](View& view) { view.SetZoom(2, false); }, "-1:-1 ", "1:-1 "},
      {"view mode", [](View& view) { view.SetPageViewMode(e_fit_page); }, "-1:-1 ", "1:-1 "},
      {"presentation", [](View& view) { view.SetPagePresentationMode(e_facing); }, "-1:-1 ", "-1:-1 "},
      {"rotation", [](View& view) { view.RotateClockwise(); }, "-1:-1 ", "-1:-1 "},
      {"spacing", [](View& view) { view.SetPageSpacing(1, 1, 0, 0); }, "-1:-1 ", "-1:-1 "},
      {"alignment", [](View& view) { view.SetHorizontalAlign(1); }, "-1:-1 ", "-1:-1 "},
      {"an option", [](View& view) { view.SetGamma(2); }, "-1:-1 ", "-1:-1 "},
      {"caching", [](View& view) { view.SetCaching(false); }, "", ""},
      {"all pages", [](View& view) { view.UpdatePageLayout(); }, "-1:-1 ", "-1:-1 "},
      {"another page", [](View& view) { view.UpdatePageLayout(2); }, "-1:-1 ", "2:-1 "},
      {"a rectangle", [](View& view) { view.UpdateRect(Rect(150, 50, 50, 20)); }, "0:0 0:1 ", "1:0 1:1 "},
      {"the view", [](View& view) { view.Update(); }, "0:0 0:1 0:2 0:3 ", "1:0 1:1 1:2 1:3 "},
      {"everything", [](View& view) { view.Update(true); }, "-1:-1 ", "-1:-1 "},
      {"closing", [](View& view) { view.CloseDoc(); }, "-1:-1 ", "-1:-1 "},
  };
  for (const auto& c : cases) {
    for (const PagePresentationMode mode : {e_single_continuous, e_single_page}) {
      TiledDoc shown(2, mode);
      shown.view.SetMemoryBudget(1e7);
      shown.DrawAll();
      // All tiles of both pages exist by now, so the removals show exactly what the change spoils.
      c.change(shown.view);
      EXPECT_EQ(shown.tiles.TakeRemovals(), mode == e_single_page ? c.page_by_page : c.continuous) << c.name;
    }
  }
}

TEST(TiledView, DrawsAChangedAnnotationAgain) {
  const auto get_entries = [](int) {
    return "/Annots [<< /Subtype /Square /Rect [9 260 50 290] /IC [1 0 0] >>]";
  };
  for (const PagePresentationMode mode : {e_single_continuous, e_single_page}) {
    for (const int page : {1, 2}) {
      TiledDoc shown(2, mode, get_entries);
      shown.view.SetMemoryBudget(1e7);
      shown.DrawAll();
      {
        // Both the change and the call that reports it happen under the lock, so no job can draw
        // the page in between.
        const DocLock lock = shown.view.LockDoc();
        Annot annot(shown.doc.GetPage(page).GetSDFObj()->FindObj("Annots")->GetAt(0));
        annot.SetFlag(Annot::e_hidden, true);
        shown.view.UpdateAnnot(annot, page);
      }
      // Page 2 may have been drawn ahead without having been shown. Its old tiles must go as well,
      // or the visit below would find them.
      EXPECT_NE(shown.tiles.TakeRemovals(), "");
      shown.view.SetCurrentPage(page);
      EXPECT_TRUE(shown.LooksFresh()) << mode << ", " << page;
    }
  }
}

TEST(TiledView, ShowsAStalePageUntilItIsDrawnAgain) {
  TiledDoc shown(1, e_single_page);
  shown.passes.HoldPass([&] { shown.view.Refresh(); });
  // The held job began before this call, so its tiles are out of date when they arrive. They may
  // be shown, but they don't count as finished.
  shown.view.UpdatePage(1);
  shown.passes.Release();
  shown.view.WaitForRendering();
  EXPECT_FALSE(shown.view.IsFinishedRendering(true));
  EXPECT_TRUE(shown.LooksFresh());

  shown.view.UpdatePage(1);
  EXPECT_THAT(GetIds(shown.DrawNext()), ElementsAre(0, 1, 2, 3));
  // The old tiles stay until new ones replace them, so the reader doesn't see a gap.
  EXPECT_EQ(shown.tiles.TakeRemovals(), "");
}

TEST(TiledView, ShrinksToWhatIsInSight) {
  TiledDoc shown(3, e_single_page);
  shown.view.SetMemoryBudget(1e7);
  shown.DrawAll();
  shown.view.ShrinkToVisible();
  // A page has three rows of two tiles, and the view touches the first two rows. The pages out of
  // sight go whole, and of page 1 only the last row.
  EXPECT_EQ(shown.tiles.TakeRemovals(), "3:-1 2:-1 1:4 1:5 ");
  EXPECT_TRUE(shown.LooksFresh());
}

TEST(TiledView, FitsEachNewSpreadUnlessALinkGivesAZoom) {
  TiledDoc shown(4, e_facing_cover);
  shown.view.SetPageRefViewMode(e_fit_height);
  // A free zoom fits nothing, so it isn't accepted here and e_fit_height stays in force.
  shown.view.SetPageRefViewMode(e_free_zoom);
  shown.view.SetZoom(3);
  // The zoom of 3 holds only for the spread where it was set; the new one is fitted to the height
  // again.
  shown.view.SetCurrentPage(2);
  EXPECT_EQ(shown.view.GetPageViewMode(), e_fit_height);
  EXPECT_DOUBLE_EQ(shown.view.GetZoom(), 160.0 / 300);
  EXPECT_EQ(shown.view.GetSpreadEndPage(2), 3);
  EXPECT_FALSE(shown.tiles.GetKeys().contains(1));

  DocLock lock = shown.view.LockDoc();
  const Action link = Action::CreateGoto(
      Destination(IMPL_FLX_DestinationCreateXYZ(shown.doc.GetPage(4).GetSDFObj(), 20, 200, 2)));
  // Creating the link reads the document and needs the lock. It is given up before the link is
  // followed, since that starts to draw.
  lock.Unlock();
  shown.view.ExecuteAction(link);
  EXPECT_EQ(shown.view.GetZoom(), 2);
  EXPECT_TRUE(shown.LooksFresh());
}

// --- Places

TEST(TiledView, PutsASmallLayoutOnACanvasOfTheViewsSize) {
  TiledDoc shown(2);
  shown.view.SetZoom(0.2);
  EXPECT_EQ(shown.view.GetCanvasWidth(), 204);
  EXPECT_EQ(shown.view.GetCanvasHeight(), 160);
  EXPECT_EQ(shown.view.GetHScrollPos(), 0);
  EXPECT_TRUE(shown.view.GetVisibleCanvasRect().IsEqual(Rect(0, 0, 204, 160)));
  EXPECT_THAT(shown.view.GetVisiblePages(), ElementsAre(1, 2));
  std::vector<double> pages;
  shown.view.GetPageRects(Rect(100, 85, 110, 90), pages);
  // The list has the page and then its corners. The pages are 40 by 60 pixels at this zoom, with a
  // gap of 3 that doesn't shrink. They are centred: (204 - 40) / 2 = 82 across, and (160 - 123) /
  // 2, rounded down to 18, so that page 2 begins at 18 + 60 + 3 = 81.
  EXPECT_THAT(pages, testing::Pointwise(testing::DoubleNear(1e-9), {2, 82, 81, 122, 141}));
}

TEST(TiledView, ReportsEachPageAndZoomOnce) {
  TiledDoc shown(3);
  std::vector<double> reports;
  shown.view.SetCurrentPageProc(
      [](int page, int, void* list) { static_cast<std::vector<double>*>(list)->push_back(page); }, &reports);
  shown.view.SetCurrentZoomProc(
      [](double zoom, void* list) { static_cast<std::vector<double>*>(list)->push_back(-zoom); }, &reports);
  shown.DrawAll();
  shown.view.Scroll(0, 650);
  shown.view.SetZoom(1.5);
  // The scroll goes from page 1 straight into page 3, and page 2 isn't reported on the way.
  EXPECT_THAT(reports, ElementsAre(1, -1, 3, -1.5));
}

TEST(TiledView, DoesNothingWithoutADocument) {
  TileLog tiles;
  PDFViewImplTiled view;
  tiles.Listen(view);
  std::mt19937 random;
  for (int step = 0; step < 200; ++step) ActAtRandom(view, random);
  view.CloseDoc();
  EXPECT_EQ(tiles.TakeRemovals(), "");
  EXPECT_EQ(MessageOf([&] { view.GetVisiblePages(); }), "No doc");
}

TEST(TiledViewHostile, DrawsTheFarEndOfTheLargestCanvas) {
  TiledDoc shown(2, e_single_continuous, [](int) { return "/MediaBox [0 0 90000000 90000000]"; });
  shown.view.SetZoom(500, false);
  // The box at zoom 500 would make 4.5e10 pixels. The canvas is held just below the largest int
  // instead, where sums of positions and sizes overflow most easily.
  EXPECT_GT(shown.view.GetCanvasHeight(), INT_MAX - 2000);
  shown.view.Scroll(INT_MAX, INT_MAX);
  // These corners fit a double but no integer, so they have to be cut to the canvas before they
  // are converted.
  shown.view.UpdateRect(Rect(-1e300, -1e300, 1e300, 1e300));
  shown.DrawAll();
  EXPECT_TRUE(shown.LooksFresh());
  shown.view.OnSize(1, 1);
  shown.DrawAll();
  EXPECT_TRUE(shown.LooksFresh());
}

// --- Threads

TEST(TiledViewThread, SurvivesCallbacksThatThrow) {
  TiledDoc shown(2);
  // One callback takes tiles and the other removals. Neither exception may end the drawing thread
  // or leave the view waiting.
  shown.view.SetTileCallbacks({[](void*, Tile) { throw 1; }, [](void*, int, TileId, int) { throw 2; }});
  shown.view.Update(true);
  shown.view.WaitForRendering();
  EXPECT_TRUE(shown.view.IsFinishedRendering(true));
}

TEST(TiledViewThread, EndsWhileItsJobWaitsForTheDocument) {
  PDFDoc doc(MakeNumberedFile(3).Bytes());
  TileLog tiles;
  PassLog passes;
  // Held until after the view is gone, so its jobs never get to the document. The logs are
  // declared outside the block for the same reason: they must outlive the view that calls them.
  const DocLock lock(&doc.GetSDFDoc(), true);
  {
    PDFViewImplTiled view;
    tiles.Listen(view);
    passes.Listen(view);
    view.SetDoc(doc);
    view.OnSize(200, 200);
    view.CloseDoc();
    view.SetDoc(doc);
    view.Refresh();
    // Clears what CloseDoc reported, so that the last check concerns the destructor alone.
    tiles.TakeRemovals();
  }
  // This is the pass that CloseDoc cancelled. The one under way when the view is destroyed isn't
  // reported.
  EXPECT_THAT(passes.TakePasses(), ElementsAre(true));
  EXPECT_THAT(tiles.TakeTiles(), IsEmpty());
  EXPECT_EQ(tiles.TakeRemovals(), "");
}

TEST(TiledViewThread, TakesRandomCallsWithoutWaiting) {
  for (const PagePresentationMode mode : s_modes) {
    TiledDoc shown(7, mode, GetOddEntries);
    std::mt19937 random(100 + mode);
    // Nothing is compared before the end, so the calls follow each other without a pause for the
    // jobs.
    for (int step = 0; step < 600; ++step) {
      ActAtRandom(shown.view, random);
      if (step % 5 == 0) shown.view.UpdatePartialBuffer();
      if (step % 7 == 0) shown.view.Refresh();
      if (step % 11 == 0) shown.view.UpdatePage(shown.view.GetCurrentPage());
      if (step % 23 == 0) shown.view.FindText(UString(u"Page"), false, false, false, false);
      // The lock that is returned isn't kept, so it is released again at once.
      if (step % 31 == 0) shown.view.LockDoc();
      if (step % 97 == 0) shown.view.SetDoc(shown.doc);
    }
    shown.view.WaitForRendering();
    EXPECT_TRUE(shown.LooksFresh()) << mode;
    // It goes with a job under way.
    shown.view.Update(true);
  }
}

TEST(TiledView, FillsTheMemoryThatTheAppGives) {
  struct App {
    std::set<const std::uint8_t*> given = {};
    std::size_t used = 0;
  } app;
  TiledDoc shown(1);
  shown.view.SetupThumbnails(false, false, false);
  const auto take = [](void* self, Tile tile) {
    // Counts the tiles whose pixels lie in memory that came from give, which shows that the view
    // passes the app's own blocks on instead of copying out of them.
    static_cast<App*>(self)->used += static_cast<App*>(self)->given.contains(tile.pixels.data());
  };
  const auto give = [](void* self, std::size_t bytes) {
    std::vector<std::uint8_t> memory(bytes, 7);
    static_cast<App*>(self)->given.insert(memory.data());
    // Returning the vector doesn't move its block, so the address noted above stays valid for the
    // comparison.
    return memory;
  };
  shown.view.SetTileCallbacks({take, nullptr, &app, give});
  shown.view.Refresh();
  shown.view.WaitForRendering();
  EXPECT_GT(app.used, 0u);
  shown.view.SetTileCallbacks({});
}

TEST(TiledView, KeepsItsZoomInAnUpdate) {
  // Page 2 is twice as wide as the others. It would fit the width of the view at 204 / 400 = 0.51,
  // whereas a page of 200 by 300 is limited by the height, at 160 / 300 = 0.53. A new fit during
  // the update could therefore change the zoom under the reader.
  TiledDoc shown(3, e_single_continuous, [](int page) { return page == 2 ? "/MediaBox [0 0 400 300]" : ""; });
  shown.view.SetPageViewMode(e_fit_page);
  shown.view.Scroll(0, 200);
  const double zoom = shown.view.GetZoom();
  ASSERT_EQ(shown.view.GetCurrentPage(), 2);
  shown.view.Update(true);
  EXPECT_EQ(shown.view.GetZoom(), zoom);
}

}  // namespace
}  // namespace flx::PDF
