#include <benchmark/benchmark.h>

#include "Filters/CCITTFaxDecode.h"
#include "Filters/ExtBufInputFilter.h"

namespace flx::Filters {

namespace {

class BitWriter {
public:
  void Write(const char* bits) {
    for (; *bits; ++bits) {
      if (m_count++ % 8 == 0) m_bytes.push_back(0);
      if (*bits == '1') m_bytes.back() |= 0x80 >> (m_count - 1) % 8;
    }
  }
  std::vector<std::uint8_t> TakeBytes() { return std::move(m_bytes); }

private:
  std::vector<std::uint8_t> m_bytes;
  std::size_t m_count = 0;
};

constexpr int page_width = 4960;
constexpr int page_height = 7016;

// An A4 page of 600 dpi with 70 lines of slanted strokes, as many as text has.
std::vector<std::uint8_t> MakePage() {
  constexpr int line_height = 100;
  constexpr int strokes = 100;
  BitWriter bits;
  for (int y = 0; y < page_height; ++y) {
    const int line_row = y % line_height;
    for (int i = 0; i < strokes && line_row < 50; ++i) {
      // White 32 and black 8, then both edges stay, or move to the left or to the right.
      bits.Write(line_row == 0       ? "00100011011000101"
                 : line_row % 3 == 0 ? "010010"
                 : line_row % 3 == 1 ? "11"
                                     : "011011");
    }
    for (int i = 0; i < strokes && line_row == 50; ++i) bits.Write("0001");
    bits.Write("1");
  }
  return bits.TakeBytes();
}

}  // namespace

// Pages a second of a scan in T.6.
static void BM_FaxPage(benchmark::State& state) {
  std::vector<std::uint8_t> page = MakePage();
  for (auto _ : state) {
    CCITTFaxDecode filter(std::make_unique<ExtBufInputFilter>(page), -1, false, false, page_width,
                          page_height, false, false, 0);
    std::uint64_t total = 0;
    for (; const std::uint64_t size = filter.Size(); total += size) filter.Consume(size);
    if (total != std::uint64_t{page_width / 8} * page_height) state.SkipWithError("The page is incomplete");
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(BM_FaxPage)->Unit(benchmark::kMillisecond)->Threads(1)->Threads(8)->UseRealTime();

}  // namespace flx::Filters
