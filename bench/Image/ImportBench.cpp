/*
 * Times the import of a fax TIFF and of a large PNG, and reports the file size and the rise in
 * peak memory beside the speed. Each picture is encoded in memory or through a temporary file
 * before the timing starts. A shared loop then creates an image from those bytes in each pass and
 * checks its width, so the widths passed in must match those of the makers.
 */
#include <sys/resource.h>

#include <cstring>
#include <filesystem>
#include <string>
#include <vector>

#include <benchmark/benchmark.h>
#include <tiffio.h>

#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/IO/MemoryFilter.h"
#include "Filters/Raster/PNGCompress.h"
#include "Image/Image.h"
#include "Platform/PeakMemory.h"

namespace flx::Img {

namespace {

using Bytes = std::vector<std::uint8_t>;

void Import(benchmark::State& state, const Bytes& file, std::uint32_t width) {
  GetPeakMemory();
  const double before = GetPeakMemory();
  for (auto _ : state) {
    const auto image = Image::Create(std::make_unique<Filters::ExtBufInputFilter>(file));
    if (image->m_width != width) state.SkipWithError("The picture is incomplete");
    benchmark::DoNotOptimize(image->GetImageData()->Size());
  }
  state.SetItemsProcessed(state.iterations());
  state.counters["file_MB"] = static_cast<double>(file.size()) / 1e6;
  state.counters["peak_MB"] = GetPeakMemory() - before;
}

// Text-like strokes on an A4 page of 300 dpi.
Bytes MakeFax() {
  constexpr std::uint32_t width = 2480, height = 3508;
  const std::string path = std::filesystem::temp_directory_path() / "lumora-bench-fax.tif";
  TIFF* const tiff = TIFFOpen(path.c_str(), "w");
  TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, width);
  TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, height);
  TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, 1);
  TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, 1);
  // Zero is white here, so the 1 bits below are the strokes.
  TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISWHITE);
  TIFFSetField(tiff, TIFFTAG_COMPRESSION, COMPRESSION_CCITTFAX4);
  Bytes row(width / 8);
  for (std::uint32_t y = 0; y < height; ++y) {
    // Strokes stand in every other byte of the first 25 of each 50 rows. Every 8 rows they move
    // one pixel to the right: 0x3C, 0x1E, 0x0F, then 0x07 in row 24, where one pixel has dropped
    // off the end of the byte.
    for (std::size_t i = 0; i < row.size(); ++i)
      row[i] = y % 50 < 25 && i % 2 == 0 ? static_cast<std::uint8_t>(0x3C >> (y % 50 / 8)) : 0;
    TIFFWriteScanline(tiff, row.data(), y, 0);
  }
  // Closing writes what is still pending, including the directory, so the file can be read only
  // after this.
  TIFFClose(tiff);
  std::ifstream file(path, std::ios::binary);
  // The extra parentheses keep this from being parsed as the declaration of a function.
  Bytes bytes((std::istreambuf_iterator<char>(file)), {});
  std::remove(path.c_str());
  return bytes;
}

// 100 Mpixels of soft shades.
Bytes MakePNG() {
  constexpr int size = 10000;
  Bytes pixels(std::size_t{size} * size * 3);
  // The shade rises by one every 100 pixels and wraps at 256; the other terms set the three
  // channels apart and add a fine pattern.
  for (std::size_t i = 0; i < pixels.size(); ++i)
    pixels[i] = static_cast<std::uint8_t>(i / 300 + i % 3 * 40 + i % 7);
  Filters::ExtBufInputFilter source(pixels);
  Filters::FilterReader reader(source);
  Filters::MemoryFilter file(0, false);
  Filters::FilterWriter writer(file);
  Filters::PNG::PNGCompress(writer, reader, size, size, size * 3, 2, 8);
  return {file.GetData().begin(), file.GetData().end()};
}

}  // namespace

// Pages a second.
static void BM_ImportFax(benchmark::State& state) { Import(state, MakeFax(), 2480); }
BENCHMARK(BM_ImportFax)->Unit(benchmark::kMillisecond);

static void BM_ImportLargePNG(benchmark::State& state) { Import(state, MakePNG(), 10000); }
// Exactly three passes, instead of a number chosen by the library, as each one imports 300 MB of
// pixels.
BENCHMARK(BM_ImportLargePNG)->Unit(benchmark::kMillisecond)->Iterations(3);

}  // namespace flx::Img
