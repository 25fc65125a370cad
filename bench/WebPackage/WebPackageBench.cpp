/*
 * Measures converting documents to web packages, by speed and by peak memory. Convert builds a
 * document of equal pages, then opens and streams it in each iteration, while the benchmarks vary
 * the length, the thumbnails and the flattening of content.
 */
#include <benchmark/benchmark.h>

#include <sys/resource.h>

#include "PDF/Content/PagesDoc.h"
#include "WebPackage/WebOptions.h"
#include "WebPackage/WebPackageStream.h"

namespace flx::webpackage {
namespace {

// Reads the whole package, and keeps nothing of it.
std::int64_t Read(PDF::PDFDoc& doc, const WebOptions& options) {
  WebPackageStream stream(doc, options);
  std::int64_t length = 0;
  // Size tells how much can be taken now, and consuming it lets the stream go on to the next part.
  // A size of 0 ends the package.
  for (std::uint64_t size = stream.Size(); size > 0; size = stream.Size()) {
    length += static_cast<std::int64_t>(size);
    stream.Consume(size);
  }
  return length;
}

void Convert(benchmark::State& state, const std::string& extra_content, const WebOptions& options) {
  PDF::PagesDoc parts;
  // Objects 5 and 6 are shared by the resources of all pages. The group is drawn only if the extra
  // content asks for it.
  parts.Add(5, "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>");
  parts.AddStream(6, "/Subtype /Form /BBox [0 0 500 700] /Group << /S /Transparency >>",
                  "0.9 0.8 1 rg 50 100 400 300 re f 0 0 1 RG 60 110 m 90 400 300 20 440 390 c S");
  std::string content = extra_content + "BT /F 11 Tf 14 TL 50 780 Td ";
  for (int i = 0; i < 50; ++i)
    content += "(Some words that fill a line of the page, as most of them do.) Tj T* ";
  for (std::int64_t i = 0; i < state.range(0); ++i)
    parts.AddPage(content + "ET", "/Resources << /Font << /F 5 0 R >> /XObject << /G 6 0 R >> >>");
  std::int64_t length = 0;
  for ([[maybe_unused]] auto _ : state) {
    PDF::PDFDoc doc = parts.Open();
    length += Read(doc, options);
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
  state.SetBytesProcessed(length);
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  // Linux reports this in kilobytes. It is the highest value since the process started, so an
  // earlier run with a larger peak still shows in it.
  state.counters["peak_MB"] = static_cast<double>(usage.ru_maxrss) / 1024;
}

// The memory must not grow with the package. 50 pages a second are the least.
void StreamText(benchmark::State& state) { Convert(state, "", {}); }
// The short document runs first, because the peak never falls; growth with the length then shows
// in the second run.
BENCHMARK(StreamText)->Arg(100)->Arg(5000)->Unit(benchmark::kMillisecond);

void StreamTextWithoutThumbnails(benchmark::State& state) {
  WebOptions options;
  options.has_thumbnails = false;
  Convert(state, "", options);
}
BENCHMARK(StreamTextWithoutThumbnails)->Arg(1000)->Unit(benchmark::kMillisecond);

// A page may take a second.
void FlattenGroups(benchmark::State& state) {
  WebOptions options;
  options.flatten_content = WebOptions::e_flatten_simple;
  options.has_thumbnails = false;
  // Draws the transparency group beneath the text of each page, which gives the flattening
  // something to do.
  Convert(state, "/G Do ", options);
}
BENCHMARK(FlattenGroups)->Arg(20)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx::webpackage
