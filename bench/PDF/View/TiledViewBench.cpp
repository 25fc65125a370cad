// A window of 1000 by 800 pixels over pages of text, with the memory budget of a desktop viewer.
#include <benchmark/benchmark.h>

#include <chrono>
#include <ctime>
#include <map>

#include <malloc.h>

#include "PDF/PDFDoc.h"
#include "PDF/View/PDFViewImplTiled.h"
#include "Platform/PeakMemory.h"
#include "SDF/PDFFile.h"

namespace flx::PDF {
namespace {

// The page tree has a node for every hundred pages, as long documents have.
SDF::PDFFile MakeFile(int page_count) {
  constexpr int group = 100;
  std::string text = "BT /F 10 Tf 12 TL 60 740 Td";
  for (int line = 0; line < 56; ++line)
    text +=
        " (The quick brown fox jumps over the lazy dog, and the lazy dog takes no notice of it at all.) '";
  const auto refer = [](int obj_num) { return std::to_string(obj_num) + " 0 R "; };
  SDF::PDFFile file;
  std::string nodes;
  for (int first = 0, node = 3; first < page_count; first += group, node += 2 * group + 1) {
    const int count = std::min(group, page_count - first);
    std::string kids;
    for (int page = node + 1; page < node + 2 * count; page += 2) {
      file.Add(page, "<< /Type /Page /Parent " + refer(node) + "/Contents " + refer(page + 1) + ">>");
      file.AddStream(page + 1, "", text + " ET");
      kids += refer(page);
    }
    file.Add(node,
             "<< /Type /Pages /Parent 2 0 R /Count " + std::to_string(count) + " /Kids [" + kids + "] >>");
    nodes += refer(node);
  }
  file.Add(1, "<< /Type /Catalog /Pages 2 0 R >>");
  file.Add(2, "<< /Type /Pages /MediaBox [0 0 612 792] /Count " + std::to_string(page_count) + " /Kids [" +
                  nodes +
                  "] /Resources << /Font << /F << /Subtype /Type1 /BaseFont /Times-Roman >> >> >> >>");
  return file.AddXRef();
}

// Keeps the tiles, as an app does.
struct Window {
  explicit Window(PagePresentationMode mode) {
    view.SetTileCallbacks({Add, Remove, this});
    view.SetupThumbnails(false, false, false);
    view.SetMemoryBudget(96 << 20);
    view.SetPagePresentationMode(mode);
    view.OnSize(1000, 800);
  }
  static void Add(void* self, Tile tile) {
    static_cast<Window*>(self)->tiles[{tile.key, tile.id}] = std::move(tile.pixels);
  }
  static void Remove(void* self, int key, TileId id, int) {
    std::erase_if(static_cast<Window*>(self)->tiles, [=](const auto& tile) {
      return (key == s_all_grids || key == tile.first.first) &&
             (id == s_all_tiles || id == tile.first.second);
    });
  }

  std::map<std::pair<int, TileId>, std::vector<std::uint8_t>> tiles;
  PDFViewImplTiled view;
};

// From SetDoc to the last visible tile, of a document that has just been opened.
void ShowFirstScreen(benchmark::State& state, PagePresentationMode mode) {
  const SDF::PDFFile file = MakeFile(static_cast<int>(state.range(0)));
  for (auto _ : state) {
    PDFDoc doc(file.Bytes());
    Window window(mode);
    // The threads take turns, so this is the time that a reader waits on a machine that isn't busy.
    const std::clock_t start = std::clock();
    window.view.SetDoc(doc);
    window.view.Refresh();
    window.view.WaitForRendering();
    state.SetIterationTime(static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC);
    if (!window.view.IsFinishedRendering(true)) state.SkipWithError("Tiles are missing");
  }
}
BENCHMARK_CAPTURE(ShowFirstScreen, single_page, e_single_page)
    ->Arg(10)
    ->Arg(5000)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(ShowFirstScreen, continuous, e_single_continuous)
    ->Arg(10)
    ->Arg(5000)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

// Through 200 pages in steps of 200 pixels, each as soon as the window is whole, so that jobs which draw
// ahead are running most of the time.
void ScrollThrough(benchmark::State& state) {
  constexpr int pages = 200;
  const SDF::PDFFile file = MakeFile(static_cast<int>(state.range(0)));
  std::chrono::duration<double, std::milli> longest_call{};
  double peak = 0;
  for (auto _ : state) {
    PDFDoc doc(file.Bytes());
    // What earlier runs have freed would hide the growth.
    malloc_trim(0);
    GetPeakMemory();
    const double before = GetPeakMemory();
    Window window(e_single_continuous);
    PDFViewImplTiled& view = window.view;
    view.SetDoc(doc);
    while (view.GetCurrentPage() < pages) {
      const auto start = std::chrono::steady_clock::now();
      view.Scroll(0, 200);
      longest_call = std::max<decltype(longest_call)>(longest_call, std::chrono::steady_clock::now() - start);
      while (!view.IsFinishedRendering(true)) {
        view.WaitForRendering();
        view.Refresh();
      }
    }
    peak = std::max(peak, GetPeakMemory() - before);
  }
  state.SetItemsProcessed(state.iterations() * pages);
  state.counters["longest_call_ms"] = longest_call.count();
  state.counters["peak_MB"] = peak;
}
BENCHMARK(ScrollThrough)->Arg(200)->Arg(5000)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx::PDF
