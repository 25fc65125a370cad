/*
 * Measures two ways of walking through the content of a page, both on generated text: element by
 * element with a reader, and word by word with an extractor. Each counts what it meets and reports
 * the rate per item.
 */
#include <benchmark/benchmark.h>

#include <string>

#include <folivex/PDF/Content/Element.h>
#include <folivex/PDF/Content/ElementReader.h>
#include <folivex/PDF/Content/PathData.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/Tools/TextExtractor.h>

#include "LumoraWinRT/TextPages.h"

namespace folivex::PDF {
namespace {

std::string Repeat(const std::string& text, int count) {
  std::string result;
  while (count-- > 0) result += text;
  return result;
}

void BM_WalkElements(benchmark::State& state) {
  // Each repeat strokes one path of two lines, so a pass meets 50,000 paths.
  const Ref<Page> page = MakeTextPages({Repeat("0 0 m 5 5 l 9 9 l S\n", 50'000)})->GetPage(1);
  const Ref<ElementReader> reader = ElementReader::New();
  // Runs on over all rounds, so it needs no multiplying by the iterations.
  std::int64_t count = 0;
  for (auto _ : state) {
    reader->Begin(page);
    while (const Ref<Element> element = reader->Next()) {
      benchmark::DoNotOptimize(element->GetType());
      benchmark::DoNotOptimize(element->GetGState());
      benchmark::DoNotOptimize(element->GetPathData());
      ++count;
    }
    reader->End();
  }
  state.SetItemsProcessed(count);
}
BENCHMARK(BM_WalkElements);

void BM_WalkWords(benchmark::State& state) {
  const Ref<TextExtractor> extractor = TextExtractor::New();
  // Begin stays outside the loop. With a leading of 2, the 100 lines run from y = 200 down to y =
  // 2.
  extractor->Begin(
      MakeTextPages({"BT /F1 1 Tf 2 TL 0 200 Td " + Repeat("(some words that stand in a line) Tj T*\n", 100)})
          ->GetPage(1));
  std::int64_t count = 0;
  for (auto _ : state) {
    // The end shows as a line or word that isn't valid, not as a null reference.
    for (Ref<TextExtractorLine> line = extractor->GetFirstLine(); line->IsValid(); line = line->GetNextLine())
      for (Ref<TextExtractorWord> word = line->GetFirstWord(); word->IsValid(); word = word->GetNextWord()) {
        benchmark::DoNotOptimize(word->GetString());
        ++count;
      }
  }
  state.SetItemsProcessed(count);
}
BENCHMARK(BM_WalkWords);

}  // namespace
}  // namespace folivex::PDF
