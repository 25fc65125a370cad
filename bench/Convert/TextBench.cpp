#include <benchmark/benchmark.h>

#include <random>
#include <string>

#include "Convert/Convert.h"
#include "Platform/Scratch.h"

namespace flx::PDF {
namespace {

// Paragraphs of some 70 words, each a line of the file.
std::string MakeText(std::size_t size) {
  std::mt19937 random(1);
  std::string text;
  while (text.size() < size) {
    for (unsigned length = 1 + random() % 9; length > 0; --length)
      text += static_cast<char>('a' + random() % 26);
    text += random() % 70 == 0 ? '\n' : ' ';
  }
  return text;
}

// Four times the text may take at most five times as long.
void TextToPdf(benchmark::State& state) {
  const Scratch files;
  const auto size = static_cast<std::size_t>(state.range(0));
  const UString path(files.Write("text.txt", MakeText(size)), UString::e_utf8);
  for ([[maybe_unused]] auto _ : state) {
    PDFDoc doc;
    Convert::ToPdf(doc, path);
    doc.GetSDFDoc().Save(UString(files.Path("text.pdf"), UString::e_utf8), 0, nullptr, "%PDF-1.7");
  }
  state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * size));
}
BENCHMARK(TextToPdf)->Arg(2'500'000)->Arg(10'000'000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx::PDF
