/*
 * Measures how fast pixels are made smaller, by the general resampler on a whole RGB image and by
 * SSE2 kernels on a single pair of rows. The input is built before the timed loop, and the byte
 * rate counts source bytes, not the smaller output.
 */
#include <benchmark/benchmark.h>

#include <vector>

#include "Common/Pixels/ImageResample.h"
#include "Common/Pixels/PixelKernels.h"

namespace {

// A scan of 8000 x 8000 pixels, as a file optimiser makes it smaller.
void ResampleRGB(benchmark::State& state) {
  constexpr std::uint32_t length = 8000;
  std::vector<std::uint8_t> image(std::size_t{3} * length * length), out;
  // The product is taken before the shift, and its largest value, about 3.7e16, fits in 64 bits.
  for (std::size_t i = 0; i < image.size(); ++i) image[i] = static_cast<std::uint8_t>(i * i >> 11);
  for (auto _ : state) {
    std::uint32_t width = length, height = length, bpc = 8;
    flx::Common::ImageResample(image, width, height, 3 * length, 3, bpc, 0.25, out);
  }
  state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * image.size()));
}
BENCHMARK(ResampleRGB)->Unit(benchmark::kMillisecond);

template <auto halve, std::size_t block_size>
void HalveRows(benchmark::State& state) {
  // Two rows of 960 blocks each. Halving both directions leaves a quarter: blocks of 32 bytes give
  // 61,440 bytes in and 15,360 out.
  const std::vector<std::uint8_t> rows(std::size_t{2} * 960 * block_size, 99);
  std::vector<std::uint8_t> out(rows.size() / 4);
  for (auto _ : state) {
    halve(rows.data(), rows.data() + rows.size() / 2, out.data(), 960);
    benchmark::ClobberMemory();
  }
  state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * rows.size()));
}
BENCHMARK(HalveRows<flx::Common::SSE2HalfDownsample16, 32>);
BENCHMARK(HalveRows<flx::Common::SSE2HalfDownsample24, 96>);
BENCHMARK(HalveRows<flx::Common::SSE2HalfDownsample32, 64>);

}  // namespace
