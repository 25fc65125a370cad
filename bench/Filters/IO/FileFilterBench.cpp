/*
 * Times reads from a file of 1 GiB, both short reads at random places by several threads and a run
 * of single bytes from the start. The file is written to the temporary folder on first use, shared
 * by all benchmarks here, and deleted when the program exits. Each benchmark thread reads through
 * its own iterator and reader.
 */
#include <cstdlib>
#include <filesystem>
#include <random>
#include <string>

#include <benchmark/benchmark.h>

#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/StdFile.h"

namespace flx::Filters {

namespace {

constexpr std::uint64_t s_file_size = 1 << 30;

StdFile& BigFile() {
  // A static is initialised once, even when several threads arrive together; the others wait until
  // the file is complete.
  static StdFile file = [] {
    const UString path(std::filesystem::temp_directory_path() / "lumora-bench-file", UString::e_utf8);
    {
      // The inner block closes the written file before it is opened for reading.
      StdFile writer_file(path, StdFile::e_write_mode);
      FilterWriter writer(writer_file);
      const std::vector<std::uint8_t> bytes(1 << 20, 'x');
      for (std::uint64_t i = 0; i < s_file_size; i += bytes.size()) writer.WriteBuffer(bytes);
      writer.Flush();
    }
    std::atexit(
        [] { std::filesystem::remove(std::filesystem::temp_directory_path() / "lumora-bench-file"); });
    return StdFile(path, StdFile::e_read_mode);
  }();
  return file;
}

// As threads read objects all over a document.
void RandomReads(benchmark::State& state) {
  BigFile();
  const std::unique_ptr<Filter> file = BigFile().CreateInputIterator();
  FilterReader reader(*file);
  // Seeded by thread, so each has its own sequence of places, the same in every run.
  std::mt19937_64 random(static_cast<std::uint64_t>(state.thread_index()));
  std::uint8_t buffer[200];
  for (auto _ : state) {
    // Leaves out the last 200 bytes as a start, so a read never passes the end.
    reader.Seek(static_cast<std::int64_t>(random() % (s_file_size - sizeof buffer)), Filter::e_begin);
    benchmark::DoNotOptimize(reader.Read(buffer));
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(RandomReads)->Threads(1)->Threads(8)->UseRealTime();

// As the parser reads.
void ByteByByte(benchmark::State& state) {
  const std::unique_ptr<Filter> file = BigFile().CreateInputIterator();
  FilterReader reader(*file);
  constexpr std::int64_t size = 100 << 20;
  for (auto _ : state) {
    reader.Seek(0, Filter::e_begin);
    int sum = 0;
    for (std::int64_t i = 0; i < size; ++i) sum += reader.Get();
    benchmark::DoNotOptimize(sum);
  }
  state.SetBytesProcessed(state.iterations() * size);
}
BENCHMARK(ByteByByte);

}  // namespace

}  // namespace flx::Filters
