#include <benchmark/benchmark.h>

#include <string>

#include <folivex/FDF/FDFDoc.h>
#include <folivex/FDF/FDFField.h>

namespace folivex::FDF {
namespace {

// Only an iterator knows where its fields stand: any other way to their names would search all of them.
void BM_FDFFieldNames(benchmark::State& state) {
  constexpr int field_count = 50'000;
  std::string xfdf = "<xfdf><fields>";
  for (int i = 0; i < field_count; ++i)
    xfdf += "<field name='" + std::to_string(i) + "'><value>text</value></field>";
  xfdf += "</fields></xfdf>";
  const Ref<FDFDoc> doc = FDFDoc::CreateFromXFDFAsync(String(xfdf))->Get();
  for (auto _ : state) {
    for (const auto position = doc->GetFieldIterator(); position->HasNext(); position->Next())
      benchmark::DoNotOptimize(position->Current()->GetName());
  }
  state.SetItemsProcessed(state.iterations() * field_count);
}
BENCHMARK(BM_FDFFieldNames)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace folivex::FDF
