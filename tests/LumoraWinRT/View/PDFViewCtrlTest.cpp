/*
 * Checks the viewer control in an offscreen host: what it draws, which events it raises, and how
 * it copes with documents that are still downloading. The test drives the host itself, by
 * advancing it or by running it until a condition holds, and the control's work shows up during
 * those calls. Downloads come from a small server in the same process, which can hold parts of the
 * file back. The tests for hostile use close, replace or release things in the middle of events,
 * drawing, downloads and searches.
 */
#include <algorithm>
#include <set>

#include <folivex/Lumora.h>
#include <folivex/PDF/Print/PDFPrintManager.h>

#include "LumoraWinRT/LibraryTest.h"
#include "LumoraWinRT/View/ShownControl.h"
#include "PDF/View/WebViewer.h"

namespace folivex::PDF {

namespace {

using std::chrono::milliseconds;

struct PDFViewCtrlTest : LibraryTest {};
// With what apps do at the wrong moment.
using PDFViewCtrlHostile = PDFViewCtrlTest;

TEST_F(PDFViewCtrlTest, ShowsTheEnginesPicture) {
  for (const double scale : {1.0, 1.25, 2.0}) {
    // Counting through the modes relies on their values being consecutive, from the first named
    // here to the last.
    for (int mode = PDFViewCtrl::e_single_page; mode <= PDFViewCtrl::e_facing_continuous_cover; ++mode) {
      SCOPED_TRACE("mode " + std::to_string(mode) + " at scale " + std::to_string(scale));
      // A fresh control for each pair of mode and scale keeps the settings of one round out of the
      // next.
      const ShownControl shown(ShownControl::MakeDoc(7, flx::PDF::GetOddEntries), 400, 300, scale);
      PDFViewCtrl& control = *shown.control;
      // The picture is compared after each single change, so a failure points at the step that
      // caused it.
      EXPECT_TRUE(shown.LooksFresh());
      control.SetPagePresentationMode(mode);
      EXPECT_TRUE(shown.LooksFresh());
      control.SetPageViewMode(PDFViewCtrl::e_fit_width);
      EXPECT_TRUE(shown.LooksFresh());
      EXPECT_TRUE(control.SetCurrentPage(4));
      EXPECT_TRUE(shown.LooksFresh());
      EXPECT_EQ(control.GetCurrentPage(), 4);
      // While the colours are inverted the test just waits for the view to settle after the new
      // size. The comparison follows once they are normal again, and shows that nothing inverted
      // or of the old size is left over.
      control.SetPostProcessMode(PDFViewCtrl::e_postprocess_invert);
      shown.host->Resize(500, 200);
      EXPECT_TRUE(shown.Rest());
      control.SetPostProcessMode(PDFViewCtrl::e_postprocess_none);
      EXPECT_TRUE(shown.LooksFresh());
    }
  }
}

TEST_F(PDFViewCtrlTest, TellsWhatHappens) {
  const ShownControl shown(nullptr);
  PDFViewCtrl& control = *shown.control;
  std::string events;
  control.OnSetDoc.Add([&] { events += "document "; });
  control.OnPageNumberChanged.Add(
      [&](int page, int count) { events += std::to_string(page) + '/' + std::to_string(count) + ' '; });
  control.OnScale.Add([&] { events += "scale "; });
  control.OnSize.Add([&] { events += "size "; });
  control.OnLayoutChanged.Add([&] { events += "layout "; });
  // Waits until the view is at rest and then empties the record, so each check sees just the
  // events since the one before it. The order of the events counts as well.
  const auto take = [&] {
    EXPECT_TRUE(shown.Rest());
    return std::exchange(events, {});
  };

  const Ref<PDFDoc> doc = ShownControl::MakeDoc(5);
  control.SetDoc(doc);
  EXPECT_EQ(take(), "size 1/5 document ");
  EXPECT_EQ(control.GetDoc(), doc);
  EXPECT_TRUE(control.SetCurrentPage(3));
  EXPECT_EQ(take(), "3/5 ");
  // The document has five pages. A page beyond them is refused without an event.
  EXPECT_FALSE(control.SetCurrentPage(6));
  EXPECT_EQ(take(), "");
  control.SetPageViewMode(PDFViewCtrl::e_fit_width);
  EXPECT_EQ(take(), "scale ");
  // The new layout isn't there yet when the next line asks for page 5. That call answers false,
  // but the wish is remembered, as the events "layout 5/5 " show.
  control.SetPagePresentationMode(PDFViewCtrl::e_facing);
  // Until the pages are on display they can only be asked for.
  EXPECT_FALSE(control.SetCurrentPage(5));
  EXPECT_EQ(take(), "layout 5/5 ");
  // Setting the mode that is already in use must not cause a new layout.
  control.SetPagePresentationMode(PDFViewCtrl::e_facing);
  EXPECT_EQ(take(), "");
  shown.host->Resize(300, 300);
  EXPECT_EQ(take(), "size ");
  // After closing there is no document, and none of the recorded events is raised.
  control.CloseDoc();
  EXPECT_EQ(control.GetDoc(), nullptr);
  EXPECT_EQ(take(), "");
}

TEST_F(PDFViewCtrlTest, KeepsThePlaceAndTheOverlayWhenResized) {
  const ShownControl shown(ShownControl::MakeDoc(20));
  PDFViewCtrl& control = *shown.control;
  // Apps may have put things on this canvas, so the same object has to survive the new size and
  // the zoom below, and not be replaced by a new one.
  const Ref<Xaml::Canvas> overlay = Ref<Xaml::Canvas>(shown.GetImpl().GetTree().GetCurrent().overlay);
  EXPECT_TRUE(control.SetCurrentPage(12));
  EXPECT_TRUE(shown.Rest());
  shown.host->Resize(350, 400);
  EXPECT_TRUE(shown.LooksFresh());
  EXPECT_EQ(control.GetCurrentPage(), 12);
  EXPECT_EQ(Ref<Xaml::Canvas>(shown.GetImpl().GetTree().GetCurrent().overlay), overlay);
  // The overlay is as wide as the canvas but at least as wide as the view, which is now 350.
  EXPECT_EQ(overlay->GetWidth(), control.GetCanvasWidth() > 350 ? control.GetCanvasWidth() : 350);
  // Also when the user magnifies it afterwards.
  const double zoom = control.GetZoom();
  // The wheel zooms because Control is held, and this direction magnifies.
  shown.host->GetRoot()->SendWheel({150, 120, 0, -2, {.control = true}});
  EXPECT_TRUE(shown.LooksFresh());
  EXPECT_GT(control.GetZoom(), zoom);
  EXPECT_EQ(control.GetOverlayCanvas(), overlay);
  EXPECT_NEAR(overlay->GetWidth(), control.GetCanvasWidth(), 1);
}

TEST_F(PDFViewCtrlTest, ShowsADocumentWhileItArrives) {
  const flx::PDF::PDFDoc source(flx::PDF::MakeNumberedFile(12, flx::PDF::GetOddEntries).Bytes());
  // Padding the pages by the size of a download chunk makes the file large enough to arrive in
  // several pieces. It is saved linearized so that pages can be shown before all of it is there.
  flx::PDF::PadPages(source, flx::PDF::Download::s_chunk);
  const std::string file = flx::PDF::SaveToString(source, flx::SDF::SaveLinearized);
  // The server is created before the control, so it is destroyed after it and can still answer
  // while the control shuts down.
  const flx::NetLib::TestServer server([&](const httplib::Request& request, httplib::Response& response) {
    if (request.path == "/missing.pdf") {
      response.status = 404;
    } else {
      flx::PDF::ServeBytes(file, response);
    }
  });

  const ShownControl shown(nullptr);
  PDFViewCtrl& control = *shown.control;
  std::map<int, int> notices;
  control.OnDownload.Add([&](int notice, int, int, const String&) { ++notices[notice]; });
  // The operation ends before the document is set, so GetDoc is still null after Get. The document
  // appears when the host runs.
  control.OpenURLAsync(server.GetURL("/file.pdf"))->Get();
  EXPECT_EQ(control.GetDoc(), nullptr);
  EXPECT_TRUE(shown.host->RunUntil([&] { return notices[PDFViewCtrl::e_download_finished] > 0; }));
  EXPECT_EQ(control.GetDoc()->GetPageCount(), 12u);
  // Takes a page from the start, the middle and the end, in case parts of the file were put
  // together wrongly.
  for (const int page : {1, 8, 12}) {
    control.SetCurrentPage(page);
    EXPECT_TRUE(shown.LooksFresh()) << page;
  }

  // The failed download also takes away the document shown before, and GetDoc is null again.
  control.OpenURLAsync(server.GetURL("/missing.pdf"));
  EXPECT_TRUE(shown.host->RunUntil([&] { return notices[PDFViewCtrl::e_download_failed] > 0; }));
  EXPECT_EQ(control.GetDoc(), nullptr);
}

// Notes the sheets that aren't blank.
class Preview final : public Printing::IPreviewTarget {
public:
  void SetJobPageCount(int) override {}
  void DrawPage(int sheet, const Printing::Bitmap& picture) override {
    // A component below 128 counts as dark. The fourth one is tested like the others, so a picture
    // with an alpha of 0 would count as not blank.
    const auto is_dark = [](std::uint8_t component) { return component < 128; };
    if (std::any_of(picture.bgra.begin(), picture.bgra.end(), is_dark)) sheets.insert(sheet);
  }
  void InvalidatePreview() override {}

  // It is a set so that a sheet drawn twice still counts once.
  std::set<int> sheets;
};

// It waits for the rest without the lock, which the view needs.
TEST_F(PDFViewCtrlTest, IsSavedAndPrintedOnceItHasArrived) {
  Lumora::SetTempPath(testing::TempDir());
  // The last page is wide, which nobody knows before it is there.
  const auto get_entries = [](int page) { return page == 12 ? "/MediaBox [0 0 900 300]" : ""; };
  const flx::PDF::PDFDoc source(flx::PDF::MakeNumberedFile(12, get_entries).Bytes());
  flx::PDF::PadPages(source, flx::PDF::Download::s_chunk);
  flx::PDF::Download::ServedFile file(flx::PDF::SaveToString(source, flx::SDF::SaveLinearized));
  const flx::NetLib::TestServer server([&](const httplib::Request& request, httplib::Response& response) {
    // Requests for a range have to be admitted by their first byte, which lets the test hold back
    // parts of the file. Requests without a range go straight through.
    if (!request.ranges.empty()) file.Admit(static_cast<std::uint64_t>(request.ranges[0].first));
    flx::PDF::ServeBytes(file.GetBytes(), response);
  });
  // The chunk in which the last 25600 bytes begin. The division rounds down, so that chunk is
  // included whole: with 100000 bytes and chunks of 10000 it would be chunk 7.
  const std::uint64_t tail = (file.GetBytes().size() - 25600) / flx::PDF::Download::s_chunk;
  // Lets the first two chunks and the tail through, enough for the document to open, and keeps the
  // middle back so that saving and printing have to wait.
  file.Release([=](std::uint64_t chunk) { return chunk < 2 || chunk >= tail; });

  const ShownControl shown(nullptr);
  PDFViewCtrl& control = *shown.control;
  control.OpenURLAsync(server.GetURL("/file.pdf"))->Get();
  EXPECT_TRUE(shown.host->RunUntil([&] { return control.GetDoc() != nullptr; }));
  const Ref<PDFDoc> doc = control.GetDoc();
  // The zoom is noted while the wide last page is still unknown, because its arrival has to change
  // it.
  const double first_zoom = control.GetZoom();
  double told_zoom = first_zoom;
  control.OnScale.Add([&] { told_zoom = control.GetZoom(); });
  const Ref<PDFPrintManager> manager = PDFPrintManager::GetInstance();
  manager->RegisterForPrintTask(doc, "");
  const auto request = [] {
    return Printing::PrintManager::GetForCurrentView()->RequestPrint(
        Printing::FileTarget::New("/dev/null", Printing::PackageFormat::e_pdf));
  };
  const Ref<Printing::PrintTask> printed = request(), previewed = request(), cancelled = request();
  // The three tasks were requested while the document was registered, and they have to work after
  // this.
  manager->UnregisterForPrintTask();

  // Saving, printing and previewing start on the same incomplete document and all have to wait for
  // the rest of it.
  const auto save = doc->SaveToBufferAsync(0);
  const auto job = printed->SubmitAsync(), cancelled_job = cancelled->SubmitAsync();
  const auto screen = Make<Preview>();
  // Asks for sheets up to 99 although there are 12. The preview must stop at the last one.
  const auto preview = previewed->PreviewAsync(screen, 1, 99, 100, 100);
  // Gives the four operations time to get to the point where they wait. Without the pause the lock
  // could be free just because they hadn't started.
  std::this_thread::sleep_for(milliseconds(100));
  // Succeeds only if none of them keeps the document locked while it waits. The view needs that
  // lock to take in the missing pages.
  ASSERT_TRUE(doc->TryLock(20000));
  doc->Unlock();
  // A waiting job can be cancelled before the file is complete, and the other three go on waiting.
  cancelled->Cancel();
  EXPECT_EQ(cancelled_job->Get(), Printing::Completion::e_cancelled);
  for (const Ref<IAsyncAction>& waiting : {Ref<IAsyncAction>(save), Ref<IAsyncAction>(job), preview})
    EXPECT_EQ(waiting->GetStatus(), AsyncStatus::e_started);

  file.ReleaseAll();
  // More than twelve chunks in the saved file means that the padding of the twelve pages has
  // arrived and isn't missing from the copy.
  EXPECT_GT(save->Get()->GetSize(), 12 * flx::PDF::Download::s_chunk);
  EXPECT_EQ(job->Get(), Printing::Completion::e_submitted);
  preview->Get();
  // A sheet drawn before its page arrived would be blank and missing from the set.
  EXPECT_EQ(screen->sheets.size(), 12u);
  // The last page, 900 wide, makes the view zoom out. OnScale has to report that, and the zoom it
  // saw last must be the final one.
  EXPECT_TRUE(shown.host->RunUntil([&] { return told_zoom < first_zoom; }));
  EXPECT_TRUE(shown.Rest());
  EXPECT_EQ(told_zoom, control.GetZoom());
}

TEST_F(PDFViewCtrlTest, GoesToAPageBeforeItIsShown) {
  const auto host = Xaml::OffscreenHost::New(400, 300);
  const auto control = PDFViewCtrl::New();
  control->SetDoc(ShownControl::MakeDoc(20));
  // The control isn't in a tree yet and has no size, but the page is accepted and kept until it is
  // first laid out.
  EXPECT_TRUE(control->SetCurrentPage(17));
  host->GetRoot()->SetContent(control);
  host->Advance(milliseconds(100));
  EXPECT_EQ(control->GetCurrentPage(), 17);
}

// What an app may do with a view and its document at any time.
const std::function<void(PDFViewCtrl&, PDFDoc&)> s_ends[] = {
    [](PDFViewCtrl& control, PDFDoc&) { control.Close(); },
    [](PDFViewCtrl& control, PDFDoc&) { control.ReleaseViewEngine(); },
    [](PDFViewCtrl& control, PDFDoc&) { control.CloseDoc(); },
    [](PDFViewCtrl&, PDFDoc& doc) { doc.Close(); },
    [](PDFViewCtrl& control, PDFDoc&) { control.SetDoc(ShownControl::MakeDoc(3)); },
};

TEST_F(PDFViewCtrlHostile, EndsInTheMiddleOfAnything) {
  // Tries each of the endings at five moments: in one of four events, or right after SetDoc.
  // Nothing is checked about the picture, since the point is that the control gets through it.
  for (const auto& end : s_ends) {
    for (int event = 0; event < 5; ++event) {
      const ShownControl shown(nullptr);
      PDFViewCtrl& control = *shown.control;
      const Ref<PDFDoc> doc = ShownControl::MakeDoc(9);
      bool has_ended = false;
      // An ending can raise the same event again, for example when it sets another document. The
      // flag is set before the ending is called, so it can't run a second time from within itself.
      const auto end_once = [&] {
        if (!std::exchange(has_ended, true)) end(control, *doc);
      };
      if (event == 0) control.OnSetDoc.Add(end_once);
      if (event == 1) control.OnSize.Add(end_once);
      if (event == 2) control.OnRenderFinished.Add(end_once);
      if (event == 3) control.OnPageNumberChanged.Add([&](int, int) { end_once(); });
      control.SetDoc(doc);
      // While it draws.
      if (event == 4) end_once();
      shown.host->Advance(milliseconds(200));
      // Makes sure that the event did come, as the round would otherwise pass without testing
      // anything.
      EXPECT_TRUE(shown.host->RunUntil([&] { return has_ended; }));
      // Lets work that was under way when the view ended finish and find that it is no longer
      // wanted.
      shown.host->Advance(milliseconds(200));
    }
  }
}

// In an event, while pages arrive and are searched.
TEST_F(PDFViewCtrlHostile, EndsDuringADownloadAndASearch) {
  const flx::PDF::PDFDoc source(flx::PDF::MakeNumberedFile(40).Bytes());
  flx::PDF::PadPages(source, flx::PDF::Download::s_chunk);
  const std::string file = flx::PDF::SaveToString(source, flx::SDF::SaveLinearized);
  const flx::NetLib::TestServer server([&](const httplib::Request&, httplib::Response& response) {
    // The small delay stretches the download, so that an ending at the first page notice comes
    // while other pages are still on their way.
    std::this_thread::sleep_for(milliseconds(2));
    flx::PDF::ServeBytes(file, response);
  });
  for (const auto& end : s_ends) {
    // The two notices cover an ending while the file is incomplete and one when the last of it has
    // just come in.
    for (const int last_notice : {PDFViewCtrl::e_download_page, PDFViewCtrl::e_download_finished}) {
      const ShownControl shown(nullptr);
      PDFViewCtrl& control = *shown.control;
      Ref<IAsyncOperation<Ref<PDFViewCtrlSelection>>> search;
      control.OnDownload.Add([&](int notice, int, int, const String&) {
        // The first matching notice starts the search, and later ones are ignored because search
        // is then set. It must be set before the ending, which may raise more notices.
        if (notice != last_notice || search) return;
        search = control.FindTextAsync("nowhere", false, false, false, false);
        end(control, *control.GetDoc());
      });
      control.OpenURLAsync(server.GetURL("/file.pdf"));
      EXPECT_TRUE(shown.host->RunUntil([&] { return search != nullptr; }));
      // The search has to end by itself, without a failure, even though its view or document is
      // gone. A page number below 1 means that nothing was found.
      EXPECT_LT(search->Get()->GetPageNum(), 1);
      shown.host->Advance(milliseconds(200));
    }
  }
}

TEST_F(PDFViewCtrlHostile, OutlivesItsDocumentAndItsApp) {
  const auto host = Xaml::OffscreenHost::New(400, 300);
  Ref<PDFViewCtrl> control = PDFViewCtrl::New();
  host->GetRoot()->SetContent(control);
  host->Advance(milliseconds(20));
  // The documents in these three calls are refused for different reasons: null, closed and without
  // pages. None of them may stay in the control.
  EXPECT_EQ(GetFailure([&] { control->SetDoc(nullptr); }), E_INVALIDARG);
  const Ref<PDFDoc> closed_doc = ShownControl::MakeDoc(2);
  closed_doc->Close();
  EXPECT_EQ(GetFailure([&] { control->SetDoc(closed_doc); }), RO_E_CLOSED);
  // Without pages.
  EXPECT_NE(GetFailure([&] { control->SetDoc(PDFDoc::New()); }), S_OK);
  EXPECT_EQ(control->GetDoc(), nullptr);

  control->SetDoc(ShownControl::MakeDoc(9));
  host->Advance(milliseconds(20));
  // Here the app closes the document without telling the control, which has to notice that and let
  // go of it the next time the host runs.
  control->GetDoc()->Close();
  host->Advance(milliseconds(20));
  EXPECT_EQ(control->GetDoc(), nullptr);
  EXPECT_EQ(control->GetPageCount(), 0);

  control->SetDoc(ShownControl::MakeDoc(9));
  // Takes the control out of the tree, which gives up the tree's reference. The variable then
  // holds the last one and hands it to the thread.
  host->GetRoot()->SetContent(nullptr);
  // The last reference goes on a thread that must not touch the tree.
  std::thread([last = std::move(control)]() mutable { last = nullptr; }).join();
  // Runs the host once more, so that whatever the control left to be done on this thread happens
  // before the host goes.
  host->Advance(milliseconds(20));
}

}  // namespace

}  // namespace folivex::PDF
