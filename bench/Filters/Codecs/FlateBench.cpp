/*
 * Compares the Flate filters with bare zlib on the same data. An artificial photo is made once
 * and, for the decoding tests, compressed once as a PNG whose data chunks are joined into one zlib
 * stream. Decoding is timed with zlib alone, through the filter, and through the filter with the
 * PNG predictor, so the differences show what each layer costs. Encoding uses only the first part
 * of the photo.
 */
#include <benchmark/benchmark.h>
#include <zlib.h>

#include <cstring>
#include <vector>

#include "Filters/Codecs/Flate.h"
#include "Filters/Codecs/Predictors.h"
#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/IO/MemoryFilter.h"
#include "Filters/Raster/PNGCompress.h"

namespace flx::Filters {
namespace {

constexpr int width = 7000, height = 4762, row_size = 3 * width;
// 4,762 rows of 21,000 bytes are 100,002,000 bytes.
constexpr std::int64_t s_picture_size = std::int64_t{height} * row_size;  // 100 MB

// Soft shades with some grain, like a scanned photo.
const std::vector<std::uint8_t>& Photo() {
  static const std::vector<std::uint8_t> photo = [] {
    std::vector<std::uint8_t> pixels(s_picture_size);
    std::uint32_t noise = 1;
    for (std::size_t i = 0; i < pixels.size(); ++i) {
      const std::size_t x = i % row_size / 3, y = i / row_size;
      // Unsigned arithmetic wraps by design, and only the top two bits are used below, which adds
      // a grain of 0 to 3.
      noise = noise * 1664525 + 1013904223;
      pixels[i] =
          static_cast<std::uint8_t>(x * x / 9000 + y * (i % 3 + 1) / 40 + x * y / 100000 + (noise >> 30));
    }
    return pixels;
  }();
  return photo;
}

// The photo's rows, each with the PNG filter that suits it, compressed.
const std::vector<std::uint8_t>& CompressedPhoto() {
  static const std::vector<std::uint8_t> rows = [] {
    ExtBufInputFilter input(Photo());
    FilterReader reader(input);
    MemoryFilter file(s_picture_size / 2, false);
    FilterWriter writer(file);
    PNG::PNGCompress(writer, reader, height, width, row_size, 2, 8);
    std::vector<std::uint8_t> data;
    const auto png = file.GetData();
    // Skips the 8 bytes of the signature, then goes from chunk to chunk. A chunk has 4 bytes of
    // length, 4 of type, the data and 4 of checksum, hence the step of size + 12. A zlib stream
    // may be split over several IDAT chunks, so their data is joined.
    for (std::size_t i = 8; i + 12 <= png.size();) {
      const std::size_t size = png[i] << 24 | png[i + 1] << 16 | png[i + 2] << 8 | png[i + 3];
      if (!std::memcmp(&png[i + 4], "IDAT", 4)) data.insert(data.end(), &png[i + 8], &png[i + 8] + size);
      i += size + 12;
    }
    return data;
  }();
  return rows;
}

// All at once, into one buffer: as fast as zlib can be.
void BareZlibDecode(benchmark::State& state) {
  const auto& data = CompressedPhoto();
  // Each row starts with one byte for its filter type, so the decoded stream is longer than the
  // picture by one byte a row: 100,006,762 in all.
  std::vector<std::uint8_t> output(s_picture_size + height);
  for (auto _ : state) {
    // Set again in each pass, because uncompress replaces the capacity with the length it wrote.
    uLongf size = output.size();
    if (uncompress(output.data(), &size, data.data(), data.size()) != Z_OK) state.SkipWithError("damaged");
  }
  state.SetBytesProcessed(state.iterations() * s_picture_size);
}
BENCHMARK(BareZlibDecode)->Unit(benchmark::kMillisecond);

// Reads to the end one picture row at a time and returns the bytes received, which lets the
// callers notice a stream that stops early.
std::int64_t ReadThrough(Filter& filter) {
  std::vector<std::uint8_t> row(row_size);
  FilterReader reader(filter);
  std::int64_t total = 0;
  while (const std::size_t size = reader.Read(row)) total += static_cast<std::int64_t>(size);
  return total;
}

void Decode(benchmark::State& state) {
  const auto& data = CompressedPhoto();
  for (auto _ : state) {
    FlateDecode decoder(std::make_unique<ExtBufInputFilter>(data));
    if (ReadThrough(decoder) != s_picture_size + height) state.SkipWithError("bytes are missing");
  }
  // The filter bytes aren't counted, so the rate compares directly with the one that undoes the
  // predictor.
  state.SetBytesProcessed(state.iterations() * s_picture_size);
}
BENCHMARK(Decode)->Unit(benchmark::kMillisecond);

void DecodeWithPredictor(benchmark::State& state) {
  const auto& data = CompressedPhoto();
  for (auto _ : state) {
    PNGPredictorDecode decoder(std::make_unique<FlateDecode>(std::make_unique<ExtBufInputFilter>(data)),
                               width, 3, 8);
    // The predictor takes the filter bytes away, so the expected total has no height added.
    if (ReadThrough(decoder) != s_picture_size) state.SkipWithError("rows are missing");
  }
  state.SetBytesProcessed(state.iterations() * s_picture_size);
}
BENCHMARK(DecodeWithPredictor)->Unit(benchmark::kMillisecond);

// One kind of row filter alone: 1 Sub, 2 Up, 3 Average, 4 Paeth.
void UndoPredictor(benchmark::State& state) {
  std::vector<std::uint8_t> rows;
  for (int y = 0; y < 100; ++y) {
    // The type byte precedes unfiltered pixels. Undoing the filter gives no sensible picture, but
    // every row takes the chosen path.
    rows.push_back(static_cast<std::uint8_t>(state.range(0)));
    rows.insert(rows.end(), &Photo()[std::size_t{row_size} * y], &Photo()[std::size_t{row_size} * (y + 1)]);
  }
  for (auto _ : state) {
    PNGPredictorDecode decoder(std::make_unique<ExtBufInputFilter>(rows), width, 3, 8);
    benchmark::DoNotOptimize(ReadThrough(decoder));
  }
  state.SetBytesProcessed(state.iterations() * 100 * row_size);
}
// Includes 0, a row without a filter, as the base to compare with.
BENCHMARK(UndoPredictor)->DenseRange(0, 4);

constexpr std::size_t s_part_size = 10 << 20;

void BareZlibEncode(benchmark::State& state) {
  // compressBound gives the worst case, so the output always has room.
  std::vector<std::uint8_t> output(compressBound(s_part_size));
  for (auto _ : state) {
    uLongf size = output.size();
    compress(output.data(), &size, Photo().data(), s_part_size);
  }
  state.SetBytesProcessed(state.iterations() * std::int64_t{s_part_size});
}
BENCHMARK(BareZlibEncode)->Unit(benchmark::kMillisecond);

void Encode(benchmark::State& state) {
  for (auto _ : state) {
    FlateEncode encoder(std::make_unique<MemoryFilter>(s_part_size, false));
    FilterWriter writer(encoder);
    writer.WriteBuffer({Photo().data(), s_part_size});
    // Within the timed part, so that buffered bytes count too.
    writer.Flush();
  }
  state.SetBytesProcessed(state.iterations() * std::int64_t{s_part_size});
}
BENCHMARK(Encode)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx::Filters
