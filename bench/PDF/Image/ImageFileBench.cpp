/*
 * Times reading and writing a 24-megapixel PNG and packing scanned pages as JBIG2. The input is
 * made in memory by generators with fixed seeds, so each run works on the same samples.
 * MakePNGFile serves both PNG benchmarks: one parses its bytes inside the loop, the other turns
 * them into an image beforehand and times the export alone. MakeScan gives one page, which the
 * third benchmark puts a hundred times into a new document before compressing them together.
 */
#include <random>
#include <vector>

#include <benchmark/benchmark.h>

#include "Filters/FilterWriter.h"
#include "Filters/IO/MemoryFilter.h"
#include "Filters/RowMaker.h"
#include "PDF/Image/Files/ExportRaster.h"
#include "PDF/Image/Files/ImageExport.h"
#include "PDF/Image/Image.h"
#include "SDF/Array.h"
#include "SDF/DocImpl.h"

namespace flx::PDF {

namespace {

constexpr int width = 6000, height = 4000;

// Soft gradients of colour and alpha, with a little noise.
std::vector<std::uint8_t> MakePNGFile() {
  // Channel i % 4 of pixel i / 4 rises with x at its own rate: channel 0 depends on y alone, and
  // channel 3 is the steepest. In row 0, sample 4003 is channel 3 of pixel 1000, so 3000 / 32
  // gives 93. Larger sums wrap at 256.
  auto fill = [random = std::minstd_rand()](std::uint64_t y, std::span<std::uint8_t> row) mutable {
    for (std::size_t i = 0; i < row.size(); ++i)
      row[i] = static_cast<std::uint8_t>((i / 4 * (i % 4) + y) / 32 + (random() % 16 == 0));
  };
  Filters::MemoryFilter file(0, false);
  Filters::FilterWriter writer(file);
  WritePNG({width, height, 4, 8, Filters::MakeRows("Picture", std::uint64_t{4} * width, height, fill)},
           writer, 0);
  return {file.GetData().begin(), file.GetData().end()};
}

// An A4 page at 300 dpi with 4,000 letters of 60 shapes, each with a flaw of its own.
constexpr int s_scan_width = 2480, s_scan_height = 3508;
std::vector<std::uint8_t> MakeScan() {
  constexpr int row_size = s_scan_width / 8;
  std::vector<std::uint8_t> rows(std::size_t{row_size} * s_scan_height, 0xFF);
  std::minstd_rand random;
  for (int letter = 0; letter < 4000; ++letter) {
    // Equal seeds give equal outlines, so letters of the same shape differ in their flaw row
    // alone.
    std::minstd_rand shape(1 + random() % 60);
    const int flaw = static_cast<int>(random() % 28);
    for (int y = 0; y < 28; ++y) {
      // Letters stand 24 pixels apart in 50 lines of 80. The last ends in row 3167 and byte 268,
      // inside the 3508 rows of 310 bytes.
      std::uint8_t* const bytes = &rows[(200 + letter / 80 * 60 + y) * row_size + 30 + letter % 80 * 3];
      // A shift of 3 leaves 0x1FFF, which is inverted to E0 00: three white pixels, then 13 black
      // ones. The flaw row loses one more black pixel, and even a shift of 14 leaves one there.
      const auto bits = static_cast<std::uint16_t>(0xFFFF >> (3 + shape() % 12) >> (y == flaw));
      bytes[0] = static_cast<std::uint8_t>(~bits >> 8);
      bytes[1] = static_cast<std::uint8_t>(~bits);
    }
  }
  return rows;
}

}  // namespace

// Pixels a second of a 24-Mpixel PNG file with alpha.
static void BM_ImportPNG(benchmark::State& state) {
  const std::vector<std::uint8_t> file = MakePNGFile();
  for (auto _ : state) {
    SDF::SDFDoc doc;
    Image::Create(doc, file);
  }
  state.SetItemsProcessed(state.iterations() * width * height);
}
BENCHMARK(BM_ImportPNG)->Unit(benchmark::kMillisecond);

static void BM_ExportPNG(benchmark::State& state) {
  SDF::SDFDoc doc;
  const Image image = Image::Create(doc, MakePNGFile());
  PNGExportOptions options;
  options.with_masks = true;
  for (auto _ : state) {
    Filters::MemoryFilter file(0, false);
    Filters::FilterWriter writer(file);
    ExportImageAsPNG(image, writer, options);
  }
  state.SetItemsProcessed(state.iterations() * width * height);
}
BENCHMARK(BM_ExportPNG)->Unit(benchmark::kMillisecond);

// Pages a second, from samples to JBIG2.
static void BM_CompressScans(benchmark::State& state) {
  constexpr int page_count = 100;
  const std::vector<std::uint8_t> scan = MakeScan();
  SDF::Array hints;
  hints.PushBackName("JBIG2");
  hints.PushBackName("SharePages");
  hints.PushBackNumber(10);
  for (auto _ : state) {
    SDF::SDFDoc doc;
    Image page;
    for (int i = 0; i < page_count; ++i)
      page = Image::CreateGrayImage(doc, scan, s_scan_width, s_scan_height, 1, &hints);
    doc.GetImpl().CompressJBIG2Images();
    // Reads the last page's own stream once compression is over; data kept in other streams isn't
    // counted.
    state.counters["bytes_per_page"] = static_cast<double>(page.GetSDFObj()->GetRawStreamLength());
  }
  state.SetItemsProcessed(state.iterations() * page_count);
}
BENCHMARK(BM_CompressScans)->Unit(benchmark::kMillisecond);

}  // namespace flx::PDF
