/*
 * Opens PDF files from a test server in a view, and checks what the view shows, reports and
 * requests while parts of a file are held back, answered wrongly or never sent. A test makes a
 * Site, sets which chunks pass or how answers are changed, and then opens the URL and waits for
 * events with RunUntil, whose result is the error message or empty. Site::Serve runs on the
 * server's threads meanwhile, so tamper must be set before the opening. Sites are declared before
 * viewers, so a view is gone before its server stops.
 */
#include <future>

#include <gmock/gmock.h>

#include "Common/MessageOf.h"
#include "Network/Certificate.h"
#include "PDF/View/ThumbAnswers.h"
#include "PDF/View/TiledDoc.h"
#include "PDF/View/WebViewer.h"
#include "SDF/Security/DefaultSecurityHandler.h"

namespace flx::PDF {
namespace {

using Download::s_chunk;
using NetLib::TestServer;
using testing::HasSubstr;
using enum Download::DownloadEvent::Type;
using In = const httplib::Request&;
using Out = httplib::Response&;

constexpr int s_page_count = 24;
constexpr const char* s_no_answer = "The server doesn't answer";

// A page takes about one chunk.
std::string MakeFile(std::uint32_t flags = SDF::SaveLinearized, const PageEntries& get_entries = {}) {
  const PDFDoc doc(MakeNumberedFile(s_page_count, get_entries).Bytes());
  PadPages(doc, s_chunk);
  return SaveToString(doc, flags);
}

std::string MakeLockedFile() {
  PDFDoc doc(MakeNumberedFile(2).Bytes());
  auto handler = std::make_unique<SDF::DefaultSecurityHandler>(128, 2, "Standard");
  // The password holds é as the single byte 0xE9, while AsksForThePassword passes it to the view
  // as the UTF-8 bytes C3 A9. The file opens only if the view converts it.
  handler->SetUserPassword({'k', 0xE9, 'y'});
  doc.SetSecurityHandler(std::move(handler));
  return SaveToString(doc, SDF::SaveLinearized);
}

// A file on a server that can hold chunks back, and misbehave.
struct Site {
  explicit Site(std::string bytes, const NetLib::Certificate* certificate = nullptr)
      : file(std::move(bytes)) {
    const auto serve = [this](In in, Out out) { Serve(in, out); };
    certificate ? server.emplace(serve, certificate->x509, certificate->key) : server.emplace(serve);
    url = server->GetURL();
  }
  // Frees requests that wait in Admit before the members are destroyed; a handler still blocked
  // there would keep the server from stopping.
  ~Site() { file.ReleaseAll(); }

  // Lets only the ends of the file pass, and these chunks.
  void HoldMiddle(const std::set<std::uint64_t>& passing = {}) {
    const std::uint64_t tail = (file.GetBytes().size() - 25600) / s_chunk;
    // The ends are chunks 0 and 1, and those from the chunk 25600 bytes before the end of the
    // file. The set is copied into the rule, because requests are judged by it after this call has
    // returned.
    file.Release([=](std::uint64_t chunk) { return chunk < 2 || chunk >= tail || passing.contains(chunk); });
  }
  void Serve(In in, Out out) {
    // Logged before Admit can block, so a request that is held back is listed too. An entry is the
    // method, a space, the Range header and a semicolon; without a range it reads "HEAD ;".
    requests.Update([&](std::string& all) { all += in.method + " " + in.get_header_value("Range") + ";"; });
    if (!in.ranges.empty()) file.Admit(in.ranges[0].first);
    if (!tamper || !tamper(in, out)) ServeBytes(file.GetBytes(), out);
  }

  Download::ServedFile file;
  Download::Watched<std::string> requests;
  // True when it has made the answer.
  std::function<bool(In, Out)> tamper;
  std::optional<TestServer> server;
  std::string url;
};

bool IgnoreRanges(In in, Out) {
  TestServer::IgnoreRange(in);
  return false;
}

// A view with a buffer, which shows one page at zoom 1.
struct Viewer : WebViewer<PDFViewImpl> {
  explicit Viewer(PagePresentationMode mode = e_single_page) {
    passes.Listen(view);
    view.SetPagePresentationMode(mode);
    view.OnSize(224, 320);
  }
  // The view lies in the base class and is destroyed after passes, which listens to it. Closing
  // here ends the work on the document while passes still exists.
  ~Viewer() { view.CloseDoc(); }

  Picture GetPicture() const {
    view.WaitForRendering();
    return {view.GetViewWidth(), view.GetViewHeight(), view.GetBuffer()};
  }
  // Like the same page of the file on disk.
  testing::AssertionResult Shows(const Site& site, int page) const {
    // Draws the expected picture from the full bytes, whatever chunks are held, with the size and
    // the default mode of the constructor. The comparison therefore fits only a view that still
    // has both.
    PDFDoc doc(AsBytes(site.file.GetBytes()));
    Viewport viewport;
    viewport.SetDoc(doc);
    viewport.SetPresentationMode(e_single_page);
    viewport.SetSize(224, 320);
    viewport.GoToPage(page);
    return LookAlike(GetPicture(), DrawFresh(viewport, viewport.GetVisiblePixels()));
  }

  PassLog passes;
};

TEST(URLOpenerThreads, ShowsTheFirstPageAndAFarOneWhileTheRestIsHeldBack) {
  const NetLib::Certificate certificate;
  const HTTPRequestOptions options{.transport = {.ca_file = certificate.path}};
  for (const bool is_secure : {false, true}) {
    Site site(MakeFile(), is_secure ? &certificate : nullptr);
    // Held before the opening, so the first chunks and the end of the file must be enough for page
    // 1 and the page count.
    site.HoldMiddle();
    Viewer viewer;
    viewer.view.OpenURLAsync(site.url.c_str(), nullptr, false, {}, &options);
    ASSERT_EQ(viewer.RunUntil(e_page, 1), "");
    EXPECT_TRUE(viewer.Shows(site, 1));
    EXPECT_EQ(viewer.view.GetPageCount(), s_page_count);
    EXPECT_TRUE(viewer.view.IsDownloadIncomplete());

    viewer.view.SetCurrentPage(20);
    EXPECT_FALSE(viewer.Shows(site, 20));
    // Those that are under way must end for the next to start.
    site.HoldMiddle({2, 3, 4, 5, 6, 7, 8, 9, 10, 19, 20});
    ASSERT_EQ(viewer.RunUntil(e_page, 20), "");
    EXPECT_TRUE(viewer.Shows(site, 20));
    EXPECT_TRUE(viewer.view.IsPageDownloaded(20));
    EXPECT_FALSE(viewer.view.IsPageAvailable(14));

    site.file.ReleaseAll();
    ASSERT_EQ(viewer.RunUntil(e_finished), "");
    EXPECT_FALSE(viewer.view.IsDownloadIncomplete());
    viewer.view.SetCurrentPage(14);
    EXPECT_TRUE(viewer.Shows(site, 14));
    EXPECT_EQ(viewer.Count(e_opened), 1U);
  }
}

TEST(URLOpenerThreads, DrawsTheTilesOfAPlaceholderAgain) {
  Site site(MakeFile());
  site.HoldMiddle();
  TileLog tiles;
  WebViewer<PDFViewImplTiled> viewer;
  PDFViewImplTiled& view = viewer.view;
  tiles.Listen(view);
  view.OpenURLAsync(site.url.c_str());
  ASSERT_EQ(viewer.RunUntil(e_page, 1), "");
  view.SetCurrentPage(12);
  view.OnSize(204, 160);
  view.WaitForRendering();
  EXPECT_FALSE(view.IsFinishedRendering(true));
  // An app refreshes after each batch, so this would go on for as long as the server is silent.
  EXPECT_FALSE(tiles.TakeTiles().empty());
  view.Refresh();
  view.WaitForRendering();
  // The visible tiles have been drawn once as placeholders and must not be drawn again; only tiles
  // drawn ahead may still turn up.
  for (const Tile& tile : tiles.TakeTiles()) EXPECT_TRUE(tile.is_prefetch);

  // With chunk 18 held the download can't finish, so the arrival of pages 11 to 13 alone must
  // bring about the new drawing.
  site.file.Release([](std::uint64_t chunk) { return chunk != 18; });
  for (const int page : {11, 12, 13}) ASSERT_EQ(viewer.RunUntil(e_page, page), "");
  view.Refresh();
  view.WaitForRendering();
  EXPECT_TRUE(view.IsFinishedRendering(true));
  const IntBox visible = view.GetViewport().GetVisiblePixels();
  EXPECT_TRUE(LookAlike(tiles.Stitch(0, visible.Shifted(-visible.x1, 0)),
                        DrawFresh(view.GetViewport(), visible, {.has_frames = false})));
}

TEST(URLOpenerThreads, GivesAPlaceholderOnlyItsOwnThumbnail) {
  const PDFDoc doc(MakeNumberedFile(s_page_count).Bytes());
  PadPages(doc, s_chunk);
  EmbedThumb(doc, 12);
  Site site(SaveToString(doc, SDF::SaveLinearized));
  site.HoldMiddle();
  ThumbAnswers answers;
  WebViewer<PDFViewImplTiled> viewer;
  const auto get = [&](int page) {
    return answers.Get([&] { viewer.view.GetThumbAsync(page, ThumbAnswers::Receive, &answers); });
  };
  viewer.view.SetupThumbnails(true, true, false);
  viewer.view.OpenURL(site.url.c_str());
  ASSERT_EQ(viewer.RunUntil(e_page, 1), "");
  EXPECT_EQ(get(1).picture.height, 250);
  // Page 11 hasn't arrived and has no embedded thumbnail, so the answer must be that none was
  // found, not a picture of the placeholder.
  EXPECT_FALSE(get(11).found);
  // Asking has it fetched.
  get(12);
  ASSERT_EQ(viewer.RunUntil(e_thumbnail, 12), "");
  EXPECT_EQ(get(12).picture.width, 2);
}

TEST(URLOpenerThreads, KeepsTheCurrentPageInPlaceWhenOthersGrow) {
  for (const PagePresentationMode mode : {e_single_continuous, e_facing_continuous_cover}) {
    Site site(
        MakeFile(SDF::SaveLinearized, [](int page) { return page == 5 ? "/MediaBox [0 0 200 500]" : ""; }));
    site.HoldMiddle();
    Viewer viewer(mode);
    PDFViewImpl& view = viewer.view;
    view.SetRightToLeftLanguage(true);
    view.OpenURLAsync(site.url.c_str());
    ASSERT_EQ(viewer.RunUntil(e_page, 1), "");
    view.SetCurrentPage(20);
    view.Scroll(0, 17);
    const int page = view.GetCurrentPage();
    const Common::Point corner = view.ConvPagePtToScreenPt({0, 300}, page);

    site.HoldMiddle({2, 3, 4, 5});
    ASSERT_EQ(viewer.RunUntil(e_page, 5), "");
    EXPECT_EQ(viewer.resized_pages, std::vector{5});
    EXPECT_NEAR(view.GetViewport().GetPlacement(5).height, 500, 1e-6);
    // If page 5 grows from 300 to 500, the pages below it in a single column move down by 200 at
    // zoom 1. The scroll position must grow by the same amount, or the current page would jump on
    // the screen.
    EXPECT_NEAR(view.GetViewport().GetPlacement(page).y * view.GetZoom() - view.GetVScrollPos(), corner.y,
                1e-6);
    site.file.ReleaseAll();
    ASSERT_EQ(viewer.RunUntil(e_finished), "");
    EXPECT_NEAR(view.GetViewport().GetPlacement(14).height, 300, 1e-6);
    EXPECT_NEAR(view.ConvPagePtToScreenPt({0, 300}, page).x, corner.x, 1e-6);
    EXPECT_NEAR(view.ConvPagePtToScreenPt({0, 300}, page).y, corner.y, 1e-6);
  }
}

TEST(URLOpenerThreads, OpensOtherFilesWhenTheyAreComplete) {
  const auto hide_length = [](In in, Out) { return in.method == "HEAD"; };
  // Asked for bytes 0 to 4, it sends 8 bytes and still calls them the range. The view must then
  // get the file with a GET without a range, which passes untouched.
  const auto answer_too_much = [](In in, Out out) {
    if (in.ranges.empty()) return false;
    TestServer::IgnoreRange(in);
    out.status = 206;
    out.body = "%PDF-1.7";
    return true;
  };
  const struct {
    const char* name;
    bool (*tamper)(In, Out);
    // The exact list of requests, or null where it isn't checked. Without ranges, the answer to
    // the first GET is already the whole file, so no second one follows.
    const char* requests;
  } cases[] = {
      {"not linearized", nullptr, nullptr},
      {"no ranges", IgnoreRanges, "HEAD ;GET bytes=0-4;"},
      {"no length", hide_length, "HEAD ;GET bytes=0-4;GET ;"},
      {"another range", answer_too_much, "HEAD ;GET bytes=0-4;GET ;"},
  };
  for (const auto& c : cases) {
    Site site(MakeFile(0, GetOddEntries));
    site.tamper = c.tamper;
    Viewer viewer;
    // Without a scheme.
    viewer.view.OpenURL(site.url.substr(7).c_str());
    ASSERT_EQ(viewer.RunUntil(e_finished), "") << c.name;
    EXPECT_TRUE(viewer.Shows(site, 1)) << c.name;
    EXPECT_EQ(viewer.Count(e_opened), 1U) << c.name;
    EXPECT_TRUE(!c.requests || site.requests.Get() == c.requests) << c.name << ": " << site.requests.Get();
  }
}

TEST(URLOpenerThreads, SendsTheCallersHeaders) {
  Site site(MakeFile());
  // The assigned 403 counts as true, so a request without the header ends here, and one with it is
  // served. A single request that lacks the header is enough to fail the opening.
  site.tamper = [](In in, Out out) { return !in.has_header("X-Key") && (out.status = 403); };
  Viewer viewer;
  const HTTPRequestOptions options{{{"X-Key", "1"}}};
  viewer.view.OpenURLAsync(site.url.c_str(), nullptr, false, {}, &options);
  EXPECT_EQ(viewer.RunUntil(e_finished), "");
  EXPECT_EQ(MessageOf([&] { viewer.view.OpenURL(site.url.c_str()); }),
            "Server returned an HTTP error code (403): \n");
  EXPECT_EQ(MessageOf([&] { viewer.view.OpenURL(nullptr); }), "Invalid (empty) URL");
  // The failed openings must also have closed the document that was opened first.
  EXPECT_EQ(viewer.view.GetDoc(), nullptr);
}

TEST(URLOpenerThreads, AsksForThePassword) {
  const struct {
    const char *password, *message;
  } cases[] = {{nullptr, "A password is required to open this PDF"},
               {"", "A password is required to open this PDF"},
               {"wrong", "Password is incorrect"},
               {"k\xC3\xA9y", ""}};
  // Covers both ways of loading, in parts and as a whole. An empty password counts as none.
  for (const bool serves_ranges : {true, false}) {
    Site site(MakeLockedFile());
    if (!serves_ranges) site.tamper = IgnoreRanges;
    for (const auto& c : cases) {
      Viewer viewer;
      viewer.view.OpenURLAsync(site.url.c_str(), c.password);
      EXPECT_EQ(viewer.RunUntil(e_finished), c.message);
      EXPECT_EQ(viewer.view.GetPageCount(), *c.message ? 0 : 2);
    }
  }
}

TEST(URLOpenerThreads, HandsOverADocumentThatOutlivesTheView) {
  Site site(MakeFile());
  site.HoldMiddle();
  Viewer viewer;
  PDFDoc other;
  viewer.view.OpenURL(site.url.c_str(), nullptr, true);
  EXPECT_EQ(viewer.view.AttachDownloadedDocument(&other), nullptr);
  EXPECT_FALSE(viewer.view.IsViewDocument(&other) || viewer.view.IsViewDocument(nullptr));
  ASSERT_EQ(viewer.RunUntil(e_page, 1), "");
  PDFDoc* const doc = viewer.handed_over.get();
  EXPECT_TRUE(viewer.view.IsViewDocument(doc));
  EXPECT_EQ(viewer.view.AttachDownloadedDocument(doc), nullptr);
  EXPECT_FALSE(viewer.view.OnPageDownloaded(&other, 9, 0) || viewer.view.IsPageDownloaded(9));

  viewer.view.CloseDoc();
  // Page 1 has arrived and stays readable after closing. Saving needs the held chunks, and must
  // fail instead of waiting for them.
  EXPECT_NE(doc->GetPage(1).GetContents(), nullptr);
  EXPECT_THAT(MessageOf([&] { SaveToString(*doc, 0); }), HasSubstr("Failed to read required bytes"));
}

TEST(URLOpenerThreads, SavesNoPlaceholder) {
  Site site(MakeFile());
  site.HoldMiddle();
  Viewer viewer;
  viewer.view.OpenURL(site.url.c_str());
  ASSERT_EQ(viewer.RunUntil(e_page, 1), "");
  DocLock lock = viewer.view.LockDoc();
  // Most pages were placeholders when the lock was taken, so the save has to get their real
  // content itself. An output of more than 24 chunks shows that it did.
  site.file.ReleaseAll();
  const std::string saved = SaveToString(*viewer.view.GetDoc(), SDF::SaveLinearized);
  lock.Unlock();
  EXPECT_EQ(saved.find("FolivexDummy"), saved.npos);
  EXPECT_GT(saved.size(), s_page_count * s_chunk);
  ASSERT_EQ(viewer.RunUntil(e_finished), "");
  viewer.view.SetCurrentPage(14);
  EXPECT_TRUE(viewer.Shows(site, 14));
}

// Each of these would hang if it waited for the server.
TEST(URLOpenerThreads, ClosesAtEveryStage) {
  const std::string bytes = MakeFile();
  // Below 5, this many requests are answered and the next one waits. With 2, ranks 0 and 1 pass,
  // rank 2 blocks, and the view is closed once the count exceeds 2. With 5 and 6, ranges that
  // start in chunks 2 to 19 wait, and closing follows the first event or page 1.
  for (const int answered : {0, 1, 2, 3, 5, 6}) {
    for (const bool destroys : {false, true}) {
      Download::Watched<int> asked;
      std::promise<void> end;
      Site site(bytes);
      site.tamper = [&, ended = end.get_future().share()](In in, Out) {
        int rank = 0;
        asked.Update([&](int& count) { rank = count++; });
        // From the fifth request on, the document can open.
        const bool is_middle = !in.ranges.empty() && in.ranges[0].first >= 2 * std::int64_t{s_chunk} &&
                               in.ranges[0].first < 20 * std::int64_t{s_chunk};
        if (answered < 5 ? rank >= answered : is_middle) ended.wait();
        return false;
      };
      std::atomic<bool> is_closed = false;
      auto viewer = std::make_unique<WebViewer<PDFViewImplTiled>>();
      viewer->on_event = [&](const auto&) { EXPECT_FALSE(is_closed); };
      viewer->view.OnSize(204, 160);
      viewer->view.OpenURLAsync(site.url.c_str());
      if (answered < 5) asked.Await([&](int count) { return count > answered; });
      if (answered == 5) viewer->events.Await([](const auto& all) { return !all.empty(); });
      if (answered == 6) viewer->RunUntil(e_page, 1);
      destroys ? viewer.reset() : viewer->view.CloseDoc();
      is_closed = true;
      // The waiting requests are let go only after the closing has returned. Set earlier, this
      // couldn't show that closing doesn't wait for the server.
      end.set_value();
      if (viewer) viewer->Dispatch();
      EXPECT_TRUE(destroys || !viewer->view.GetDoc());
    }
  }
}

TEST(URLOpenerThreads, ClosesWhileAnotherThreadSaves) {
  Site site(MakeFile());
  site.HoldMiddle();
  Viewer viewer;
  viewer.view.OpenURL(site.url.c_str(), nullptr, true);
  ASSERT_EQ(viewer.RunUntil(e_page, 1), "");
  std::promise<void> locked;
  auto saving = std::async(std::launch::async, [&] {
    // This thread holds the document's lock while it waits for held chunks. CloseDoc must get
    // through without that lock and end the wait with an error, or both threads would be stuck.
    const DocLock lock(&viewer.handed_over->GetSDFDoc(), true);
    locked.set_value();
    return MessageOf([&] { SaveToString(*viewer.handed_over, 0); });
  });
  locked.get_future().wait();
  viewer.view.CloseDoc();
  EXPECT_THAT(saving.get(), HasSubstr("Failed to read required bytes"));
}

TEST(URLOpenerThreads, ClosesInACallback) {
  Site site(MakeFile());
  for (const auto type : {e_opened, e_page}) {
    std::promise<void> left_alone;
    Viewer viewer;
    viewer.on_event = [&, idle = left_alone.get_future().share()](const Viewer::Event& event) {
      if (event.type != type) return;
      // Keeps the callback from closing the view while the test's own thread is still in
      // OpenURLAsync or RunUntil. The callback must run on another thread, or this wait would not
      // end.
      idle.wait();
      viewer.view.CloseDoc();
    };
    viewer.view.OpenURLAsync(site.url.c_str());
    if (type == e_page) viewer.RunUntil(e_opened);
    left_alone.set_value();
    viewer.events.Await([&](const auto& all) { return !all.empty() && all.back().type == type; });
    EXPECT_EQ(viewer.view.GetDoc(), nullptr);
    EXPECT_EQ(viewer.Count(type), 1U);
  }
}

TEST(URLOpenerHostileThreads, GivesUpOnABadServer) {
  const auto never_end = [](In in, Out out) {
    TestServer::IgnoreRange(in);
    // Sends 4096 bytes per call and never signals an end, so just the reader's own limits can stop
    // it.
    out.set_chunked_content_provider("a/b", [](std::size_t, httplib::DataSink& sink) {
      return sink.write(std::string(4096, 'x').data(), 4096);
    });
    return true;
  };
  const auto claim_a_petabyte = [](In in, Out out) {
    if (in.method == "HEAD")
      out.set_content_provider(1ULL << 50, "a/b", [](auto, auto, auto&) { return false; });
    return in.method == "HEAD";
  };
  const auto change_the_file = [](In in, Out out) {
    // The tag changes from 1 to 2 at chunk 10, by which time the document has opened, so the
    // download fails but the document stays.
    const bool is_late = !in.ranges.empty() && in.ranges[0].first == 10 * std::int64_t{s_chunk};
    out.set_header("ETag", is_late ? "2" : "1");
    return false;
  };
  const auto send_a_web_page = [](In, Out out) { return !(out.body = "<html>Please log in</html>").empty(); };
  const struct {
    bool (*tamper)(In, Out);
    const char* message;
    bool stays_open;
  } cases[] = {
      {never_end, "more than was asked for", false},
      {claim_a_petabyte, "too large", false},
      {send_a_web_page, "Header not found", false},
      {change_the_file, "HTTPDownloadThread: Failed to read required bytes", true},
  };
  const HTTPRequestOptions options{.transport = {.body_limit = 1 << 20}};
  for (const auto& c : cases) {
    Site site(MakeFile());
    site.tamper = c.tamper;
    Viewer viewer;
    viewer.view.OpenURLAsync(site.url.c_str(), nullptr, false, {}, &options);
    EXPECT_THAT(viewer.RunUntil(e_finished), HasSubstr(c.message));
    EXPECT_EQ(viewer.view.GetDoc() != nullptr, c.stays_open) << c.message;
    // The last event carries the document when it stays open, and null when the opening failed.
    EXPECT_EQ(viewer.events.Get().back().doc, viewer.view.GetDoc()) << c.message;
  }
}

TEST(URLOpenerHostileThreads, GivesUpOnASilentOrUnknownServer) {
  const NetLib::Certificate certificate;
  Site silent(MakeFile()), unknown(MakeFile(), &certificate);
  // Holds back every request with a range; a HEAD has none and is still answered.
  silent.file.Release([](std::uint64_t) { return false; });
  const HTTPRequestOptions impatient{.transport = {.max_silence = std::chrono::milliseconds(20)}};
  const auto open = [](const std::string& url, const HTTPRequestOptions* options = nullptr) {
    Viewer viewer;
    viewer.view.OpenURLAsync(url.c_str(), nullptr, false, {}, options);
    return viewer.RunUntil(e_opened);
  };
  EXPECT_EQ(open(silent.url, &impatient), s_no_answer);
  // No options name this certificate as an authority, so the connection must be refused.
  EXPECT_EQ(open(unknown.url), "The server's certificate isn't trusted");
  EXPECT_EQ(open(""), "Invalid (empty) URL");
  EXPECT_EQ(open("file:///etc/passwd"), "XMLHttpRequest2::Open failed");
}

}  // namespace
}  // namespace flx::PDF
