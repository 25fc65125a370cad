#include "SDF/SharedResource.h"

#include <benchmark/benchmark.h>

#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"

namespace {

using namespace flx::SDF;

class Resource final : public SharedResource {
public:
  explicit Resource(Obj& obj) : m_obj(obj) {}
  Obj* GetSDFObj() const override { return &m_obj; }

private:
  Obj& m_obj;
};

// Drawing copies colour spaces and fonts with every graphics state, on one thread for each page.
void CopyHandles(benchmark::State& state) {
  static SDFDoc doc;
  static Obj* const obj = doc.CreateIndirectDict();
  const SharedResourcePtr handle(
      *obj, [](Obj& o) -> std::unique_ptr<SharedResource> { return std::make_unique<Resource>(o); });
  for (auto _ : state) {
    const SharedResourcePtr copy = handle;
    benchmark::DoNotOptimize(copy.Get());
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(CopyHandles)->ThreadRange(1, 8)->UseRealTime();

}  // namespace
