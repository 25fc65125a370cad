/*
 * Times the conversion of a long text from UTF-8 to a UString and back, for plain ASCII and for
 * Japanese.
 */
#include <benchmark/benchmark.h>

#include "Common/Text/UString.h"

namespace {

// Text of about 64 MB from UTF-8 to a UString and back.
void RoundTrip(benchmark::State& state, const char* phrase) {
  std::string text;
  while (text.size() < 64'000'000) text += phrase;
  for (auto _ : state) {
    const flx::UString decoded(text, flx::UString::e_utf8);
    benchmark::DoNotOptimize(decoded.ConvertToUtf8());
  }
  // Each pass converts twice, but the UTF-8 bytes count once.
  state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * text.size()));
}

BENCHMARK_CAPTURE(RoundTrip, ascii, "The quick brown fox jumps over the lazy dog. ")
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(RoundTrip, japanese, "\u3044\u308D\u306F\u306B\u307B\u3078\u3068 \u6771\u4EAC")
    ->Unit(benchmark::kMillisecond);

}  // namespace
