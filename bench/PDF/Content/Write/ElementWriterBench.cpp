/*
 * Measures writing page content: copying pages element by element from a reader to a writer, and
 * laying text over existing pages. MakeDoc builds the input from a content string, and the text of
 * MakeKernedText relies on the font name that MakeDoc puts into the inherited resources. Both
 * benchmarks change the document they work on, so they make a new one in each pass while the clock
 * stands still.
 */
#include <benchmark/benchmark.h>

#include <random>
#include <string>

#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Content/Write/ElementWriter.h"
#include "PDF/PDFDoc.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF {
namespace {

// The pages inherit one dictionary with the font F.
PDFDoc MakeDoc(int page_count, const std::string& content) {
  PDFDoc doc;
  SDF::SDFDoc& objects = doc.GetSDFDoc();
  SDF::Obj* const fonts = IMPL_FLX_PDFDocGetPageTreeRoot(objects)->PutDict("Resources")->PutDict("Font");
  fonts->Put("F", Font::CreateStandardType1Font(objects, Font::e_times_roman).GetSDFObj());
  // One stream serves all pages, so many pages cost little to build, while a pass still reads the
  // content once per page.
  SDF::Obj* const stream =
      objects.CreateIndirectStream({reinterpret_cast<const std::uint8_t*>(content.data()), content.size()});
  for (int i = 0; i < page_count; ++i) {
    const Page page = doc.PageCreate();
    page.GetSDFObj()->Put("Contents", stream);
    doc.PagePushBack(page);
    // An entry of the page's own would hide the inherited one, and the content would not find /F.
    page.GetSDFObj()->Erase("Resources");
  }
  return doc;
}

std::string MakeKernedText() {
  // The default seed gives the same text in each run, which keeps results comparable.
  std::mt19937 random;
  std::string content = "BT /F 10 Tf 72 720 Td\n";
  for (int line = 0; line < 50; ++line) {
    content += "[";
    for (int piece = 0; piece < 20; ++piece) {
      content += "(";
      for (int i = 0; i < 4; ++i) content += static_cast<char>('a' + random() % 26);
      // TJ subtracts the number in thousandths of the font size: -250 at size 10 widens the gap by
      // 2.5 units.
      content += ")-" + std::to_string(random() % 300);
    }
    content += "(.)] TJ 0 -12.5 Td\n";
  }
  return content + "ET";
}

std::string MakePaths() {
  std::mt19937 random;
  std::string content;
  for (int segment = 0; segment < 1'000'000; ++segment) {
    for (int i = 0; i < 2; ++i)
      content += std::to_string(random() % 600) + "." + std::to_string(random() % 100) + " ";
    // Segments 0 to 4 end in m, l, l, l and l S, so a million segments give 200,000 stroked paths.
    content += segment % 5 == 0 ? "m\n" : segment % 5 == 4 ? "l S\n" : "l\n";
  }
  return content;
}

// The argument says whether to compress.
void Rewrite(benchmark::State& state, int page_count, std::string (*make_content)()) {
  const std::string content = make_content();
  ElementReader reader;
  ElementWriter writer;
  for (auto _ : state) {
    state.PauseTiming();
    const PDFDoc doc = MakeDoc(page_count, content);
    state.ResumeTiming();
    for (auto page = doc.GetPageIterator(); page != doc.PageEnd(); ++page) {
      reader.Begin(*page);
      // The reader goes through the old content while the writer collects its replacement, and it
      // ends before the writer does.
      writer.Begin(*page, ElementWriter::e_replace, false, state.range(0) != 0);
      while (Element* const element = reader.Next()) writer.WriteElement(element);
      reader.End();
      writer.End();
    }
  }
  // Counts the uncompressed source once per page, whether or not the result is compressed, so both
  // arguments give comparable rates.
  state.SetBytesProcessed(state.iterations() * page_count * static_cast<std::int64_t>(content.size()));
}
// A thousand short pages bring out the work per page, and one page with a million segments the
// work per operator.
BENCHMARK_CAPTURE(Rewrite, Text, 1000, MakeKernedText)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Rewrite, Paths, 1, MakePaths)->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

// Each overlay adds a name to the resources that all pages share.
void OverlayPages(benchmark::State& state) {
  // With this many pages, a cost per overlay that grows with the shared dictionary would show.
  constexpr int page_count = 5000;
  const std::string content = MakeKernedText();
  for (auto _ : state) {
    state.PauseTiming();
    PDFDoc doc = MakeDoc(page_count, content);
    const Font font = Font::CreateStandardType1Font(doc.GetSDFDoc(), Font::e_helvetica);
    state.ResumeTiming();
    for (auto page = doc.GetPageIterator(); page != doc.PageEnd(); ++page) {
      ElementBuilder builder;
      ElementWriter writer;
      writer.Begin(*page);
      Element* const begin = builder.CreateTextBegin(font, 48);
      // Set before begin is written, so that the opacity goes out with it. PDF keeps opacity in a
      // named graphics state, which needs a resource besides the font.
      begin->GetGState()->SetFillOpacity(0.3);
      writer.WriteElement(begin);
      writer.WriteElement(builder.CreateTextRun("Draft"));
      writer.WriteElement(builder.CreateTextEnd());
      writer.End();
    }
  }
  state.SetItemsProcessed(state.iterations() * page_count);
}
BENCHMARK(OverlayPages)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx::PDF
