/*
 * Measures copying 2000 pages into a new document with one ImportObjs call for each page. The
 * source is built once, before the timing, and only read afterwards. Since every call goes to the
 * same target, the shared font is met again with each page.
 */
#include <benchmark/benchmark.h>

#include <map>
#include <set>
#include <vector>

#include "Filters/Filter.h"
#include "PDF/Lumora.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"

namespace {

using namespace flx::SDF;

// Pages are often copied one by one. Each has a stream of 100 KB here, and all share a font.
void ImportPages(benchmark::State& state) {
  constexpr int page_count = 2000;
  flx::Lumora::SetTempPath(flx::UString(u"/tmp"));
  SDFDoc source;
  Obj* const font = source.CreateIndirectDict();
  Obj* const parent = source.CreateIndirectDict();
  const std::vector<std::uint8_t> data(100000, 'x');
  std::vector<Obj*> pages;
  for (int i = 0; i < page_count; ++i) {
    Obj* const page = source.CreateIndirectDict();
    page->Put(e_Parent, parent);
    page->PutDict(e_Resources)->PutDict(e_Font)->Put("F1", font);
    page->Put(e_Contents, source.CreateIndirectStream(data));
    pages.push_back(page);
  }
  for (auto _ : state) {
    SDFDoc target;
    for (Obj* const page : pages) {
      // Each page refers to its parent, so the parent is listed under the page's own dictionary as
      // the object to skip.
      const std::map<Obj*, std::set<Obj*>> skipped = {{page->GetDirect(), {parent}}};
      benchmark::DoNotOptimize(target.ImportObjs({page}, &skipped));
    }
  }
  state.SetItemsProcessed(state.iterations() * page_count);
  // One iteration counts as 200 MB, the stream data alone.
  state.SetBytesProcessed(state.iterations() * page_count * static_cast<std::int64_t>(data.size()));
}
BENCHMARK(ImportPages)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
