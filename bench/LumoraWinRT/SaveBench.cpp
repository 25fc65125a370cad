/*
 * Measures repeated saves of a small change to a file that holds one very large stream. The file
 * is first written to a scratch folder and then opened for reading and writing. Besides the time,
 * it reports how far the peak of memory rises meanwhile.
 */
#include <vector>

#include <benchmark/benchmark.h>

#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Page.h>
#include <folivex/Runtime/Storage.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>

#include "LumoraWinRT/TestCalls.h"
#include "Platform/PeakMemory.h"
#include "Platform/Scratch.h"

namespace folivex {
namespace {

// One change appended to a document of 200 MB, as when an app saves at each step.
void BM_AppendToALargeStream(benchmark::State& state) {
  const flx::Scratch scratch;
  {
    const Ref<SDF::SDFDoc> doc = SDF::SDFDoc::New(GetTwoPages());
    const Ref<SDF::Obj> data = doc->CreateIndirectStream(std::vector<std::uint8_t>(200 << 20, 'x'));
    // Hung on the catalog, so that the document refers to the stream.
    doc->GetTrailer()->FindObj("Root")->Put("Data", data);
    doc->SaveAsync(scratch.Path("large.pdf"), 0, "")->Get();
  }
  const Ref<StorageFile> file = StorageFolder::New(scratch.Path("."))->GetFile("large.pdf");
  const Ref<PDF::PDFDoc> doc = PDF::PDFDoc::New(file->Open(FileAccessMode::e_read_write));
  // This result is dropped; the next call gives the base that the counter is measured from.
  flx::GetPeakMemory();
  const double before = flx::GetPeakMemory();
  double change = 0;
  for (auto _ : state) {
    // A new number in each round, so that each save has a change to write.
    doc->GetPage(1)->GetSDFObj()->PutNumber("Change", ++change);
    doc->SaveAsync()->Get();
  }
  state.counters["peak_MB"] = flx::GetPeakMemory() - before;
}
BENCHMARK(BM_AppendToALargeStream)->UseRealTime();

}  // namespace
}  // namespace folivex
