/*
 * Builds two PDF files of a million objects in memory, one with a classic cross-reference table
 * and one with object streams, and times reading them. GetFile makes both once and the benchmarks
 * share them. They cover the first lookup after opening, opening with a wrong final offset,
 * following references on several threads, and loading every object.
 */
#include <benchmark/benchmark.h>

#include <atomic>
#include <cstdio>
#include <string>
#include <thread>
#include <vector>

#include "Filters/IO/ExtBufInputFilter.h"
#include "SDF/DocImpl.h"

// Files of a million small objects: how long until the first answer, and until everything is loaded.
namespace {

using namespace flx;

constexpr int s_obj_count = 1000000;
constexpr int s_members_per_stream = 200;

std::string MakeObj(int obj_num) {
  if (obj_num == 1) return "<</Type/Catalog/Pages 2 0 R>>";
  if (obj_num == 2) return "<</Type/Pages/Count 0/Kids[]>>";
  // Each object's Next refers to the object after it, and the last one leads back to object 1. The
  // number in T makes the objects differ.
  return "<</Type/Annot/Subtype/Link/Rect[50 " + std::to_string(obj_num % 800) + " 90 30]/P 1 0 R/Next " +
         std::to_string(obj_num % s_obj_count + 1) + " 0 R/T(item " + std::to_string(obj_num) + ")>>";
}

std::string MakeFile() {
  std::string file = "%PDF-1.7\n",
              table = "xref\n0 " + std::to_string(s_obj_count + 1) + "\n0000000000 65535 f \n";
  for (int i = 1; i <= s_obj_count; ++i) {
    char line[24];
    // A row of the table must be exactly 20 bytes: ten digits, a space, five digits, a space, the
    // n, a space and the newline. The size of the file before the object is appended is the
    // object's offset.
    std::snprintf(line, sizeof line, "%010zu 00000 n \n", file.size());
    table += line;
    file += std::to_string(i) + " 0 obj\n" + MakeObj(i) + "\nendobj\n";
  }
  // Taken before the table is joined on, so the size is the offset at which "xref" will stand.
  const std::string end = "startxref\n" + std::to_string(file.size()) + "\n%%EOF\n";
  return file + table + "trailer\n<</Root 1 0 R/Size " + std::to_string(s_obj_count + 1) + ">>\n" + end;
}

std::string MakeFileWithObjStreams() {
  std::string file = "%PDF-1.7\n", table;
  // A row has one byte of type, four of offset with the highest first, and one of index. This must
  // agree with /W[1 4 1] below.
  const auto add_row = [&](int type, std::size_t offset, int index) {
    table += static_cast<char>(type);
    for (int shift = 24; shift >= 0; shift -= 8) table += static_cast<char>(offset >> shift);
    table += static_cast<char>(index);
  };
  const auto get_dict = [](const std::string& entries, std::size_t length) {
    return " 0 obj\n<<" + entries + "/Length " + std::to_string(length) + ">>stream\n";
  };
  add_row(0, 0, 0);
  // Objects in streams get rows of type 2, with the number of the stream and the index in it.
  // Object 201 has i = 200, so it is the first in stream 1000002. The index goes up to 199 and
  // still fits into one byte.
  for (int i = 0; i < s_obj_count; ++i)
    add_row(2, s_obj_count + 1 + i / s_members_per_stream, i % s_members_per_stream);
  int obj_num = s_obj_count;
  for (int first = 1; first <= s_obj_count; first += s_members_per_stream) {
    std::string pairs, objs;
    // Each stream is filled completely, so the number of objects must be a multiple of the number
    // in a stream.
    for (int i = first; i < first + s_members_per_stream; ++i) {
      // The offsets count from the first object, not from the start of the stream; /First gives
      // the length of the pairs before it.
      pairs += std::to_string(i) + " " + std::to_string(objs.size()) + " ";
      objs += MakeObj(i) + " ";
    }
    add_row(1, file.size(), 0);
    const std::string entries =
        "/Type/ObjStm/N " + std::to_string(s_members_per_stream) + "/First " + std::to_string(pairs.size());
    file += std::to_string(++obj_num) + get_dict(entries, pairs.size() + objs.size()) + pairs + objs +
            "\nendstream\nendobj\n";
  }
  const std::size_t xref = file.size();
  add_row(1, xref, 0);
  // The cross-reference stream takes the next number after the 5000 object streams, 1005001, and
  // the size is one more. That equals the number of rows, including the one for object 0 and its
  // own.
  const std::string entries = "/Type/XRef/W[1 4 1]/Root 1 0 R/Size " + std::to_string(++obj_num + 1);
  return file + std::to_string(obj_num) + get_dict(entries, table.size()) + table +
         "\nendstream\nendobj\nstartxref\n" + std::to_string(xref) + "\n%%EOF\n";
}

const std::string& GetFile(bool has_obj_streams) {
  static const std::string files[] = {MakeFile(), MakeFileWithObjStreams()};
  return files[has_obj_streams];
}

std::unique_ptr<SDF::SDFDoc> Open(const std::string& file) {
  // The span only points to the string's bytes, so callers keep the string alive for longer than
  // the document.
  const std::span bytes(reinterpret_cast<const std::uint8_t*>(file.data()), file.size());
  return std::make_unique<SDF::SDFDoc>(std::make_unique<Filters::ExtBufInputFilter>(bytes), false);
}

void OpenFile(benchmark::State& state) {
  const std::string& file = GetFile(state.range(0) != 0);
  for (auto _ : state) {
    auto doc = Open(file);
    benchmark::DoNotOptimize(doc->GetRoot()->FindObj("Pages")->IsDict());
    // Freeing the document isn't part of opening it, so the clock stands still meanwhile.
    state.PauseTiming();
    doc.reset();
    state.ResumeTiming();
  }
  state.SetItemsProcessed(state.iterations() * s_obj_count);
}
BENCHMARK(OpenFile)->ArgName("object_streams")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

void RepairFile(benchmark::State& state) {
  // A reader goes by the last startxref, and this one points into the header line, where there is
  // no table.
  const std::string file = GetFile(state.range(0) != 0) + "startxref\n1\n%%EOF\n";
  for (auto _ : state) {
    auto doc = Open(file);
    benchmark::DoNotOptimize(doc->GetRoot()->FindObj("Pages")->IsDict());
    state.PauseTiming();
    doc.reset();
    state.ResumeTiming();
  }
  state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(file.size()));
}
BENCHMARK(RepairFile)->ArgName("object_streams")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

// Readers on several threads must not wait for each other once the objects are loaded.
void FollowReferences(benchmark::State& state) {
  static const std::unique_ptr<SDF::SDFDoc> doc = Open(GetFile(false));
  // Thread 0 starts at object 3 and thread 7 at object 7003. The walk along Next then loads a
  // separate stretch of 1000 objects for each thread before the timing begins.
  const SDF::Obj* obj = doc->GetObj(3 + static_cast<std::uint32_t>(state.thread_index()) * 1000);
  for (int i = 0; i < 1000; ++i) obj = obj->FindObj(SDF::e_Next);
  // P leads to the catalog from every link, so all threads read the same objects here.
  for (auto _ : state) benchmark::DoNotOptimize(obj->FindObj(SDF::e_P)->FindObj(SDF::e_Pages));
  state.SetItemsProcessed(state.iterations() * 2);
}
BENCHMARK(FollowReferences)->Threads(1)->Threads(8)->UseRealTime();

void LoadAllObjects(benchmark::State& state) {
  const std::string& file = GetFile(state.range(0) != 0);
  for (auto _ : state) {
    state.PauseTiming();
    auto doc = Open(file);
    state.ResumeTiming();
    constexpr int batch_size = 1000;
    std::atomic<int> next_batch = 0;
    std::vector<std::thread> threads;
    for (int t = 0; t < state.range(1); ++t) {
      threads.emplace_back([&] {
        // The atomic counter hands each batch to one thread. Batch 0 covers objects 1 to 1000 and
        // batch 999 ends at 1000000; the next value ends the loop.
        for (int first; (first = next_batch++ * batch_size) < s_obj_count;)
          for (int i = 1; i <= batch_size; ++i) doc->GetObj(first + i)->GetDirect();
      });
    }
    for (std::thread& thread : threads) thread.join();
    state.PauseTiming();
    doc.reset();
    state.ResumeTiming();
  }
  state.SetItemsProcessed(state.iterations() * s_obj_count);
}
// Real time is needed because the benchmark's own thread does little but wait in join.
BENCHMARK(LoadAllObjects)
    ->ArgNames({"object_streams", "threads"})
    ->ArgsProduct({{0, 1}, {1, 8}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

}  // namespace
