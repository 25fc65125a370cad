/*
 * Times the pagination of flow documents held in memory: many short paragraphs in one benchmark,
 * one paragraph of megabytes in the other. Both build their document before the timed loop and
 * then lay the same document out in each round. The output goes to a null stream, so nothing is
 * kept of the pages.
 */
#include <benchmark/benchmark.h>

#include <random>
#include <string>
#include <vector>

#include "Layout/Base/RunInfo.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "Layout/Model/SimpleParagraph.h"
#include "Layout/Stream/ContentHandler.h"

namespace flx::Layout {
namespace {

// From a vocabulary as large as that of a book.
std::string MakeWords(std::size_t count, std::mt19937& random) {
  // Built once, by the first call, with numbers drawn from that caller's generator.
  static const std::vector<std::string> vocabulary = [&] {
    std::vector<std::string> words(20000);
    for (std::string& word : words) {
      // Counts down to 0 inclusive, so a word has one to ten letters: a draw of 0 gives one, a
      // draw of 9 gives ten.
      for (int i = random() % 10; i >= 0; --i) word += static_cast<char>('a' + random() % 26);
    }
    return words;
  }();
  std::string text;
  for (std::size_t i = 0; i < count; ++i) text += vocabulary[random() % vocabulary.size()] + ' ';
  return text;
}

void Paginate(const SimpleFlowDocument& document) {
  SimpleSectionDescription description;
  description.SetPageSize(612, 792);
  description.SetMargins(72, 72, 72, 72);
  RunInfo run_info;
  document.Paginate(description, NullContentStream::Shared(), run_info);
}

// Four times as many must take at most five times as long.
void BM_Paragraphs(benchmark::State& state) {
  std::mt19937 random(1);
  SimpleFlowDocument document;
  for (int i = 0; i < state.range(0); ++i) document.AddParagraph().AddTextRun(MakeWords(70, random));
  for (auto _ : state) Paginate(document);
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(BM_Paragraphs)->Arg(2500)->Arg(10000)->Arg(40000)->Unit(benchmark::kMillisecond);

void BM_LongParagraph(benchmark::State& state, bool has_spaces) {
  std::mt19937 random(1);
  // A word and its blank take 6.5 bytes on average, so a quarter of a million words per megabyte
  // is more than enough, and substr cuts the rest.
  std::string text = MakeWords(state.range(0) << 20 >> 2, random).substr(0, state.range(0) << 20);
  // This shortens the text, which is why the byte count below uses text.size() and not the
  // argument.
  if (!has_spaces) std::erase(text, ' ');
  SimpleFlowDocument document;
  document.AddParagraph().AddTextRun(text);
  for (auto _ : state) Paginate(document);
  state.SetBytesProcessed(state.iterations() * text.size());
}
BENCHMARK_CAPTURE(BM_LongParagraph, Words, true)->Arg(1)->Arg(4)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(BM_LongParagraph, NoSpaces, false)->Arg(1)->Arg(4)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx::Layout
