/*
 * Opens files over HTTP while they are still arriving and checks what the document shows, saves
 * and reports in the meantime. MakeFile builds a PDF, and Viewer serves it, fetches it with a
 * LinearDownloader and collects the events. The tests choose with Release which chunks the server
 * may answer, so a state such as "page 1 is here, page 12 is not" holds still while it is checked.
 * PackageHandler takes the place of the PDF logic for files that are no PDF; it comes in through a
 * global factory, which its tests have to reset.
 */
#include "PDF/Download/LinearDownloader.h"

#include <gmock/gmock.h>

#include "Common/Exception.h"
#include "Common/ScopeExit.h"
#include "Filters/FilterReader.h"
#include "Network/TestServer.h"
#include "PDF/Base/DocLock.h"
#include "PDF/Download/HTTPRangeFetcher.h"
#include "PDF/Download/ServedFile.h"
#include "PDF/PDFDoc.h"
#include "PDF/SmallDoc.h"
#include "PDF/ThumbCache/CacheTest.h"
#include "PDF/ThumbCache/ThumbDiskCache.h"
#include "SDF/DocImpl.h"
#include "SDF/PDFFile.h"
#include "SDF/Security/DefaultSecurityHandler.h"

namespace flx::PDF::Download {
namespace {

using testing::HasSubstr;
using testing::ThrowsMessage;
using Events = std::vector<DownloadEvent>;

constexpr std::uint32_t s_page_count = 24;

// The page number is the seed, so a page with another page's content is noticed. Noise hardly
// compresses, which keeps a page at about one chunk in the saved file as well.
std::string GetContent(std::uint32_t page) { return "%" + MakeNoise(s_chunk, page); }

// Takes the exclusive lock itself. A caller may already hold it, as such locks nest.
std::string Save(const PDFDoc& doc, std::uint32_t flags) {
  const DocLock lock(&doc.GetSDFDoc(), true);
  const auto bytes = doc.GetSDFDoc().Save(flags, nullptr, "%PDF-1.7");
  return {bytes.begin(), bytes.end()};
}

// A page takes about one chunk, and each has another width. Page 2 has a thumbnail.
std::string MakeFile(std::uint32_t flags = SDF::SaveLinearized, bool encrypt = false) {
  SDF::PDFFile file;
  std::string kids;
  for (std::uint32_t page = 1; page <= s_page_count; ++page) {
    // Page 1 is object 12 with its content in 13, and page 24 is object 58 with 59. The numbers
    // below 12 are left for the catalog, the page tree, the outline and the thumbnail.
    const int obj_num = static_cast<int>(10 + 2 * page);
    kids += std::to_string(obj_num) + " 0 R ";
    file.Add(obj_num, "<< /Type /Page /Parent 2 0 R /Resources <<>> /MediaBox [0 0 " +
                          std::to_string(100 + page) + " 100] /Contents " + std::to_string(obj_num + 1) +
                          (page == 2 ? " 0 R /Thumb 5 0 R >>" : " 0 R >>"));
    file.AddStream(obj_num + 1, "", GetContent(page));
  }
  // With this page mode the outline belongs to the first page's part of a linearized file, so it
  // can be there long before the last pages.
  file.Add(1, "<< /Type /Catalog /Pages 2 0 R /Outlines 3 0 R /PageMode /UseOutlines >>")
      .Add(2, "<< /Type /Pages /Count " + std::to_string(s_page_count) + " /Kids [" + kids + "] >>")
      .Add(3, "<< /First 4 0 R /Last 4 0 R /Count 1 >>")
      .Add(4, "<< /Title (One) /Parent 3 0 R >>")
      .AddStream(5, "/Width 1 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceGray", "x");
  PDFDoc doc(file.AddXRef().Bytes());
  doc.GetSDFDoc().GetTrailer()->SetModified(true);
  if (encrypt) doc.SetSecurityHandler(std::make_unique<SDF::DefaultSecurityHandler>(128, 2, "Standard"));
  return Save(doc, flags);
}

// Events that concern no single page are counted under page 0.
std::size_t Count(const Events& events, DownloadEvent::Type type, std::uint32_t page = 0) {
  return static_cast<std::size_t>(std::count_if(
      events.begin(), events.end(), [&](const auto& e) { return e.type == type && e.page == page; }));
}

// Does what a view does, with a file that comes from a real server.
class Viewer final : public DownloadListener {
public:
  explicit Viewer(std::string bytes) : file(std::move(bytes)) {}
  // The order matters. The download is closed while this listener is still whole, then the
  // document goes, which owns the downloader. Last, the held-back answers are let go, because the
  // server is the first member to be destroyed and its handlers may still be waiting in Admit. A
  // document that no longer has a downloader gives null here.
  ~Viewer() override {
    if (LinearDownloader* const download = doc ? LinearDownloader::Of(doc->GetSDFDoc()) : nullptr)
      download->Close();
    doc.reset();
    file.ReleaseAll();
  }

  std::unique_ptr<LinearDownloader> MakeDownloader() {
    // The HEAD answer gives the length, and the fetcher gets the answer as a whole, so it can
    // compare the ETag of later ones with it.
    const NetLib::HTTPResponse probe = NetLib::Request({NetLib::HTTPMethod::e_head, m_server.GetURL()});
    const std::uint64_t length = std::stoull(std::string(*probe.FindHeader("Content-Length")));
    return std::make_unique<LinearDownloader>(
        *this, length,
        std::make_unique<HTTPRangeFetcher>(m_server.GetURL(), length, NetLib::HeaderList(), probe), "");
  }
  LinearDownloader& Open() {
    std::unique_ptr<LinearDownloader> owned = MakeDownloader();
    // The reference stays valid after the move, as the document then owns the downloader. Open has
    // to come before the document is made from it, and Attach needs that document. SetReady comes
    // last, so a listener that hears of a page finds doc filled.
    LinearDownloader& download = *owned;
    download.Open();
    doc.emplace(std::move(owned));
    download.Attach(doc->GetSDFDoc());
    download.SetReady();
    return download;
  }
  void ReleaseHeadAndTail(std::uint64_t head_chunks = 2) {
    // The chunk that holds the byte 25600 before the end. It and the chunks after it are let
    // through together with the head; those between stay held back.
    const std::uint64_t tail = (file.GetBytes().size() - 25600) / s_chunk;
    file.Release([=](std::uint64_t chunk) { return chunk < head_chunks || chunk >= tail; });
  }
  Events Await(DownloadEvent::Type type, std::uint32_t page = 0) {
    // A failure ends the wait too, so that a broken download does not hang the test. Callers
    // therefore still have to check that the event they wanted is among those returned.
    return events.Await(
        [&](const Events& all) { return Count(all, type, page) || Count(all, DownloadEvent::e_failed); });
  }
  // Empty for a placeholder.
  std::string ReadPage(std::uint32_t page) {
    // The shared lock keeps other threads from replacing the page while it is read, and it is gone
    // again when the method returns.
    const DocLock lock(&doc->GetSDFDoc(), false);
    const SDF::Obj* const dict = doc->GetPage(page).GetSDFObj();
    if (dict->FindObj("FolivexDummy")) return "";
    std::vector<std::uint8_t> bytes;
    Filters::FilterReader(*dict->FindObj("Contents")->GetDecodedStream()).ReadAll(bytes);
    return {bytes.begin(), bytes.end()};
  }
  void ExpectWholeDocument() {
    Await(DownloadEvent::e_outline);
    for (std::uint32_t page = 1; page <= s_page_count; ++page) {
      // Exactly one event for a page: a second one would mean that it was put in place twice.
      EXPECT_EQ(Count(Await(DownloadEvent::e_page, page), DownloadEvent::e_page, page), 1U) << page;
      EXPECT_TRUE(ReadPage(page) == GetContent(page)) << page;
    }
    EXPECT_EQ(Count(Await(DownloadEvent::e_finished), DownloadEvent::e_finished), 1U);
    // Nothing was edited, so saving without flags must give back the served bytes unchanged, with
    // no trace of placeholders.
    EXPECT_TRUE(Save(*doc, 0) == file.GetBytes());
  }

  void OnDownloadEvent(const DownloadEvent& event) override {
    // The callback runs before the event is recorded. Whoever awaits the event can then rely on
    // the callback being done, as LetsAListenerSave does.
    if (on_event) on_event(event);
    events.Update([&](Events& all) { all.push_back(event); });
  }
  std::int32_t GetCurrentPage() const override { return current_page; }

  // Has to stay above m_server: members are made in order and destroyed in reverse, so the file is
  // there as long as the server may call Serve.
  ServedFile file;
  Watched<Events> events;
  // Atomic, as the test sets it while other threads may ask for it.
  std::atomic<std::int32_t> current_page = 1;
  std::function<void(const DownloadEvent&)> on_event;
  // Changes the answers for the chunks between head and tail.
  void (*tamper)(const httplib::Request&, httplib::Response&) = nullptr;
  std::optional<PDFDoc> doc;

private:
  // The body is the whole file, and the server library cuts the requested range out of it
  // afterwards. That is why a longer body or a dropped range in tamper changes what the client
  // sees. A request without a range, such as the HEAD probe, is answered at once and not held
  // back.
  void Serve(const httplib::Request& request, httplib::Response& response) {
    response.set_header("ETag", "1");
    response.body = file.GetBytes();
    if (request.ranges.empty()) return;
    const auto offset = static_cast<std::uint64_t>(request.ranges[0].first);
    file.Admit(offset);
    // Applies to a request that starts exactly at chunk 10, so the head and the probe are still
    // answered truthfully.
    if (tamper && offset == 10 * s_chunk) tamper(request, response);
  }

  NetLib::TestServer m_server{[this](const auto& request, auto& response) { Serve(request, response); }};
};

TEST(LinearDownloaderThreads, ShowsTheFirstPageWhileTheRestIsHeldBack) {
  for (const bool encrypt : {false, true}) {
    Viewer viewer(MakeFile(SDF::SaveLinearized, encrypt));
    viewer.ReleaseHeadAndTail();
    viewer.Open();
    viewer.Await(DownloadEvent::e_page, 1);
    viewer.Await(DownloadEvent::e_outline);
    EXPECT_TRUE(viewer.ReadPage(1) == GetContent(1));
    // Page 12 lies between head and tail, so a placeholder stands in for it. The page count and
    // the outline below are nevertheless already right.
    EXPECT_EQ(viewer.ReadPage(12), "");
    {
      // The lock ends with its block. Held any longer, it would keep the downloader from putting
      // in the pages that are awaited next.
      const DocLock lock(&viewer.doc->GetSDFDoc(), false);
      EXPECT_EQ(viewer.doc->GetPageCount(), s_page_count);
      EXPECT_TRUE(viewer.doc->GetSDFDoc().GetRoot()->FindObj("Outlines"));
    }
    viewer.file.ReleaseAll();
    viewer.Await(DownloadEvent::e_thumbnail, 2);
    {
      const DocLock lock(&viewer.doc->GetSDFDoc(), false);
      // Page 2 is the one that MakeFile gives a thumbnail, and page 3 has none.
      EXPECT_TRUE(LinearDownloader::Of(viewer.doc->GetSDFDoc())->GetPageThumbnail(2));
      EXPECT_FALSE(IMPL_FLX_PageGetThumb(viewer.doc->GetPage(3).GetSDFObj()));
    }
    viewer.ExpectWholeDocument();
  }
}

using DownloadThumbnailsThreads = Common::CacheTest;

TEST_F(DownloadThumbnailsThreads, AreKeptWithoutWaitingForTheFile) {
  Viewer viewer(MakeFile(SDF::SaveLinearized, false));
  viewer.ReleaseHeadAndTail();
  viewer.Open();
  viewer.Await(DownloadEvent::e_page, 1);
  // Held to the end, while most of the file is still held back. Storing and finding the thumbnail
  // must therefore work without any further chunk.
  const DocLock lock(&viewer.doc->GetSDFDoc(), false);
  Common::ThumbDiskCache cache;
  cache.Configure(true, 16 << 20, 0.5, 250);
  SDF::Obj* const page = viewer.doc->GetPage(1).GetSDFObj();
  cache.PutThumb(page, Common::MakeThumb(1));
  EXPECT_TRUE(cache.GetThumb(page).pixels);
  cache.ReleaseDocuments();
  Common::BackingStore::DestroyInstance();
}

TEST(LinearDownloaderThreads, FetchesAFarPageBeforeThoseBetween) {
  Viewer viewer(MakeFile());
  // An estimate of the chunk where page 18 starts: 17 of 24 equal parts lie before it.
  const std::uint64_t place = viewer.file.GetBytes().size() * 17 / s_page_count / s_chunk;
  viewer.current_page = 18;
  // Lets through the first five chunks and those from one before the estimate on. Writing chunk +
  // 1 instead of place - 1 avoids an unsigned wrap at 0. The gap stays closed, so page 18 can
  // arrive only if the downloader jumps over it.
  viewer.file.Release([=](std::uint64_t chunk) { return chunk < 5 || chunk + 1 >= place; });
  // Page 1000 does not exist and must not disturb the request for page 18.
  viewer.Open().RequestVisiblePages({18, 1000}, true);
  viewer.Await(DownloadEvent::e_page, 18);
  EXPECT_TRUE(viewer.ReadPage(18) == GetContent(18));
  EXPECT_EQ(viewer.ReadPage(10), "");
}

TEST(LinearDownloaderThreads, OpensOtherFilesWhenTheyAreComplete) {
  const std::string linearized = MakeFile();
  // Overwrites as many characters as the new text has, so the file keeps the length that its
  // linearization dictionary states. "/O 0 " is two longer than "/O " and thus also covers two
  // characters of the number behind it.
  const auto replace = [&](const std::string& text, const std::string& by) {
    return std::string(linearized).replace(linearized.find(text), by.size(), by);
  };
  const struct {
    const char* name;
    std::string bytes;
  } cases[] = {
      {"plain", MakeFile(SDF::SaveNoObjectStreams)}, {"compressed", MakeFile(0)},
      {"another length", linearized + "\n"},         {"a damaged header", replace("%PDF-1.7", "%PDF-1. ")},
      {"no shared objects", replace("/S ", "/X ")},  {"a free object for a page", replace("/O ", "/O 0 ")},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Viewer viewer(c.bytes);
    // Eight chunks of the head are there, yet page 1 must stay a placeholder: without usable
    // linearization, nothing is shown until the file is complete.
    viewer.ReleaseHeadAndTail(8);
    EXPECT_FALSE(viewer.Open().GetHandler().IsLinearized());
    EXPECT_EQ(viewer.ReadPage(1), "");
    viewer.file.ReleaseAll();
    viewer.ExpectWholeDocument();
  }
}

TEST(LinearDownloaderThreads, SavesOnlyTheWholeDocument) {
  for (const std::uint32_t flags : {SDF::SaveIncremental, SDF::SaveNoObjectStreams, SDF::SaveLinearized}) {
    Viewer viewer(MakeFile());
    viewer.ReleaseHeadAndTail();
    viewer.Open();
    std::string saved;
    {
      const DocLock lock(&viewer.doc->GetSDFDoc(), true);
      viewer.doc->GetSDFDoc().GetTrailer()->Put("Edit", viewer.doc->GetSDFDoc().CreateIndirectNumber(7));
      // Let go while this thread holds the exclusive lock. Save then has to get the missing pages
      // into the document under that same lock instead of waiting for it to become free.
      viewer.file.ReleaseAll();
      saved = Save(*viewer.doc, flags);
      // Once the whole file is in, the document has no downloader any more.
      EXPECT_FALSE(LinearDownloader::Of(viewer.doc->GetSDFDoc()));
    }
    // Read without waiting: Save has returned, so the event for page 12 must already be there, and
    // once only.
    EXPECT_EQ(Count(viewer.events.Get(), DownloadEvent::e_page, 12), 1U);
    EXPECT_EQ(saved.find("FolivexDummy"), std::string::npos);
    viewer.doc.emplace(SDF::AsBytes(saved));
    // A file that opens without repair has a cross-reference table that fits its objects.
    EXPECT_FALSE(viewer.doc->GetSDFDoc().GetImpl().GetFileStructure().repaired);
    for (std::uint32_t page = 1; page <= s_page_count; ++page)
      EXPECT_TRUE(viewer.ReadPage(page) == GetContent(page));
  }
}

TEST(LinearDownloaderThreads, LetsAListenerSave) {
  Viewer viewer(MakeFile());
  std::string saved;
  // Set before Open, as events can come from then on. Save takes the document's lock inside the
  // callback, so the downloader must not keep another thread waiting on it here.
  viewer.on_event = [&](const DownloadEvent& event) {
    if (event.type == DownloadEvent::e_finished) saved = Save(*viewer.doc, 0);
  };
  viewer.ReleaseHeadAndTail();
  viewer.Open();
  viewer.file.ReleaseAll();
  viewer.Await(DownloadEvent::e_finished);
  EXPECT_TRUE(saved == viewer.file.GetBytes());
}

TEST(LinearDownloaderThreads, StopsWhileTheServerIsSilent) {
  Viewer viewer(MakeFile());
  viewer.file.Release([](std::uint64_t) { return false; });
  const auto download = viewer.MakeDownloader();
  std::thread opener([&] { EXPECT_THROW(download->Open(), Common::Exception); });
  // Makes sure that Open is already waiting for its first answer, so Close has to end a wait and
  // not merely prevent one.
  viewer.file.AwaitRequests(1);
  download->Close();
  opener.join();
}

TEST(LinearDownloaderHostile, ReportsAServerThatLies) {
  using In = const httplib::Request&;
  using Out = httplib::Response&;
  // The answers, in order: another ETag, a file that is longer than the probe said, the start of
  // the file passed off as the requested chunk, the whole file, and two error codes. The third has
  // the right size, so size alone cannot give it away.
  const struct {
    void (*tamper)(In, Out);
    const char* message;
  } cases[] = {
      {[](In, Out out) { out.headers.find("ETag")->second = "2"; }, IRangeFetcher::s_missing_bytes},
      {[](In, Out out) { out.body += "longer"; }, IRangeFetcher::s_missing_bytes},
      {[](In in, Out out) { NetLib::TestServer::IgnoreRange(in), out.body.resize(s_chunk); },
       IRangeFetcher::s_missing_bytes},
      {[](In in, Out) { NetLib::TestServer::IgnoreRange(in); }, "The server sends more than was asked for"},
      {[](In, Out out) { out.status = 400; }, "Server returned an HTTP error code (400): \n"},
      {[](In, Out out) { out.status = 503; }, "Server returned an HTTP error code (503): \n"},
  };
  const std::string bytes = MakeFile();
  for (const auto& c : cases) {
    Viewer viewer(bytes);
    viewer.tamper = c.tamper;
    viewer.Open();
    const Events events = viewer.Await(DownloadEvent::e_failed);
    EXPECT_THAT(events, testing::Contains(testing::Field(&DownloadEvent::message, c.message)));
    // The failure is kept: a later Save throws with the same message instead of writing a document
    // with gaps.
    EXPECT_THAT([&] { Save(*viewer.doc, 0); }, ThrowsMessage<Common::Exception>(HasSubstr(c.message)));
  }
}

TEST(HTTPRangeFetcher, TakesHeadersFromADictionary) {
  SmallDoc doc("<< /Key (secret) /Number 1 >>");
  // The string becomes a header, the number is passed over, and no dictionary means no headers.
  EXPECT_EQ(HeadersFromDict(doc.GetObj()), (NetLib::HeaderList{{"Key", "secret"}}));
  EXPECT_EQ(HeadersFromDict(nullptr), NetLib::HeaderList());
}

// Page n needs chunk 5 + n, and then chunk 10 + n.
class PackageHandler final : public LinearHandler {
public:
  // Keeps a reference, so the downloader has to outlive its handler.
  explicit PackageHandler(LinearDownloader& downloader) : m_downloader(downloader) {}
  bool IsLinearized() const override { return true; }
  bool HintsLoaded() const override { return true; }
  void SetDocument(SDF::SDFDoc& doc) override { mp_doc = &doc; }
  std::uint32_t GetPageCount() const override { return 2; }
  void OnPageDownloaded(std::uint32_t page) override {
    // The extra ranges have to be there before the page is reported, not just the main ones.
    EXPECT_TRUE(m_downloader.GetContext().IsPresent(10 + page));
    // The number is stored before the notice goes out, so GetPageObjNum already gives the new page
    // to whoever reacts to it. Page 2 becomes 20 wide, unlike the placeholder's 5.
    m_obj_nums[page] = IMPL_FLX_PDFDocPageCreate(*mp_doc, Rect(0, 0, 10.0 * page, 10))->GetObjNum();
    m_downloader.NotifyPageDownloaded(page);
  }
  bool IsReadFromFile() const override { return false; }
  Rect GetPageBox(std::uint32_t) const override { return {0, 0, 5, 5}; }
  Page::Rotate GetPageRotation() const override { return Page::e_0; }
  // Page 2 needs chunk 7 here and chunk 12 as its extra. The length of 1 byte is enough to have
  // the whole chunk fetched.
  std::vector<ByteRange> GetPageRanges(std::uint32_t page) const override {
    return {{(5 + page) * s_chunk, 1}};
  }
  std::vector<ByteRange> GetPageExtraRanges(std::uint32_t page) const override {
    return {{(10 + page) * s_chunk, 1}};
  }
  void Invalidate() override {}
  std::uint32_t GetPageObjNum(std::uint32_t page) const override { return m_obj_nums[page]; }

private:
  LinearDownloader& m_downloader;
  SDF::SDFDoc* mp_doc = nullptr;
  // Indexed by page number, so place 0 is unused. A page that has not arrived has 0.
  std::uint32_t m_obj_nums[3] = {};
};

TEST(LinearDownloaderThreads, LeavesPackagesToTheirHandler) {
  Viewer viewer("PK\3\4%PDF-1.7\n" + MakeNoise(20 * s_chunk));
  // Without a factory the file is refused, although a PDF header follows four bytes in.
  EXPECT_THAT([&] { viewer.MakeDownloader()->Open(); },
              ThrowsMessage<Common::Exception>(HasSubstr("Header not found")));
  SetPackageHandlerFactory([](LinearDownloader& d) -> std::unique_ptr<LinearHandler> {
    return std::make_unique<PackageHandler>(d);
  });
  // The factory is shared by the whole process, so it is reset even if the test ends early.
  const Common::ScopeExit reset([] { SetPackageHandlerFactory(nullptr); });

  // Holds back just the extra chunk of page 2. Page 1 can be completed with chunks 6 and 11, while
  // page 2 keeps its placeholder although its main chunk 7 arrives.
  viewer.file.Release([](std::uint64_t chunk) { return chunk != 12; });
  const PDFDoc doc;
  const auto download = viewer.MakeDownloader();
  download->Open();
  download->Attach(doc.GetSDFDoc());
  download->SetReady();
  const auto get_width = [&](std::uint32_t page) {
    const DocLock lock(&doc.GetSDFDoc(), false);
    return IMPL_FLX_PageGetCropBox(doc.GetPage(page).GetSDFObj()).x2;
  };
  viewer.Await(DownloadEvent::e_page, 1);
  EXPECT_EQ(get_width(1), 10);
  EXPECT_EQ(get_width(2), 5) << "the package knows the size of each page";
  viewer.file.ReleaseAll();
  viewer.Await(DownloadEvent::e_finished);
  EXPECT_EQ(get_width(2), 20);
}

TEST(LinearDownloaderThreads, SavesNoPlaceholdersOfPackages) {
  Viewer viewer("PK\3\4" + MakeNoise(20 * s_chunk));
  SetPackageHandlerFactory([](LinearDownloader& d) -> std::unique_ptr<LinearHandler> {
    return std::make_unique<PackageHandler>(d);
  });
  const Common::ScopeExit reset([] { SetPackageHandlerFactory(nullptr); });
  viewer.file.Release([](std::uint64_t chunk) { return chunk != 12; });
  // The round without the chunk has to come first, as ReleaseAll opens the file for the second
  // round as well.
  for (const bool arrives : {false, true}) {
    PDFDoc doc;
    const auto download = viewer.MakeDownloader();
    download->Open();
    download->Attach(doc.GetSDFDoc());
    if (arrives) {
      viewer.file.ReleaseAll();
    } else {
      download->Close();
      // Page 2 can no longer arrive after Close, so Save must throw rather than write its
      // placeholder.
      EXPECT_THROW(Save(doc, 0), Common::Exception);
      continue;
    }
    // Called for its effect: it returns once the document is complete, so page 2 has its real
    // width of 20 right after it, with no event awaited.
    Save(doc, 0);
    EXPECT_EQ(IMPL_FLX_PageGetCropBox(doc.GetPage(2).GetSDFObj()).x2, 20);
  }
}

}  // namespace
}  // namespace flx::PDF::Download
