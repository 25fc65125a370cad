/*
 * Times the way of form values and comments through XFDF. One benchmark parses field values and
 * merges them into a form. The other exports comments from a filled document, parses them again
 * and merges them into blank pages. Both take the item count from the benchmark's argument, so
 * that two sizes show how the time grows.
 */
#include <benchmark/benchmark.h>

#include <string>

#include "Common/Bytes.h"
#include "FDF/FormData.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "PDF/PDFDoc.h"
#include "SDF/Obj.h"

namespace flx::FDF {
namespace {

FDFDoc Read(const std::string& xfdf) {
  return FDFDoc::CreateFromXFDF(std::make_unique<Filters::ExtBufInputFilter>(Common::AsBytes(xfdf)));
}

// The fields have no widgets, so nothing is drawn.
void ReadAndMergeValues(benchmark::State& state) {
  PDF::PDFDoc doc;
  SDF::Obj* const fields = doc.GetSDFDoc().GetRoot()->PutDict("AcroForm")->PutArray("Fields");
  std::string xfdf = "<xfdf><fields>";
  for (int i = 0; i < state.range(); ++i) {
    // The same name goes into the form field and into the XFDF, since the merge finds a field by
    // its name.
    const std::string name = "field" + std::to_string(i);
    SDF::Obj* const field = fields->PushBack(doc.GetSDFDoc().CreateIndirectDict());
    field->PutName("FT", "Tx");
    field->PutString("T", name);
    xfdf += "<field name='" + name + "'><value>Some text</value></field>";
  }
  xfdf += "</fields></xfdf>";
  // Parsing is timed with the merge. The document stays the same, so later passes set values that
  // are already there.
  for (auto _ : state) doc.FDFMerge(Read(xfdf));
  state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(ReadAndMergeValues)->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMillisecond);

PDF::PDFDoc MakeBlankPages() {
  PDF::PDFDoc doc;
  // XFDF counts pages from 0, so these 100 pages cover every i % 100 used below.
  for (int i = 0; i < 100; ++i) doc.PagePushBack(doc.PageCreate());
  return doc;
}

void CommentsToXFDFAndBack(benchmark::State& state) {
  std::string xfdf = "<xfdf><annots>";
  for (int i = 0; i < state.range(); ++i) {
    xfdf += "<square page='" + std::to_string(i % 100) + "' name='" + std::to_string(i) +
            "' rect='10,10,90.5,50' color='#FF0000' flags='print' width='2' title='Ann' date='D:20240101'>"
            "<contents>Please check this</contents></square>";
  }
  PDF::PDFDoc source = MakeBlankPages();
  source.FDFMerge(Read(xfdf + "</annots></xfdf>"));
  // Each pass merges into new blank pages, so comments of earlier passes don't pile up; making
  // those pages is part of the time.
  for (auto _ : state) MakeBlankPages().FDFMerge(Read(source.FDFExtract(PDF::e_annots_only).SaveAsXFDF()));
  state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(CommentsToXFDFAndBack)->Arg(5'000)->Arg(50'000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx::FDF
