
/*
 * Checks how a tiled view supplies thumbnails by two routes: answers to requests for single pages,
 * and previews that it delivers unasked around the current page. Requests go through ThumbedDoc to
 * a worker, and ThumbAnswers collects what comes back; previews arrive through the tile callbacks
 * and are kept in Previews. Tests wait for a state with Await, and read at once where a call must
 * have finished its work before it returns. HeldThumbs is also driven directly, without a view,
 * and StoredThumbs checks what later views and processes find on disk.
 */
#include <gmock/gmock.h>

#include "Common/MessageOf.h"
#include "Common/ScopeExit.h"
#include "PDF/Render/PDFDraw.h"
#include "PDF/ThumbCache/CacheTest.h"
#include "PDF/ThumbCache/RecentlyUsedCacheImpl.h"
#include "PDF/View/PDFViewImplTiled.h"
#include "PDF/View/ThumbAnswers.h"
#include "SDF/DocImpl.h"
#include "SDF/Security/DefaultSecurityHandler.h"

namespace flx::PDF {
namespace {

using Pages = std::set<int>;
using testing::ElementsAre;

Pages MakeRange(int first, int last) {
  Pages pages;
  for (int page = first; page <= last; ++page) pages.insert(page);
  return pages;
}

// The previews that an app has.
struct Previews {
  // A page that is drawn again leaves held as it was but adds an entry to delivered, which never
  // shrinks.
  struct State {
    Pages held;
    std::vector<int> delivered;
  };
  TileCallbacks GetCallbacks() {
    const auto add = [](void* self, Tile tile) {
      // The same callback also brings the ordinary tiles, which have preview page 0.
      if (tile.preview_page == 0) return;
      EXPECT_EQ(std::ssize(tile.pixels), 4 * tile.width * tile.height);
      static_cast<Previews*>(self)->state.Update([&](State& now) {
        now.held.insert(tile.preview_page);
        now.delivered.push_back(tile.preview_page);
      });
    };
    // Page 0 is never inserted, so a removal that names it changes nothing.
    const auto remove = [](void* self, int, TileId, int page) {
      static_cast<Previews*>(self)->state.Update([&](State& now) { now.held.erase(page); });
    };
    return {add, remove, this};
  }
  State Await(const Pages& pages) {
    return state.Await([&](const State& now) { return now.held == pages; });
  }

  Download::Watched<State> state;
};

// A document in a tiled view, with receivers for both kinds of picture. The view is the last
// member and so is destroyed first, while the receivers that its callbacks point to still exist.
// The callbacks are set before the document, so no preview can be missed.
struct ThumbedDoc {
  explicit ThumbedDoc(PDFDoc shown_doc) : doc(std::move(shown_doc)) {
    view.SetTileCallbacks(previews.GetCallbacks());
    view.SetDoc(doc);
  }
  explicit ThumbedDoc(int page_count, const PageEntries& get_entries = {})
      : ThumbedDoc(PDFDoc(MakeNumberedFile(page_count, get_entries).Bytes())) {}

  void Request(int page) { view.GetThumbAsync(page, ThumbAnswers::Receive, &answers); }
  ThumbAnswers::Answer Get(int page) {
    return answers.Get([&] { Request(page); });
  }

  PDFDoc doc;
  ThumbAnswers answers;
  Previews previews;
  PDFViewImplTiled view;
};

TEST(ThumbnailThreads, DrawsPagesWithoutTheirAnnotations) {
  ThumbedDoc shown(
      2, [](int) { return "/Rotate 90 /Annots [<< /Subtype /Square /Rect [0 0 200 300] /IC [1 0 0] >>]"; });
  // Turned by 90 degrees, a page of 200 by 300 is 300 wide and 200 high. Fitted into 250 by 250 it
  // gets 250 by 166.7 pixels, hence the tolerance of 1.
  const Picture thumb = shown.Get(2).picture;
  EXPECT_EQ(thumb.width, 250);
  EXPECT_NEAR(thumb.height, 167, 1);
  PDFDraw draw;
  draw.SetImageSize(250, 250, true, true);
  draw.SetDrawAnnotations(false);
  const PDFDraw::Bitmap bitmap = draw.GetBitmap(shown.doc.GetPage(2));
  EXPECT_TRUE(LookAlike(thumb, {bitmap.width, bitmap.height, bitmap.pixels}));
  // Page numbers outside 1 to 2 still get an answer, one without a picture.
  for (const int page : {-1, 0, 3}) EXPECT_FALSE(shown.Get(page).found) << page;

  shown.view.SetupThumbnails(false, true, false, 60);
  shown.view.SetPostProcessMode(RasterizerBase::e_postprocess_invert);
  EXPECT_EQ(shown.Get(1).picture.width, 60);
  // The corner of the page is blank, so inverting turns it from white to black.
  EXPECT_EQ(shown.Get(1).picture.At(0, 0), (RGB{0, 0, 0}));
  // With embedded pictures, drawing and the disk cache all off, there is no source left.
  shown.view.SetupThumbnails(false, false, false);
  EXPECT_FALSE(shown.Get(1).found);
}

TEST(ThumbnailHostileThreads, TakesEmbeddedPicturesThatAreSound) {
  ThumbedDoc shown(4);
  EmbedThumb(shown.doc, 1);
  // Pages 2 to 4 get a picture without a width, one with an enormous height, and a number in place
  // of a picture. With embedded pictures on, these must fall back to drawing, which shows in the
  // height of 250.
  EmbedThumb(shown.doc, 2)->Erase("Width");
  EmbedThumb(shown.doc, 3)->PutNumber("Height", 2e9);
  shown.doc.GetPage(4).GetSDFObj()->PutNumber("Thumb", 1);
  EXPECT_EQ(shown.Get(1).picture.height, 250);
  shown.view.SetupThumbnails(true, true, false);
  const Picture embedded = shown.Get(1).picture;
  ASSERT_EQ(embedded.width, 2);
  // The samples are RGB and the answer is BGRA, so red comes out as 0, 0, 255, 255 and blue as
  // 255, 0, 0, 255.
  EXPECT_THAT(embedded.pixels, ElementsAre(0, 0, 255, 255, 255, 0, 0, 255));
  for (const int page : {2, 3, 4}) EXPECT_EQ(shown.Get(page).picture.height, 250) << page;
}

TEST(ThumbnailThreads, RefusesWrongCalls) {
  // Without a document even a null callback raises no error; with one, the same call must throw.
  PDFViewImplTiled().GetThumbAsync(1, nullptr, nullptr);
  ThumbedDoc shown(1);
  EXPECT_EQ(MessageOf([&] { shown.view.GetThumbAsync(1, nullptr, nullptr); }),
            "GetThumbAsync callback must not be NULL.");
  SDF::DocImpl::SetDiskCachingEnabledByDefault(false);
  // The default is shared by the whole process, so it has to be restored for later tests.
  const Common::ScopeExit restore([] { SDF::DocImpl::SetDiskCachingEnabledByDefault(true); });
  EXPECT_THAT(MessageOf([&] { shown.view.SetupThumbnails(false, true, true, 60); }),
              testing::StartsWith("Cannot enabled Thumbnail Disk Cache"));
  // The refused call must not have applied its size of 60 either.
  EXPECT_EQ(shown.Get(1).picture.height, 250);
}

TEST(ThumbnailThreads, AnswersCancelledRequestsOnce) {
  ThumbedDoc shown(8);
  {
    // The worker waits for the lock, and must give up.
    const DocLock lock = shown.view.LockDoc();
    for (int page = 1; page <= 8; ++page) shown.Request(page);
    shown.view.CancelAllThumbRequests();
    Pages pages;
    // Await without a count doesn't wait, so the cancelling call itself must have given the eight
    // answers before it returned. A page answered twice would fail the insertion.
    for (const auto& answer : shown.answers.Await())
      EXPECT_TRUE(!answer.found && pages.insert(answer.page).second);
    EXPECT_EQ(pages, MakeRange(1, 8));
  }
  EXPECT_TRUE(shown.Get(3).found);

  shown.view.CancelAllThumbRequests();
  // This cancels from inside a callback: the first page found calls off the rest while its own
  // answer is still being delivered.
  shown.answers.on_answer = [&](const auto& answer) {
    if (answer.found) shown.view.CancelAllThumbRequests();
  };
  for (int page = 1; page <= 8; ++page) shown.Request(page);
  // Eight cancelled answers, one for page 3 and eight more make 17. Closing the document must add
  // none.
  shown.answers.Await(17);
  shown.view.CloseDoc();
  EXPECT_EQ(shown.answers.Await().size(), 17U);
}

TEST(ThumbnailThreads, KeepsPreviewsOfTheNearestPages) {
  ThumbedDoc shown(40);
  shown.view.SetCurrentPage(5);
  shown.view.OnSize(204, 160);
  // Ten previews fit. They come by distance from page 5, the earlier page first on a tie, until
  // page 1 is reached and 9 and 10 fill up the rest.
  EXPECT_THAT(shown.previews.Await(MakeRange(1, 10)).delivered, ElementsAre(5, 4, 6, 3, 7, 2, 8, 1, 9, 10));
  shown.view.SetCurrentPage(30);
  // Pages 25 and 35 are equally far from 30, and the earlier one gets the last place.
  shown.previews.Await(MakeRange(25, 34));

  {
    const DocLock lock = shown.view.LockDoc();
    shown.doc.GetPage(27).GetSDFObj()->PutNumber("Rotate", 180);
  }
  shown.view.Update();
  // The two rounds delivered ten previews each, so index 20 holds the first one after the
  // rotation, which must be the changed page.
  const auto state = shown.previews.state.Await([](const auto& now) { return now.delivered.size() > 20; });
  EXPECT_EQ(state.delivered[20], 27);
  shown.view.CloseDoc();
  EXPECT_EQ(shown.previews.state.Get().held, Pages());
}

TEST(HeldThumbs, RemovesOutdatedOnesAtOnce) {
  PDFDoc doc(MakeNumberedFile(4).Bytes());
  Previews previews;
  HeldThumbs held;
  held.SetCallbacks(previews.GetCallbacks());
  const std::uint8_t pixel[4] = {};
  for (int page = 1; page <= 4; ++page)
    held.OnThumbRendered(page, doc.GetPage(page).GetSDFObj(), pixel, 1, 1);
  // Changing the page's dictionary is enough to make its thumbnail outdated.
  doc.GetPage(2).GetSDFObj()->Erase("Contents");
  held.ValidateThumbs(doc);
  EXPECT_EQ(previews.state.Get().held, (Pages{1, 3, 4}));
  doc.PageRemove(doc.GetPageIterator(4));
  held.ValidateThumbs(doc);
  EXPECT_FALSE(previews.state.Get().held.contains(4));
}

TEST(HeldThumbs, MakesRoomOnlyForNearerPages) {
  const PDFDoc doc(MakeNumberedFile(12).Bytes());
  Previews previews;
  HeldThumbs held;
  held.SetCallbacks(previews.GetCallbacks());
  const std::uint8_t pixel[4] = {};
  for (int page = 1; page <= 11; ++page)
    held.OnThumbRendered(page, doc.GetPage(page).GetSDFObj(), pixel, 1, 1);
  // The eleventh thumbnail is turned away, as the ten held ones are nearer to the first page.
  EXPECT_EQ(previews.state.Get().held, MakeRange(1, 10));
  EXPECT_EQ(held.GetNextPageToRender(1, 12), 0);
  // Seen from page 1, page 11 is 10 away and the farthest held page is 9 away, so nothing gives
  // way.
  EXPECT_FALSE(held.MakeRoomFor(11, 1));
  // Seen from page 9, page 11 is 2 away while page 1 is held at a distance of 8. Once 11 has
  // failed, it is passed over for 12.
  EXPECT_EQ(held.GetNextPageToRender(9, 12), 11);
  held.OnThumbFailed(11);
  EXPECT_EQ(held.GetNextPageToRender(9, 12), 12);
  EXPECT_TRUE(held.MakeRoomFor(12, 9));
  // Page 1 has gone, but making room doesn't add page 12 itself.
  EXPECT_EQ(previews.state.Get().held, MakeRange(2, 10));
}

// Saves a file of three pages to disk, since these tests open the same path more than once.
class StoredThumbs : public Common::CacheTest {
protected:
  StoredThumbs() {
    const PDFDoc doc(MakeNumberedFile(3).Bytes());
    doc.GetSDFDoc().GetImpl().Save(path, SDF::SaveLinearized, nullptr, "%PDF-1.7");
  }
  static void Protect(PDFDoc& doc) {
    doc.SetSecurityHandler(std::make_unique<SDF::DefaultSecurityHandler>(128, 2, "Standard"));
  }

  const UString path = Common::Utf8(scratch.Path("a.pdf"));
};

TEST_F(StoredThumbs, ServeLaterViews) {
  const struct {
    const char* name;
    void (*prepare)(ThumbedDoc&);
    bool is_kept;
  } cases[] = {
      {"plain", [](ThumbedDoc&) {}, true},
      {"protected", [](ThumbedDoc& shown) { Protect(shown.doc); }, false},
      {"inverted",
       [](ThumbedDoc& shown) { shown.view.SetPostProcessMode(RasterizerBase::e_postprocess_invert); }, false},
  };
  for (const auto& c : cases) {
    std::optional<ThumbedDoc> shown{PDFDoc(path)};
    shown->view.SetupThumbnails(false, true, true);
    c.prepare(*shown);
    const Picture drawn = shown->Get(2).picture;
    shown.emplace(PDFDoc(path));
    // Embedded pictures and drawing are off, so a picture can now come from the disk cache alone.
    // The earlier view is gone by then, because emplace destroys it before it builds the next.
    shown->view.SetupThumbnails(false, false, true);
    const ThumbAnswers::Answer stored = shown->Get(2);
    EXPECT_EQ(stored.found, c.is_kept) << c.name;
    EXPECT_TRUE(!stored.found || stored.picture.pixels == drawn.pixels) << c.name;
    // This also leaves the cache empty for the next case, which uses the same path.
    shown->view.ClearThumbCache();
    EXPECT_FALSE(shown->Get(2).found) << c.name;
  }
}

TEST_F(StoredThumbs, OfTheFirstPageGoToTheRecentlyUsed) {
  // That cache stays on for the rest of a process, and has written its pictures when that exits.
  for (const bool is_protected : {true, false}) {
    // The protected case runs first, since a picture stored by the other would still be found
    // under the same path.
    Common::InProcess([&] {
      Common::RecentlyUsedCacheImpl::GetInstance().TouchEntry(path);
      ThumbedDoc shown{PDFDoc(path)};
      if (is_protected) Protect(shown.doc);
      EXPECT_TRUE(shown.Get(1).found);
      // The exit below doesn't destroy local objects, so the document is closed by hand.
      shown.view.CloseDoc();
      // Failures in the child process reach the parent only through its exit code.
      std::exit(HasFailure());
    });
    EXPECT_EQ(Common::RecentlyUsedCacheImpl().GetBitmapPath(path).IsEmpty(), is_protected);
  }
}

}  // namespace
}  // namespace flx::PDF
