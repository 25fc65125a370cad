/*
 * Three benchmarks build their markup as strings, have OnePage turn it into the parts of a
 * package, and time reading a page, writing one path back and counting pages. Strings and parts
 * are made before the timed loops, so their cost does not show. Reading and writing also open the
 * package beforehand, while CountPages opens it anew in each round and so measures that too. The
 * argument at registration sets the size: table cells, points or pages.
 */
#include <benchmark/benchmark.h>

#include "XPS/Elements/Element.h"
#include "XPS/FixedDocumentSequence.h"
#include "XPS/FixedPage.h"
#include "XPS/PackageWriterContext.h"
#include "XPS/XPSTestTools.h"

namespace flx::xps {
namespace {

// What word processors write for a table: thin rectangles, pictures of cells and short runs of text.
std::string MakeTable(std::int64_t cell_count) {
  const std::string cell =
      "<Path Data=\"F1 M 96.48,128.64 L 97.12,128.64 97.12,129.28 96.48,129.28 z\" Fill=\"#ff000000\" />"
      "<Path Data=\"M 96.48,128.64 L 250.4,128.64 250.4,160 96.48,160 z\"><Path.Fill><ImageBrush "
      "ImageSource=\"/Resources/Images/1.png\" TileMode=\"None\" Viewbox=\"0,0,32,32\" "
      "ViewboxUnits=\"Absolute\" Viewport=\"96.48,128.64,32,32\" ViewportUnits=\"Absolute\" "
      "/></Path.Fill></Path>"
      "<Glyphs Fill=\"#ff000000\" FontUri=\"/Resources/Fonts/a.odttf\" FontRenderingEmSize=\"14.72\" "
      "StyleSimulations=\"None\" OriginX=\"102.4\" OriginY=\"143.2\" Indices=\"38,67;72,50;79;79,28\" "
      "UnicodeString=\"Cell\" />";
  std::string table;
  while (cell_count-- > 0) table += cell;
  return table;
}

void ReadElements(benchmark::State& state) {
  const std::string markup = MakeTable(state.range(0));
  TestPackage package(OnePage(markup));
  for (auto _ : state) {
    // The inner loop leaves a reader at the end of its page, so each round needs a new one.
    FixedPageReader reader(*package, package->GetPageContents().front());
    while (reader.GetNext()) {
    }
  }
  state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(markup.size()));
}
BENCHMARK(ReadElements)->Arg(10000)->Unit(benchmark::kMillisecond);

void RewriteLongPath(benchmark::State& state) {
  std::string path = "<Path Stroke=\"#000000\" Data=\"M0,0L";
  // The remainders vary the number of digits and keep the coordinates bounded: point 1000 becomes
  // "184.0,1000.5".
  for (std::int64_t i = 0; i < state.range(0); ++i)
    path += std::to_string(i % 816) + "." + std::to_string(i % 1000) + "," + std::to_string(i % 1056) + ".5 ";
  TestPackage package(OnePage(path + "\"/>"));
  PackageWriterContext context;
  for (auto _ : state) {
    FixedPageReader reader(*package, package->GetPageContents().front());
    benchmark::DoNotOptimize(Written([&](auto& output) { reader.GetNext()->Write(context, output); }));
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(RewriteLongPath)->Arg(200000)->Unit(benchmark::kMillisecond);

void CountPages(benchmark::State& state) {
  auto parts = OnePage("");
  std::string pages;
  for (std::int64_t i = 0; i < state.range(0); ++i)
    pages += "<PageContent Source='Pages/" + std::to_string(i) + ".fpage'/>";
  // This relies on the third part from OnePage being the fixed document. No parts are added for
  // the pages named here, so the count has to come from the references.
  parts[2].data = "<FixedDocument " + std::string(s_page_namespaces) + ">" + pages + "</FixedDocument>";
  for (auto _ : state) {
    TestPackage package(parts);
    benchmark::DoNotOptimize(package->GetPageCount());
  }
}
BENCHMARK(CountPages)->Arg(60)->Arg(10000)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace flx::xps
