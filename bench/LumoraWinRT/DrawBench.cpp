#include <benchmark/benchmark.h>

#include <vector>

#include <folivex/PDF/Content/Font.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/Tools/PDFDraw.h>
#include <folivex/SDF/Obj.h>

#include "LumoraWinRT/TestCalls.h"

namespace folivex {
namespace {

// Little to draw, so that what comes on top of that shows.
void BM_GetBitmap(benchmark::State& state) {
  const Ref<PDF::Page> page = PDF::PDFDoc::New(GetTwoPages())->GetPage(1);
  page->GetSDFObj()->PutRect("MediaBox", 0, 0, 612, 792);
  const Ref<PDF::PDFDraw> draw = PDF::PDFDraw::New(300);
  for (auto _ : state) benchmark::DoNotOptimize(draw->GetBitmapAsync(page)->Get());
}
BENCHMARK(BM_GetBitmap)->MeasureProcessCPUTime()->UseRealTime();

// More fonts than the core keeps while nobody uses them.
void BM_GetWidthOfManyFonts(benchmark::State& state) {
  const Ref<PDF::PDFDoc> doc = PDF::PDFDoc::New();
  std::vector<Ref<PDF::Font>> fonts;
  for (int i = 0; i < 50; ++i)
    fonts.push_back(PDF::Font::CreateStandardType1Font(doc, PDF::StandardType1Font::e_helvetica));
  for (auto _ : state)
    for (const Ref<PDF::Font>& font : fonts) benchmark::DoNotOptimize(font->GetWidth('A'));
  state.SetItemsProcessed(state.iterations() * static_cast<std::int64_t>(fonts.size()));
}
BENCHMARK(BM_GetWidthOfManyFonts);

}  // namespace
}  // namespace folivex
