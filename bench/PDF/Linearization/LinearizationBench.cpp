/*
 * Times opening a PDF from memory and saving it linearized, with and without object streams.
 * MakeFile builds the input once per run, outside the timed loop, as a plain file without object
 * streams. Linearize then parses that file anew in each iteration, so a save never starts from
 * objects that an earlier save has changed. The page count comes from the benchmark's argument.
 */
#include <benchmark/benchmark.h>

#include <memory>
#include <string>

#include "Filters/Filter.h"
#include "PDF/Base/Rect.h"
#include "PDF/PDFDoc.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"

namespace flx::SDF {
namespace {

constexpr const char* header = "%PDF-1.7";

// Pages of text with 40 links each. They share a font, and with `web` also every link of every page.
std::string MakeFile(std::int64_t page_count, bool web) {
  const std::unique_ptr<SDFDoc> doc = PDF::IMPL_FLX_PDFDocCreate();
  Obj* const font = doc->CreateIndirectDict();
  font->PutName(e_Type, e_Font);
  // Without web nothing refers to this array and it stays empty.
  Obj* const all_links = doc->CreateIndirectArray();
  const std::string text = std::string(4000, 'q');
  for (std::int64_t i = 0; i < page_count; ++i) {
    Obj* const page = PDF::IMPL_FLX_PDFDocPageCreate(*doc, PDF::Rect(0, 0, 595, 842));
    // Relies on a new page already having a Resources dictionary.
    page->FindObj(e_Resources)->PutDict(e_Font)->Put("F", font);
    page->Put(e_Contents,
              doc->CreateIndirectStream({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()}));
    Obj* const annots = page->PutArray(e_Annots);
    for (int k = 0; k < 40; ++k) {
      // The links are indirect objects, so with its page and content each page adds 42 objects:
      // 210,000 for 5,000 pages.
      Obj* const link = annots->PushBack(doc->CreateIndirectDict());
      link->PutName(e_Subtype, e_Link);
      link->PutRect(e_Rect, 50, 20 + k, 90, 30 + k);
      link->PutDict(e_A)->PutString(e_URI,
                                    "http://example.com/" + std::to_string(i) + "/" + std::to_string(k));
      if (!web) continue;
      // Link and array refer to each other, so 200,000 links can be reached from any of 5,000
      // pages.
      link->Put("All", all_links);
      all_links->PushBack(link);
    }
    PDF::IMPL_FLX_PDFDocPagePushBack(*doc, page);
  }
  // The bytes are copied into the result before doc is destroyed.
  const std::span<const std::uint8_t> file = doc->Save(SaveNoObjectStreams, nullptr, header);
  return {file.begin(), file.end()};
}

void Linearize(benchmark::State& state, std::uint32_t flags, bool web) {
  const std::string file = MakeFile(state.range(0), web);
  for (auto _ : state) {
    const std::unique_ptr<SDFDoc> doc = PDF::IMPL_FLX_PDFDocCreateFromBuffer(
        {reinterpret_cast<const std::uint8_t*>(file.data()), file.size()});
    doc->Save(flags, nullptr, header);
  }
  // The counter is multiplied by the iterations and divided by the time, which gives pages a
  // second.
  state.counters["pages"] =
      benchmark::Counter(static_cast<double>(state.range(0)), benchmark::Counter::kIsIterationInvariantRate);
}
BENCHMARK_CAPTURE(Linearize, object_streams, SaveLinearized, false)
    ->Arg(5000)
    ->Arg(20000)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Linearize, plain, SaveLinearized | SaveNoObjectStreams, false)
    ->Arg(5000)
    ->Arg(20000)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Linearize, all_pages_connected, SaveLinearized, true)
    ->Arg(5000)
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx::SDF
