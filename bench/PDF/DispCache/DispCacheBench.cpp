// What the display cache gains for images, and what it keeps of a long document.
#include <benchmark/benchmark.h>

#include <string>

#include <zlib.h>

#include "PDF/Content/Read/ElementReader.h"
#include "PDF/DispCache/CachedDoc.h"
#include "PDF/DispCache/HybridReader.h"
#include "PDF/Render/PDFRasterizer.h"
#include "Platform/PeakMemory.h"

namespace flx::PDF {
namespace {

// A colour scan at 300 dpi: lines of print on paper that is a little uneven.
PagesDoc MakeScan() {
  // 8.5 by 11 inches at 300 dpi are 2550 by 3300 pixels of three bytes, about 25 MB of samples.
  constexpr std::size_t row_size = 2550 * 3;
  std::vector<Bytef> samples(row_size * 3300), packed(samples.size());
  std::uint32_t noise = 1;
  for (std::size_t i = 0; i < samples.size(); ++i) {
    // The product wraps modulo 2^32, which is well defined for unsigned numbers, and gives the
    // same scan in each run. The top two bits add 0 to 3 to a sample.
    noise = noise * 1664525 + 1013904223;
    // Print fills 25 of every 50 rows. Twelve bytes make a cell four pixels wide, and cells 0 and
    // 3 of every five are ink: 3 * 7 % 5 is 1, while cell 1 gives 2 and stays paper.
    const bool is_ink = i / row_size % 50 < 25 && i % row_size / 12 * 7 % 5 < 2;
    samples[i] = (is_ink ? 30 : 240) + (noise >> 30);
  }
  // Goes in as the room in packed and comes out as the count of bytes written.
  uLongf size = packed.size();
  compress2(packed.data(), &size, samples.data(), samples.size(), 1);
  PagesDoc pages;
  // The matrix stretches the unit square of the image over the page. The 100 in the resources must
  // match the number given to AddStream.
  pages.AddPage("612 0 0 792 0 0 cm /I Do", "/Resources << /XObject << /I 100 0 R >> >>");
  return pages.AddStream(100,
                         "/Subtype /Image /Width 2550 /Height 3300 /BitsPerComponent 8 /ColorSpace "
                         "/DeviceRGB /Filter /FlateDecode",
                         std::string(packed.begin(), packed.begin() + size));
}

// The first drawing must build the page's view in each pass, while a repeated one finds the view
// that an earlier drawing left.
enum class Drawing { without_cache, first, again };

// The argument is the zoom in percent.
void DrawScan(benchmark::State& state, Drawing drawing) {
  // Made once for all modes and zooms, while each run gets a CachedDoc of its own.
  static const PagesDoc scan = MakeScan();
  CachedDoc shown(scan);
  const auto reader =
      drawing == Drawing::without_cache ? CreateElementReader() : CreateViewElementReader(*shown.doc);
  const double zoom = static_cast<double>(state.range()) / 100;
  // The fraction is cut off. Zoom 50 gives 306 by 396 pixels and zoom 300 gives 1836 by 2376, so
  // even the largest shrinks the scan.
  const int width = static_cast<int>(612 * zoom), height = static_cast<int>(792 * zoom);
  std::vector<std::uint8_t> pixels(std::size_t{4} * width * height);
  PDFRasterizer rasterizer;
  const auto draw = [&] {
    // The matrix turns the y axis over: the page's top at 792 lands in row 0, and its bottom at 0
    // lands at 792 * zoom.
    rasterizer.GetRasterizer().Rasterize(*reader, shown.doc->GetPage(1),
                                         {.buffer = pixels.data(),
                                          .width = width,
                                          .height = height,
                                          .device_matrix = {zoom, 0, 0, -zoom, 0, 792 * zoom}});
  };
  // An untimed drawing leaves the view that the repeated mode needs and keeps one-time costs out
  // of the others.
  draw();
  for (auto _ : state) {
    state.PauseTiming();
    if (drawing == Drawing::first) shown.GetCache().RemoveDispView(shown.GetPage(1));
    state.ResumeTiming();
    draw();
  }
}

void AtThreeZooms(benchmark::internal::Benchmark* benchmark) {
  benchmark->Arg(50)->Arg(150)->Arg(300)->Unit(benchmark::kMillisecond);
}

BENCHMARK_CAPTURE(DrawScan, without_cache, Drawing::without_cache)->Apply(AtThreeZooms);
BENCHMARK_CAPTURE(DrawScan, first, Drawing::first)->Apply(AtThreeZooms);
BENCHMARK_CAPTURE(DrawScan, again, Drawing::again)->Apply(AtThreeZooms);

// Each page makes a list of about 300 KB. The peaks, in MB, should be the same for both halves.
void Read5000Pages(benchmark::State& state, bool use_disk) {
  // The resource string below spells out the form's number, so the two must change together. At
  // 300 KB a page, all the lists would come to about 1.5 GB.
  constexpr int page_count = 5000, form = 20000;
  std::string paths;
  for (int i = 0; i < 4000; ++i) paths += std::to_string(i) + " 0 m 9 9 l 1 2 3 4 re S\n";
  PagesDoc pages;
  for (int i = 0; i < page_count; ++i) pages.AddPage("/F Do", "/Resources << /XObject << /F 20000 0 R >> >>");
  CachedDoc shown(pages.AddForm(form, paths), {.use_disk = use_disk});
  HybridReader reader;
  const auto read_half = [&](int first) {
    for (int page = first; page < first + page_count / 2; ++page) {
      reader.Begin(shown.doc->GetPage(page));
      reader.Next();
      // The page holds just the form, so Next stops at it and the paths come after entering. The
      // two End calls leave the form and then the page.
      reader.FormBegin();
      while (reader.Next()) continue;
      reader.End();
      reader.End();
    }
    return GetPeakMemory();
  };
  GetPeakMemory();
  for (auto _ : state) {
    state.counters["first_half_MB"] = read_half(1);
    // The halves are pages 1 to 2500 and 2501 to 5000, so neither meets a page that was read
    // before.
    state.counters["second_half_MB"] = read_half(1 + page_count / 2);
  }
  state.counters["cache_MB"] = static_cast<double>(shown.GetCache().GetSize()) / (1 << 20);
  state.SetItemsProcessed(state.iterations() * page_count);
}

// A second iteration would read pages already seen and no longer measure how lists are made. Real
// time also covers waiting for files.
BENCHMARK_CAPTURE(Read5000Pages, in_files, true)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Read5000Pages, in_memory, false)
    ->Iterations(1)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx::PDF
