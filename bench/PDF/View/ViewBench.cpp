// The view that draws into one buffer, in a window of 1000 by 800 pixels.
#include <benchmark/benchmark.h>

#include <chrono>
#include <thread>

#include "PDF/PDFDoc.h"
#include "PDF/View/NumberedFile.h"
#include "PDF/View/PDFViewImpl.h"

namespace flx::PDF {
namespace {

using Clock = std::chrono::steady_clock;

// The two callbacks do nothing, because the benchmarks wait with WaitForRendering or poll
// IsFinishedRendering and need no notice. The document is set before the size, so the view has
// something to draw when it learns its size.
void Show(PDFViewImpl& view, PDFDoc& doc) {
  view.SetRenderBeginProc([](void*) {}, nullptr);
  view.SetRenderFinishProc([](void*, bool) {}, nullptr);
  view.SetDoc(doc);
  view.OnSize(1000, 800);
}

// With opening the file.
void FillFirstBuffer(benchmark::State& state, PagePresentationMode mode) {
  const SDF::PDFFile file = MakeNumberedFile(static_cast<int>(state.range(0)));
  for (auto _ : state) {
    PDFDoc doc(file.Bytes());
    PDFViewImpl view;
    view.SetPagePresentationMode(mode);
    Show(view, doc);
    view.WaitForRendering();
  }
}

// The same work over 10 and 5000 pages shows whether a cost grows with the length of the document.
// The CPU time is that of the whole process, so work on other threads counts too.
void TenAnd5000Pages(benchmark::internal::Benchmark* run) {
  run->Arg(10)->Arg(5000)->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(FillFirstBuffer, single_page, e_single_page)->Apply(TenAnd5000Pages);
BENCHMARK_CAPTURE(FillFirstBuffer, continuous, e_single_continuous)->Apply(TenAnd5000Pages);

// Each step waits for its band.
void ScrollBuffer(benchmark::State& state) {
  PDFDoc doc(MakeNumberedFile(static_cast<int>(state.range(0))).Bytes());
  PDFViewImpl view;
  Show(view, doc);
  // Starts five pages before the end, which is page 5 of 10 or page 4995 of 5000, so that pages
  // far into the document are reached.
  view.SetCurrentPage(view.GetPageCount() - 5);
  int step = 0;
  for (auto _ : state) {
    // Steps 0 to 99 go down by 40 pixels and steps 100 to 199 go back up, so the view stays within
    // 4000 pixels of its start however many iterations run.
    view.Scroll(0, step++ / 100 % 2 == 0 ? 40 : -40);
    view.WaitForRendering();
  }
}
BENCHMARK(ScrollBuffer)->Apply(TenAnd5000Pages);

// A page that draws one of its resources a thousand times.
SDF::PDFFile MakeHeavyFile(const std::string& operators) {
  constexpr int image_side = 4000;
  std::string content;
  // The q and Q around each repetition keep a graphics state set by one, such as /Blend or /Mask,
  // from carrying over into the next.
  for (int i = 0; i < 1000; ++i) content += "q " + operators + " Q ";
  SDF::PDFFile file;
  file.Add(1, "<< /Type /Catalog /Pages 2 0 R >>");
  file.Add(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 >>");
  // The page is one unit square, so an image, which fills the unit square, and the group's box
  // each cover all of it. The resource names must match those in the operators passed to
  // CancelPass.
  file.Add(
      3,
      "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 1 1] /Contents 4 0 R /Resources << /XObject << /Image 5 0 "
      "R "
      "/Group 6 0 R >> /Shading << /Rings << /ShadingType 3 /ColorSpace /DeviceGray /Coords [0 0 0 0 0 2] "
      "/Function << /FunctionType 2 /Domain [0 1] /N 2 >> >> >> /ExtGState << /Blend << /BM /Hue /ca 0.5 >> "
      "/Mask << /SMask << /S /Luminosity /G 6 0 R >> >> >> >> >>");
  file.AddStream(4, "", content);
  const std::string side = std::to_string(image_side);
  file.AddStream(
      5, "/Subtype /Image /ColorSpace /DeviceRGB /BitsPerComponent 8 /Width " + side + " /Height " + side,
      std::string(std::size_t{3} * image_side * image_side, 'x'));
  file.AddStream(6, "/Subtype /Form /BBox [0 0 1 1] /Group << /S /Transparency >>", "0.5 g 0 0 1 1 re f");
  return file.AddXRef();
}

// At changing moments of the pass.
void CancelPass(benchmark::State& state, const char* operators) {
  PDFDoc doc(MakeHeavyFile(operators).Bytes());
  PDFViewImpl view;
  Show(view, doc);
  std::chrono::duration<double> longest{};
  int round = 0;
  for (auto _ : state) {
    view.Update();
    // Round 1 sleeps for 1 ms and round 30 for 30 ms, so each cancel meets the pass at a later
    // point.
    std::this_thread::sleep_for(std::chrono::milliseconds(++round));
    // Cancelling a pass that is already over would measure nothing, so this counts as an error.
    if (view.IsFinishedRendering()) state.SkipWithError("The page isn't heavy enough");
    const Clock::time_point start = Clock::now();
    view.CancelRendering();
    const std::chrono::duration<double> time = Clock::now() - start;
    state.SetIterationTime(time.count());
    longest = std::max(longest, time);
  }
  // The reported mean would hide a single slow cancel, so the worst is kept as well, turned from
  // seconds into milliseconds.
  state.counters["longest_ms"] = 1000 * longest.count();
}

void Cancelling(benchmark::internal::Benchmark* run) {
  // Manual time leaves the sleep out of the result. The fixed count also bounds the longest sleep.
  run->Iterations(30)->UseManualTime()->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(CancelPass, paths, "0 0 m 3 1 -2 1 1 0 c 0 1 l B")->Apply(Cancelling);
BENCHMARK_CAPTURE(CancelPass, images, "/Image Do")->Apply(Cancelling);
BENCHMARK_CAPTURE(CancelPass, shadings, "/Rings sh")->Apply(Cancelling);
BENCHMARK_CAPTURE(CancelPass, groups, "/Blend gs /Group Do")->Apply(Cancelling);
BENCHMARK_CAPTURE(CancelPass, masks, "/Mask gs 0 0 1 1 re f")->Apply(Cancelling);

}  // namespace
}  // namespace flx::PDF
