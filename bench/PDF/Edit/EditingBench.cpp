/*
 * Times whole editing jobs on files in memory: opening, optimizing, redacting or stamping, and
 * saving. MakeScans and MakeLetters produce the input through MakeFile, which calls them back to
 * fill each page. Edit takes one such maker and one editing function, makes the file once before
 * the clock starts, and opens it afresh in each pass because the edit changes the document. The
 * redaction areas follow the line positions of MakeLetters, so these two must be changed together.
 */
#include <benchmark/benchmark.h>

#include <random>
#include <string>
#include <vector>

#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/Write/ElementWriter.h"
#include "PDF/Edit/Optimize/Optimizer.h"
#include "PDF/Edit/Redact/Redactor.h"
#include "PDF/Edit/Stamp/Stamper.h"
#include "PDF/PDFDoc.h"
#include "PDF/Pages/PageSet.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF {
namespace {

using File = std::vector<std::uint8_t>;

// write_page(doc, builder, writer) gives each page its content.
template <class WritePage>
File MakeFile(std::int64_t page_count, const WritePage& write_page) {
  PDFDoc doc;
  ElementBuilder builder;
  ElementWriter writer;
  for (std::int64_t i = 0; i < page_count; ++i) {
    const Page page = doc.PageCreate(Rect(0, 0, 595, 842));
    // One builder serves all pages, and the reset keeps state of the last page from reaching the
    // next.
    builder.Reset();
    writer.Begin(page);
    write_page(doc.GetSDFDoc(), builder, writer);
    writer.End();
    doc.PagePushBack(page);
  }
  const auto bytes = doc.GetSDFDoc().Save(0, nullptr, "%PDF-1.7");
  // The result is a copy of its own, so it outlives the document.
  return {bytes.begin(), bytes.end()};
}

// A4 at 300 dpi as JPEG: grainy paper with dark marks in lines.
File MakeScans(std::int64_t page_count) {
  constexpr int width = 2480, height = 3508;
  std::mt19937 random;
  std::vector<std::uint8_t> samples(std::size_t{3} * width * height);
  for (std::size_t i = 0; i < samples.size(); ++i) {
    // Three bytes make a pixel, so its channels agree on ink or paper while each gets its own
    // grain.
    const std::size_t x = i / 3 % width, y = i / 3 / width;
    // Marks are blocks of 4 by 6 pixels in the upper 30 of every 60 rows. In the first row of
    // blocks, number 5 is ink, as 35 % 11 is 2, and number 1 is paper, as it gives 7.
    const bool is_ink = y % 60 < 30 && (x / 4 * 7 + y / 6 * 13) % 11 < 3;
    // Ink ranges from 30 to 45 and paper from 230 to 245, so no sum leaves the byte.
    samples[i] = static_cast<std::uint8_t>((is_ink ? 30 : 230) + random() % 16);
  }
  return MakeFile(page_count, [&](SDF::SDFDoc& doc, ElementBuilder& builder, ElementWriter& writer) {
    // No two pages may be equal.
    for (int i = 0; i < 3 * width; ++i) samples[i] = static_cast<std::uint8_t>(random());
    const Image scan = Image::Create(doc, samples, width, height, 8, ColorSpace::CreateDeviceRGB());
    writer.WritePlacedElement(builder.CreateImage(scan, 0, 0, 595, 842));
  });
}

SDF::Obj* CreateLetterhead(SDF::SDFDoc& doc) {
  std::string content;
  // Stripes half a unit wide, half a unit apart: 500 small paths that make the form worth sharing.
  for (int i = 0; i < 500; ++i) content += std::to_string(i) + " 800 .5 20 re f\n";
  SDF::Obj* const form =
      doc.CreateIndirectStream({reinterpret_cast<const std::uint8_t*>(content.data()), content.size()});
  form->PutName("Subtype", "Form");
  form->PutRect("BBox", 0, 0, 595, 842);
  return form;
}

File MakeLetters(std::int64_t page_count) {
  std::mt19937 random;
  SDF::Obj* letterhead = nullptr;
  Font font;
  return MakeFile(page_count, [&](SDF::SDFDoc& doc, ElementBuilder& builder, ElementWriter& writer) {
    // The document exists only inside MakeFile, so the shared form and font are made with the
    // first page, and later pages refer to the same objects.
    if (!letterhead) {
      letterhead = CreateLetterhead(doc);
      font = Font::CreateStandardType1Font(doc, Font::e_times_roman);
    }
    writer.WritePlacedElement(builder.CreateForm(letterhead));
    writer.WriteElement(builder.CreateTextBegin(font, 10));
    for (int row = 0; row < 50; ++row) {
      std::string line(90, ' ');
      for (char& letter : line) letter = "etaoin shrdlu"[random() % 13];
      // Moves are relative to the line before: the first goes to (72, 770), and 49 steps of -14
      // bring the last to y = 84.
      writer.WriteElement(builder.CreateTextNewLine(row == 0 ? 72 : 0, row == 0 ? 770 : -14));
      writer.WriteElement(builder.CreateTextRun(line));
    }
    writer.WriteElement(builder.CreateTextEnd());
  });
}

void Optimize(PDFDoc& doc) { Optimizer().Optimize(doc); }

void Stamp(PDFDoc& doc) {
  Stamper stamper(Stamper::e_relative_scale, 0.8, 0.8);
  stamper.SetOpacity(0.3);
  stamper.StampText(doc, UString(u"Draft"), PageSet(1, doc.GetPageCount()));
}

// Twenty words on each page.
void Redact(PDFDoc& doc) {
  std::vector<Redactor::Redaction> words;
  for (std::int32_t page = 1; page <= static_cast<std::int32_t>(doc.GetPageCount()); ++page) {
    // Each area is 30 by 12 units and lies 28 below the last, which is two lines. Area 0 spans y
    // 767 to 779 around the baseline at 770, and area 1 does so for the baseline at 742.
    for (int i = 0; i < 20; ++i)
      words.push_back({page, Rect(80 + 13 * i, 767 - 28 * i, 110 + 13 * i, 779 - 28 * i)});
  }
  Redactor::Redact(doc, words, {}, false, false);
}

// With opening and saving. The argument is the count of pages.
void Edit(benchmark::State& state, File (*make_file)(std::int64_t), void (*edit)(PDFDoc&)) {
  const File file = make_file(state.range(0));
  std::size_t new_size = 0;
  for (auto _ : state) {
    PDFDoc doc(file);
    edit(doc);
    // Dropping unused objects keeps what the edit replaced out of the size. A ratio below 1 means
    // that the file shrank.
    new_size = doc.GetSDFDoc().Save(SDF::SaveRemoveUnused, nullptr, "%PDF-1.7").size();
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
  state.counters["size_ratio"] = static_cast<double>(new_size) / static_cast<double>(file.size());
}
BENCHMARK_CAPTURE(Edit, optimize_scans, MakeScans, Optimize)
    ->Arg(100)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(Edit, optimize_text, MakeLetters, Optimize)
    ->Arg(5000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(Edit, redact, MakeLetters, Redact)->Arg(1000)->Unit(benchmark::kMillisecond);
// Two page counts show how the cost grows: if it is linear, the item rates stay about equal.
BENCHMARK_CAPTURE(Edit, stamp, MakeLetters, Stamp)->Arg(500)->Arg(5000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx::PDF
