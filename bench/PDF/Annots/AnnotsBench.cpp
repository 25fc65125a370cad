/*
 * Measures work on annotations: flattening squares into their pages and saving, creating
 * highlights, erasing from ink and redrawing it, and laying out a long text in a box. Input is
 * computed or drawn with a fixed seed, so that runs can be compared. Where a round would change
 * its document for the next one, the document is made anew or the number of rounds is fixed.
 */
#include <benchmark/benchmark.h>

#include <cmath>
#include <random>

#include "PDF/Annots/Drawing/TextInBox.h"
#include "PDF/Annots/Flatten.h"
#include "PDF/Annots/Shapes/Ink.h"
#include "PDF/Annots/Shapes/Shapes.h"
#include "PDF/Annots/TextMarkup/TextMarkup.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/Write/ElementWriter.h"
#include "PDF/PDFDoc.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF::Annots {
namespace {

Rect GetPlace(std::int64_t index) {
  // A grid of 100 columns and 100 rows, with gaps between the squares: index 250 is column 50 of
  // row 2, at 300, 14. From index 10,000 on, the places repeat.
  const double x = static_cast<double>(index % 100) * 6, y = static_cast<double>(index / 100 % 100) * 7;
  return {x, y, x + 5, y + 5};
}

std::vector<std::uint8_t> MakeFileOfSquares(std::int64_t pages, std::int64_t squares, bool share_resources) {
  PDFDoc doc;
  SDF::Obj* const resources = doc.GetSDFDoc().CreateIndirectDict();
  for (std::int64_t i = 0; i < pages; ++i) {
    const Page page = doc.PageCreate();
    // All pages then refer to this one dictionary instead of each having its own.
    if (share_resources) page.GetSDFObj()->Put(SDF::e_Resources, resources);
    doc.PagePushBack(page);
    for (std::int64_t j = 0; j < squares; ++j) {
      Square square = Square::Create(doc.GetSDFDoc(), GetPlace(j));
      // Flattening puts an annotation's appearance into the page, so each square needs one before
      // the file is saved.
      square.RefreshAppearance();
      page.AnnotPushBack(square);
    }
  }
  const std::span<const std::uint8_t> file = doc.GetSDFDoc().Save(0, nullptr, "%PDF-1.7");
  // Copied, since the span owns nothing and the document ends here.
  return {file.begin(), file.end()};
}

void FlattenAndSave(benchmark::State& state) {
  const std::vector<std::uint8_t> file = MakeFileOfSquares(state.range(0), state.range(1), state.range(2));
  for (auto _ : state) {
    // Flattening changes the document, so each round loads it again from the same bytes; loading
    // is part of the time.
    PDFDoc doc(file);
    for (auto page = doc.GetPageIterator(); page != doc.PageEnd(); ++page)
      FlattenAnnotations(*page, [](const Annot&) { return true; });
    // Leaves out what nothing refers to any more once the annotations are flattened.
    benchmark::DoNotOptimize(doc.GetSDFDoc().Save(SDF::SaveRemoveUnused, nullptr, "%PDF-1.7"));
  }
  state.SetItemsProcessed(state.iterations() * state.range(0) * state.range(1));
}
BENCHMARK(FlattenAndSave)
    ->ArgNames({"pages", "squares", "shared_resources"})
    ->Args({1, 10'000, false})
    ->Args({1'000, 20, false})
    ->Args({1'000, 20, true})
    ->Unit(benchmark::kMillisecond);

void CreateHighlights(benchmark::State& state) {
  for (auto _ : state) {
    // A new document in each round, or the highlights of all rounds would pile up in one.
    PDFDoc doc;
    for (int i = 0; i < state.range(0); ++i)
      Highlight::Create(doc.GetSDFDoc(), GetPlace(i)).RefreshAppearance();
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(CreateHighlights)->Arg(20'000)->Unit(benchmark::kMillisecond);

// Wavy lines across a page, with 100,000 points in all.
Ink MakeScribble(PDFDoc& doc, int paths) {
  Ink ink = Ink::Create(doc.GetSDFDoc(), Rect(0, 0, 612, 792));
  // The total stays the same: 10 paths get 10,000 points each, 1,000 paths get 100. So the two
  // runs differ only in how the points are divided.
  const int points = 100'000 / paths;
  for (int path = 0; path < paths; ++path) {
    for (int i = 0; i < points; ++i)
      ink.SetPoint(path, i, {600.0 * i / points, 10 + 770.0 * path / paths + 8 * std::sin(i / 5.0)});
  }
  return ink;
}

void EraseStroke(benchmark::State& state) {
  PDFDoc doc;
  Ink ink = MakeScribble(doc, static_cast<int>(state.range(0)));
  std::mt19937 random(1);
  std::uniform_real_distribution<double> place(0, 600);
  for (auto _ : state) {
    // A short stroke somewhere in the lower 600 units of the page, often one that touches few of
    // the paths or none.
    const Point from = {place(random), place(random)};
    ink.Erase(from, {from.x + 3, from.y + 2}, 1);
  }
}
// Each stroke may take something away from the same ink, so the count of rounds is fixed;
// otherwise a faster run would go on to work with less ink.
BENCHMARK(EraseStroke)
    ->ArgName("paths")
    ->Arg(10)
    ->Arg(1'000)
    ->Iterations(1'000)
    ->Unit(benchmark::kMillisecond);

void RefreshInk(benchmark::State& state) {
  PDFDoc doc;
  Ink ink = MakeScribble(doc, 1'000);
  for (auto _ : state) ink.RefreshAppearance();
}
BENCHMARK(RefreshInk)->Unit(benchmark::kMillisecond);

void LayOutMegabyte(benchmark::State& state) {
  PDFDoc doc;
  // The first argument picks the font and is also passed on to the layout, so the two have to
  // agree.
  const bool unicode = state.range(0), has_blanks = state.range(1);
  const Font font = unicode ? Font::CreateFromName(doc.GetSDFDoc(), "Helvetica")
                            : Font::CreateStandardType1Font(doc.GetSDFDoc(), Font::e_helvetica);
  std::mt19937 random(1);
  std::u16string units(1'000'000, u' ');
  for (char16_t& unit : units) {
    // With blanks, about one unit in six stays a space. Without, the text is a single word of a
    // million letters that offers no place to break a line.
    if (!has_blanks || random() % 6 != 0) unit = static_cast<char16_t>(u'a' + random() % 26);
  }
  const UString text(units);
  for (auto _ : state) {
    ElementBuilder builder;
    ElementWriter writer;
    writer.Begin(doc.GetSDFDoc());
    // Text has to stand inside a text object, so this element is written first.
    writer.WriteElement(builder.CreateTextBegin());
    // The box is narrow but a million units high, to leave room for the whole text.
    LayoutTextInBox(Rect(0, 0, 500, 1e6), text, font, 10, 0, writer, builder, unicode);
  }
  state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(text.Length()));
}
BENCHMARK(LayOutMegabyte)
    ->ArgNames({"unicode", "blanks"})
    ->ArgsProduct({{false, true}, {true, false}})
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx::PDF::Annots
