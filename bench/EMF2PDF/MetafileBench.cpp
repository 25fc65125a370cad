/*
 * Times the conversion of metafiles made in memory to PDF content. Each benchmark joins its
 * records into one string, has MakeEMF turn it into a picture, and hands it to a shared loop that
 * converts it again and again onto the same page.
 */
#include <benchmark/benchmark.h>

#include <random>

#include "EMF2PDF/DrawnMetafile.h"

namespace flx::PDF::EMF {
namespace {

void Convert(benchmark::State& state, const std::string& picture) {
  PDFDoc doc;
  const Page page = doc.PageCreate(Rect(0, 0, 612, 792));
  EMF2PDF converter(doc.GetSDFDoc());
  EMFConvertParams params;
  for ([[maybe_unused]] auto _ : state)
    converter.Convert(page, {reinterpret_cast<const std::uint8_t*>(picture.data()), picture.size()}, params);
  state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(picture.size()));
}

// Boxes, lines and clipped labels in turn, as in a diagram. 300 KB must take less than 100 ms.
void DiagramToPdf(benchmark::State& state) {
  // The fixed seed gives the same picture in every run.
  std::mt19937 random(1);
  std::string records = SelectFont(-2);
  while (records.size() < 300'000) {
    const int x = static_cast<int>(random() % 40), y = static_cast<int>(random() % 40);
    // The save and the restore of -1, the latest saved state, enclose each clip. Without them the
    // clips would intersect one another and soon leave nothing to draw.
    records += Record(e_emr_savedc, {}) + Record(e_emr_intersectcliprect, {x, y, x + 9, y + 9}) +
               Record(e_emr_rectangle, {x, y, x + 5, y + 3}) + Record(e_emr_movetoex, {x, y}) +
               Record(e_emr_lineto, {y, x}) + Text(x, y, "some label", {1, 2, 1, 2, 1, 1, 2, 1, 1, 1}) +
               Record(e_emr_restoredc, {-1});
  }
  Convert(state, MakeEMF(records));
}
BENCHMARK(DiagramToPdf)->Unit(benchmark::kMillisecond);

void LinesToPdf(benchmark::State& state) {
  std::string records;
  // As 37 and 40 share no factor, the end points repeat only after 1,480 records.
  for (int i = 0; i < 1'000'000; ++i) records += Record(e_emr_lineto, {i % 37, i % 40});
  Convert(state, MakeEMF(records));
}
BENCHMARK(LinesToPdf)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx::PDF::EMF
