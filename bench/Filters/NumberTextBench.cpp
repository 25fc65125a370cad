/*
 * Times the writing of numbers as text and the parsing of one such text.
 */
#include <vector>

#include <benchmark/benchmark.h>

#include "Filters/FilterWriter.h"
#include "Filters/IO/MemoryFilter.h"
#include "Filters/NumberText.h"

namespace flx::Filters {

namespace {

// The coordinates of a page's paths.
void WriteCoordinates(benchmark::State& state) {
  std::vector<double> numbers;
  // Gives scattered values from 0 to 841.99 with at most two decimals: for i = 11, 87,109 % 84,200
  // = 2,909, so 29.09. The largest product, about 79 million, fits an int.
  for (int i = 0; i < 10000; ++i) numbers.push_back(i * 7919 % 84200 / 100.0);
  MemoryFilter memory(1 << 20, false);
  FilterWriter writer(memory);
  for (auto _ : state) {
    // Going back to the start overwrites the last pass's text, so the memory doesn't grow with the
    // passes.
    writer.Seek(0, Filter::e_begin);
    for (const double number : numbers) writer.WriteDouble(number);
  }
  state.SetItemsProcessed(state.iterations() * static_cast<std::int64_t>(numbers.size()));
}
BENCHMARK(WriteCoordinates);

void ReadCoordinates(benchmark::State& state) {
  double value = 0;
  for (auto _ : state) {
    benchmark::DoNotOptimize(TextToNumber("595.276", value));
    benchmark::DoNotOptimize(value);
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(ReadCoordinates);

}  // namespace

}  // namespace flx::Filters
