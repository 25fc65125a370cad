/*
 * Measures two parts of reading a Word document: turning its paragraphs into flow items, and
 * looking up relationships by their id. Both work on packages made in memory, with sizes that make
 * a cost growing faster than the input easy to see.
 */
#include <benchmark/benchmark.h>

#include "Layout/Base/RunInfo.h"
#include "OOXML/Flow/Word2FlowConverter.h"
#include "OOXML/PackageTestTools.h"

namespace flx::OOXML {
namespace {

std::string MakeBody(std::int64_t paragraph_count) {
  const std::string paragraph =
      "<w:p w:rsidR=\"00A77B3E\"><w:pPr><w:pStyle w:val=\"Normal\"/><w:spacing w:after=\"120\"/></w:pPr>"
      "<w:r><w:rPr><w:b/><w:sz w:val=\"24\"/></w:rPr><w:t xml:space=\"preserve\">Some words in bold, "
      "</w:t></w:r>"
      "<w:r><w:t>and then others without any formatting of their own.</w:t></w:r></w:p>";
  std::string body;
  while (paragraph_count-- > 0) body += paragraph;
  return body;
}

// Ten times the paragraphs may take ten times as long, not more.
void BuildFlowDocument(benchmark::State& state) {
  const std::string body = MakeBody(state.range(0));
  for (auto _ : state) {
    state.PauseTiming();
    // A new package for each round, made off the clock, so that no round profits from what an
    // earlier one has already read.
    const auto package = MakePackage(body);
    state.ResumeTiming();
    Layout::RunInfo run_info;
    Word2FlowConverter converter(*package, run_info);
    // The call does the work and returns false once nothing is left, so the loop needs no body.
    while (converter.BuildNextItem()) {
    }
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(BuildFlowDocument)->Arg(1)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond);

void FindRelationships(benchmark::State& state) {
  constexpr int count = 20000;
  Parts parts;
  for (int i = 0; i < count; ++i) parts["media/image" + std::to_string(i) + ".png"] = "";
  const auto package = MakePackage("", parts);
  const ParserRoot& document = *package->GetMainDocument();
  for (auto _ : state) {
    // Asks for each part by its name without the extension. Were each lookup a search through the
    // list, a round would take some 200 million comparisons: 20,000 times 10,000 on average.
    for (int i = 0; i < count; ++i)
      benchmark::DoNotOptimize(package->GetRelationshipTarget(document, "media/image" + std::to_string(i)));
  }
  state.SetItemsProcessed(state.iterations() * count);
}
BENCHMARK(FindRelationships)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx::OOXML
