// The viewer control off screen, at the size of a desktop.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <ctime>
#include <thread>
#include <vector>

#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/View/PDFViewCtrl.h>
#include <folivex/Xaml/OffscreenHost.h>

#include "PDF/View/NumberedFile.h"

namespace folivex::PDF {
namespace {

using std::chrono::milliseconds;

// TurnWheel aims at the middle of this area, at 960, 540.
constexpr int s_width = 1920, s_height = 1080;

// Other programs don't count.
double GetThreadTime() {
  // CPU time of the calling thread alone, in seconds: work on other threads and time spent asleep
  // don't count.
  timespec time;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return static_cast<double>(time.tv_sec) + 1e-9 * static_cast<double>(time.tv_nsec);
}

Ref<PDFDoc> MakeDoc(int page_count) {
  const flx::SDF::PDFFile file = flx::PDF::MakeNumberedFile(page_count);
  return PDFDoc::New(file.Bytes());
}

struct Screen {
  Screen() {
    host->GetRoot()->SetContent(control);
    host->Advance(milliseconds(0));
  }

  // Declared before the control, so it is built first and destroyed last.
  const Ref<Xaml::OffscreenHost> host = Xaml::OffscreenHost::New(s_width, s_height);
  const Ref<PDFViewCtrl> control = PDFViewCtrl::New();
};

// From SetDoc to the picture of the first page.
void ShowFirstPage(benchmark::State& state) {
  const Ref<PDFDoc> doc = MakeDoc(static_cast<int>(state.range(0)));
  for (auto _ : state) {
    // Making the host and the control is not part of the time.
    state.PauseTiming();
    const Screen shown;
    bool is_finished = false;
    // Added before SetDoc, so that the event can't come before someone listens.
    shown.control->OnRenderFinished.Add([&] { is_finished = true; });
    state.ResumeTiming();
    shown.control->SetDoc(doc);
    // The host runs here until the handler has set the flag.
    shown.host->RunUntil([&] { return is_finished; });
  }
}
BENCHMARK(ShowFirstPage)->Arg(10)->Arg(5000)->Unit(benchmark::kMillisecond)->UseRealTime();

// What frames cost the UI thread.
class FrameTimes {
public:
  void Measure(const Screen& shown) {
    const double start = GetThreadTime();
    // One frame at about 60 per second.
    shown.host->Advance(milliseconds(16));
    m_frames.push_back(1000 * (GetThreadTime() - start));
    // Leaves other threads time to work between frames. It comes after the reading, so the
    // counters don't contain it, though the benchmark's own wall time does.
    std::this_thread::sleep_for(milliseconds(4));
  }
  void Report(benchmark::State& state) {
    std::sort(m_frames.begin(), m_frames.end());
    state.counters["median_ms"] = m_frames[m_frames.size() / 2];
    // Of 3,000 sorted frames this takes number 2,970, so 29 come after it; the median is number
    // 1,500.
    state.counters["worst_of_100_ms"] = m_frames[m_frames.size() * 99 / 100];
  }

private:
  std::vector<double> m_frames;
};

// With control held down the wheel zooms, otherwise it scrolls.
void TurnWheel(const Screen& shown, double notches, bool control) {
  shown.host->GetRoot()->SendWheel({.x = s_width / 2,
                                    .y = s_height / 2,
                                    .notches_x = 0,
                                    .notches_y = notches,
                                    .modifiers = {.control = control}});
}

// While the wheel turns through 200 pages.
void ScrollFrames(benchmark::State& state) {
  const Screen shown;
  shown.control->SetDoc(MakeDoc(5000));
  shown.control->SetPageViewMode(PDFViewCtrl::e_fit_width);
  // Starts from a finished picture, so that opening the document doesn't count among the frames.
  shown.host->RunUntil([&] { return shown.control->IsFinishedRendering(true); });
  FrameTimes frames;
  for (auto _ : state) {
    TurnWheel(shown, 1, false);
    frames.Measure(shown);
  }
  frames.Report(state);
  // Shows how far the wheel really got; frames that don't move would be cheap and mean nothing.
  state.counters["page"] = shown.control->GetCurrentPage();
}
// A fixed number of frames, so that each run covers the same stretch of the document.
BENCHMARK(ScrollFrames)->Iterations(3000)->Unit(benchmark::kMillisecond);

// While the wheel zooms in and out, with pauses in which the pages are drawn anew.
void ZoomFrames(benchmark::State& state) {
  const Screen shown;
  shown.control->SetDoc(MakeDoc(5000));
  shown.host->RunUntil([&] { return shown.control->IsFinishedRendering(true); });
  FrameTimes frames;
  int frame = 0;
  for (auto _ : state) {
    // A cycle has 30 frames. The wheel turns at steps 0, 5, 10 and 15, and steps 20 to 29 are the
    // pause. Even cycles turn by -1 and odd ones by 1, so each pair ends where it began: frame 35
    // is step 5 of cycle 1 and turns by 1.
    const int cycle = frame / 30, step = frame++ % 30;
    if (step < 20 && step % 5 == 0) TurnWheel(shown, cycle % 2 == 0 ? -1 : 1, true);
    frames.Measure(shown);
  }
  frames.Report(state);
}
BENCHMARK(ZoomFrames)->Iterations(1600)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace folivex::PDF
