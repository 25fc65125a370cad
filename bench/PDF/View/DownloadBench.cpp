// A linearized file of 50 MB from a server that takes 50 ms for each answer.
#include <benchmark/benchmark.h>

#include <chrono>
#include <thread>

#include "PDF/View/NumberedFile.h"
#include "PDF/View/WebViewer.h"

namespace flx::PDF {
namespace {

using Clock = std::chrono::steady_clock;
using enum Download::DownloadEvent::Type;

// Time and bytes count from the opening until the page is drawn; the far page is turned to after the first.
void OpenURL(benchmark::State& state) {
  constexpr int page_count = 500, far_page = 400;
  const PDFDoc doc(MakeNumberedFile(page_count).Bytes());
  PadPages(doc, 100'000);
  const std::string file = SaveToString(doc, SDF::SaveLinearized);
  std::atomic<std::int64_t> sent = 0;
  const NetLib::TestServer server([&](const httplib::Request& request, httplib::Response& response) {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    for (const auto& [first, last] : request.ranges) sent += last - first + 1;
    ServeBytes(file, response);
  });

  for (auto _ : state) {
    sent = 0;
    const Clock::time_point start = Clock::now();
    WebViewer<PDFViewImplTiled> viewer;
    PDFViewImplTiled& view = viewer.view;
    const auto measure = [&](const std::string& name, Download::DownloadEvent::Type type, int page) {
      if (!viewer.RunUntil(type, page).empty()) state.SkipWithError("The download failed");
      view.Refresh();
      view.WaitForRendering();
      state.counters[name + "_ms"] = std::chrono::duration<double, std::milli>(Clock::now() - start).count();
      state.counters[name + "_bytes"] = static_cast<double>(sent);
    };
    view.OnSize(800, 1000);
    view.OpenURLAsync(server.GetURL().c_str());
    measure("first", e_page, 1);
    view.SetCurrentPage(far_page);
    measure("far", e_page, far_page);
    measure("end", e_finished, 0);
  }
}
BENCHMARK(OpenURL)->Iterations(1)->UseRealTime()->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx::PDF
