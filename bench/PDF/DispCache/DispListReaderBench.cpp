/*
 * Compares reading one page from its content with reading it through the display cache, at
 * different stages of the cache's life. Each benchmark keeps its page in a static OnePage, which
 * the views share, and passes it to Read. Read brings the cache into the state that the view asks
 * for while the clock is stopped, then times one ReadPage. Since pages outlive a run, Read removes
 * the view at its end.
 */
#include <benchmark/benchmark.h>

#include <string>

#include "Common/Bytes.h"
#include "Filters/Codecs/Flate.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/RandomPaths.h"
#include "PDF/DispCache/HybridReader.h"
#include "PDF/Lumora.h"
#include "PDF/PDFDoc.h"
#include "SDF/DocImpl.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF {
namespace {

// Before the timed read, second has one untimed read after the removal, and later keeps what the
// passes before it left.
enum class View { uncached, first, second, later };

struct OnePage {
  // The size is that of the content before compression, so the byte rate refers to the decoded
  // text.
  explicit OnePage(const std::string& content) : size(std::ssize(content)) {
    Lumora::SetTempPath(UString(u"/tmp"));
    doc.PagePushBack(doc.PageCreate());
    doc.GetPage(1).GetSDFObj()->Put(
        "Contents", doc.GetSDFDoc().CreateIndirectStream(Common::AsBytes(content),
                                                         std::make_unique<Filters::FlateEncode>(nullptr)));
  }

  PDFDoc doc;
  std::int64_t size;
};

void ReadPage(IPDFElementReader& reader, PDFDoc& doc) {
  // DoNotOptimize keeps the compiler from dropping work whose result is unused.
  reader.Begin(doc.GetPage(1));
  while (const Element* element = reader.Next()) benchmark::DoNotOptimize(element);
  reader.End();
}

// The time is what the user waits, and the CPU time includes the worker's.
void Read(benchmark::State& state, OnePage& page, View view) {
  DispCache& cache = page.doc.GetSDFDoc().GetImpl().CreateTempCache();
  ElementReaderImpl content_reader;
  HybridReader list_reader;
  // Held in a variable so that the mark lasts through all passes.
  const auto mark = page.doc.GetSDFDoc().GetImpl().GetCacheSet().MarkAsShown();
  for (auto _ : state) {
    state.PauseTiming();
    if (view != View::later) cache.RemoveDispView(page.doc.GetPage(1).GetSDFObj());
    if (view == View::second) ReadPage(list_reader, page.doc);
    state.ResumeTiming();
    ReadPage(view == View::uncached ? content_reader : list_reader, page.doc);
  }
  // The next run may use the same static page and must not find a view left by this one.
  cache.RemoveDispView(page.doc.GetPage(1).GetSDFObj());
  state.SetBytesProcessed(state.iterations() * page.size);
}

void ViewPaths(benchmark::State& state, View view) {
  static OnePage page(MakeRandomPaths(40'000'000));
  Read(state, page, view);
}

void ViewPathsInMemory(benchmark::State& state, View view) {
  // The static page is built between the two calls, so its document is created under the memory
  // settings, and later documents get the defaults again. On later calls the page already exists.
  SDF::DocCacheSet::SetDefaultSettings({.use_disk = false});
  static OnePage page(MakeRandomPaths(40'000'000));
  SDF::DocCacheSet::SetDefaultSettings({});
  Read(state, page, view);
}

void ViewText(benchmark::State& state, View view) {
  static OnePage page([] {
    std::string content = "BT /F 9.96 Tf ";
    // The line number at the end makes each line's text different.
    for (int line = 0; line < 180; ++line)
      content += "0 -12 Td [(The)-333(qu)27(ic)28(k)-334(bro)28(wn)-333(fo)27(x)-445(" +
                 std::to_string(line) + ")]TJ\n";
    return content + "ET";
  }());
  Read(state, page, view);
}

// The second argument serves both as the benchmark's name and as the enumerator: later gives
// ViewText/later with View::later.
#define VIEW_BENCHMARK(function, view)          \
  BENCHMARK_CAPTURE(function, view, View::view) \
      ->UseRealTime()                           \
      ->MeasureProcessCPUTime()                 \
      ->Unit(benchmark::kMillisecond)
VIEW_BENCHMARK(ViewPaths, uncached);
VIEW_BENCHMARK(ViewPaths, first);
VIEW_BENCHMARK(ViewPaths, second);
VIEW_BENCHMARK(ViewPathsInMemory, first);
VIEW_BENCHMARK(ViewPathsInMemory, second);
VIEW_BENCHMARK(ViewText, uncached);
VIEW_BENCHMARK(ViewText, first);
VIEW_BENCHMARK(ViewText, second);
VIEW_BENCHMARK(ViewText, later);

}  // namespace
}  // namespace flx::PDF
