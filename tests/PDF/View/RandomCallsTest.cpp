// Races and deadlocks between the parts of a view show only when all of them work at once.
#include <random>

#include "Common/Exception.h"
#include "PDF/View/ShownDoc.h"
#include "PDF/View/WebViewer.h"

namespace flx::PDF {
namespace {

using namespace std::chrono_literals;
using enum Download::DownloadEvent::Type;

constexpr int s_page_count = 30;

// Ends the program when a step hangs, and tells which.
class Watchdog {
public:
  // Watch compares texts, so only a changed name restarts the time limit; repeating the last name
  // would leave the old limit running. The step number in Run's names keeps them apart.
  void Begin(std::string step) {
    const std::lock_guard lock(m_mutex);
    m_step = std::move(step);
    m_changed.notify_one();
  }

private:
  // Copies the current step and waits up to 120 seconds for another text. The wait gives true once
  // the step has changed, and false at the limit or on a stop request, so the stop is tested again
  // before the program is aborted.
  void Watch(const std::stop_token& end) {
    std::unique_lock lock(m_mutex);
    while (!end.stop_requested()) {
      const std::string step = m_step;
      if (m_changed.wait_for(lock, end, 120s, [&] { return m_step != step; }) || end.stop_requested())
        continue;
      std::fprintf(stderr, "The view hangs in %s\n", step.c_str());
      std::abort();
    }
  }

  std::mutex m_mutex;
  std::condition_variable_any m_changed;
  std::string m_step;
  // Declared last, so the thread starts when the mutex, the condition and the text exist. It is
  // also destroyed first: the jthread requests a stop, which wakes the wait, and joins.
  std::jthread m_thread{[this](const std::stop_token& end) { Watch(end); }};
};

class SlowServer {
public:
  std::string GetURL(const char* path) const { return m_server.GetURL(path); }

private:
  static std::string MakeFile(std::uint32_t flags) {
    const PDFDoc doc(MakeNumberedFile(s_page_count, GetOddEntries).Bytes());
    PadPages(doc, Download::s_chunk / 2);
    return SaveToString(doc, flags);
  }
  void Serve(const httplib::Request& request, httplib::Response& response) const {
    // Nothing depends on the delay: it only spreads a download over many calls.
    std::this_thread::sleep_for(3ms);
    if (request.path == "/whole") NetLib::TestServer::IgnoreRange(request);
    const auto offset = request.ranges.empty() ? 0 : request.ranges[0].first;
    // Fails just the request that starts at the tenth chunk. Those that start elsewhere are
    // answered, so the error can come after the document has opened.
    if (request.path == "/broken" && offset == 9 * std::int64_t{Download::s_chunk}) {
      response.status = 500;
    } else {
      ServeBytes(request.path == "/plain" ? m_plain : m_linearized, response);
    }
  }

  // Both files exist before m_server starts and until it is destroyed, and never change, so
  // handlers on several threads can read them without a lock.
  const std::string m_linearized = MakeFile(SDF::SaveLinearized), m_plain = MakeFile(0);
  const NetLib::TestServer m_server{
      [this](const auto& request, auto& response) { Serve(request, response); }};
};

template <class View>
class Monkey {
public:
  Monkey(const SlowServer& server, unsigned seed) : m_server(server), m_random(seed) { MakeView(); }

  void Run(int step_count, Watchdog& watchdog) {
    const std::pair<const char*, void (Monkey::*)()> calls[] = {
        {"events", &Monkey::PassOnEvents},   {"events", &Monkey::PassOnEvents},
        {"a wait", &Monkey::Wait},           {"scrolling", &Monkey::Scroll},
        {"zooming", &Monkey::Zoom},          {"the layout", &Monkey::ChangeLayout},
        {"searching", &Monkey::Search},      {"selecting", &Monkey::Select},
        {"locking", &Monkey::Edit},          {"thumbnails", &Monkey::AskForThumbs},
        {"the document", &Monkey::ChangeDoc}};
    for (int step = 0; step < step_count; ++step) {
      const auto& [name, call] = calls[Pick(std::size(calls))];
      watchdog.Begin("step " + std::to_string(step) + ": " + name);
      (this->*call)();
    }
    watchdog.Begin("the end");
    Close();
    mp_viewer.reset();
  }

private:
  static constexpr bool s_is_tiled = std::is_same_v<View, PDFViewImplTiled>;

  int Pick(int count) { return static_cast<int>(m_random() % count); }
  // Gives 0 to 31 for 30 pages, so the view also gets the numbers just outside either end.
  int PickPage() { return Pick(s_page_count + 2); }
  View& GetView() { return mp_viewer->view; }

  void MakeView() {
    // The old viewer is destroyed before the counter is zeroed, since its callbacks may lower the
    // counter until then. Answers it still owed go unchecked here, unlike in Close.
    mp_viewer.reset();
    m_open_requests = 0;
    mp_viewer = std::make_unique<WebViewer<View>>();
    mp_viewer->on_event = [this](const auto&) { EXPECT_FALSE(m_is_closed); };
    View& view = GetView();
    view.SetRenderBeginProc([](void*) {}, nullptr);
    view.SetRenderFinishProc([](void*, bool) {}, nullptr);
    view.SetFindTextProc(
        [](bool, PageSelection, void* self) { --static_cast<Monkey*>(self)->m_open_requests; }, this);
    view.SetUrlExtraction(true);
    view.OnSize(150, 200);
  }
  void Close() {
    // The count is checked right after CloseDoc, so the answers must have been given when it
    // returns. m_is_closed is set only afterwards, which allows events that arrive during the
    // closing itself.
    GetView().CloseDoc();
    m_is_closed = true;
    EXPECT_EQ(m_open_requests, 0) << "each search and each thumbnail has one answer";
  }
  void Open() {
    const char* const paths[] = {"/", "/", "/", "/plain", "/whole", "/broken"};
    // Cleared before the call, because an event can arrive as soon as the opening starts, and
    // on_event fails while the flag is set.
    m_is_closed = false;
    // Only what comes of this opening counts for the wait.
    m_first_event = mp_viewer->events.Get().size();
    GetView().OpenURLAsync(m_server.GetURL(paths[Pick(std::size(paths))]).c_str(), nullptr, Pick(2));
  }

  void ChangeDoc() {
    if (m_is_closed) return Open();
    // 8 of the 12 numbers do nothing, which gives a download time to go on. Case 0 opens a URL
    // over the one that is still open.
    switch (Pick(12)) {
      case 0:
        return Open();
      case 1:
        return Close();
      case 2:
        MakeView();
        m_is_closed = true;
        return;
      case 3:
        GetView().SetDoc(m_local_doc);
        m_is_closed = true;
        return;
    }
  }
  void PassOnEvents() {
    mp_viewer->Dispatch();
    GetView().Refresh();
  }
  void Wait() {
    // While closed no event is due, and this would block for good.
    if (!m_is_closed) mp_viewer->events.Await([&](const auto& all) { return all.size() > m_first_event; });
    GetView().WaitForRendering();
  }
  void Scroll() {
    if (Pick(3) == 0) GetView().SetCurrentPage(PickPage());
    GetView().Scroll(Pick(100) - 50, Pick(800) - 300);
  }
  void Zoom() { GetView().SetZoom(Pick(150), Pick(200), 0.2 + Pick(20) / 10.0); }
  void ChangeLayout() {
    if (Pick(2)) GetView().SetPagePresentationMode(static_cast<PagePresentationMode>(1 + Pick(6)));
    if (Pick(4) == 0) GetView().RotateClockwise();
  }
  void Search() {
    if (!GetView().GetDoc()) return;
    // Counted before the call, as the answer may come before FindText returns. A cancelled search
    // still owes its answer, so the counter stays as it is after CancelFindText.
    ++m_open_requests;
    GetView().FindText(UString(Pick(2) ? u"Page 2" : u"absent"), false, false, Pick(2), false);
    if (Pick(3) == 0) GetView().CancelFindText();
  }
  void Select() { GetView().SelectByPoints(e_select_rect, 0, 0, Pick(150), Pick(200)); }
  void Edit() {
    PDFDoc* const doc = GetView().GetDoc();
    if (!doc) return;
    try {
      // The lock ends with the try block, also when an exception leaves it, so the layout and
      // drawing calls below run without it.
      const DocLock lock = GetView().LockDoc();
      doc->GetPage(1 + Pick(s_page_count)).GetSDFObj()->PutNumber("Rotate", 90 * Pick(4));
      if (Pick(10) == 0) {
        EXPECT_EQ(SaveToString(*doc, 0).find("FolivexDummy"), std::string::npos);
      }
    } catch (const Common::Exception&) {
      EXPECT_TRUE(GetView().IsDownloadIncomplete());
    }
    GetView().UpdatePageLayout();
    GetView().Update(true);
  }
  void AskForThumbs() {
    if constexpr (s_is_tiled) {
      if (Pick(4) == 0) GetView().CancelAllThumbRequests();
      if (Pick(8) == 0) GetView().SetupThumbnails(Pick(2), Pick(4), false, 40);
      if (!GetView().GetDoc()) return;
      ++m_open_requests;
      const auto on_answer = [](int, bool, const std::uint8_t*, std::uint32_t, std::uint32_t, void* self) {
        --static_cast<Monkey*>(self)->m_open_requests;
      };
      GetView().GetThumbAsync(PickPage(), on_answer, this);
    }
  }

  const SlowServer& m_server;
  std::mt19937 m_random;
  PDFDoc m_local_doc{MakeNumberedFile(s_page_count).Bytes()};
  // No URL is open or being opened.
  std::atomic<bool> m_is_closed = true;
  std::atomic<int> m_open_requests = 0;
  std::size_t m_first_event = 0;
  std::unique_ptr<WebViewer<View>> mp_viewer;
};

// With --gtest_shuffle and --gtest_repeat, each run makes other calls.
TEST(ViewHostileThreads, SurvivesRandomCallsAgainstASlowServer) {
  // Without shuffling the seed is 1, so each run makes the same calls, though the threads may
  // interleave differently.
  const unsigned seed = GTEST_FLAG_GET(shuffle) ? testing::UnitTest::GetInstance()->random_seed() : 1;
  const SlowServer server;
  Watchdog watchdog;
  Monkey<PDFViewImplTiled>(server, seed).Run(2000, watchdog);
  Monkey<PDFViewImpl>(server, seed).Run(800, watchdog);
}

}  // namespace
}  // namespace flx::PDF
