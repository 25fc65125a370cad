/*
 * Measures text extraction on ordinary pages and on one crowded page. GetManual builds a shared
 * document of 1000 typeset pages once, and TextOfManual steps through it, with Begin analysing a
 * page and GetAsText collecting its text. TextOfScatteredLabels has a page of 50,000 small strings
 * at random places and times Begin alone.
 */
#include <benchmark/benchmark.h>

#include <random>
#include <string>

#include "PDF/PDFDoc.h"
#include "PDF/Text/Extract/TextExtractor.h"
#include "SDF/Obj.h"

namespace flx::PDF {
namespace {

constexpr int s_page_count = 1000;

void AddPage(PDFDoc& doc, const Font& font, const std::string& content) {
  const Page page = doc.PageCreate();
  page.GetSDFObj()->PutDict("Resources")->PutDict("Font")->Put("F", font.GetSDFObj());
  page.GetSDFObj()->Put("Contents",
                        doc.GetSDFDoc().CreateIndirectStream(
                            {reinterpret_cast<const std::uint8_t*>(content.data()), content.size()}));
  doc.PagePushBack(page);
}

// As a typesetter writes it: 2,400 glyphs in 600 strings, with gaps for spaces.
std::string MakeTypesetPage(std::mt19937& random) {
  std::string content = "BT /F 10 Tf 13 TL 72 740 Td\n";
  for (int line = 0; line < 50; ++line) {
    content += '[';
    for (int piece = 0; piece < 12; ++piece) {
      content += '(';
      for (int i = 0; i < 4; ++i) content += static_cast<char>('a' + random() % 26);
      // About a quarter of the offsets tighten the text by 0.25 points, so the word goes on; the
      // others open a gap of 3.33 points that must be recognised as a space.
      content += random() % 4 == 0 ? ")25" : ")-333";
    }
    content += "] TJ T*\n";
  }
  return content + "ET";
}

const PDFDoc& GetManual() {
  // Initialised once, even when several threads ask for it together; afterwards they all read the
  // same document.
  static const PDFDoc manual = [] {
    PDFDoc doc;
    const Font font = Font::CreateStandardType1Font(doc.GetSDFDoc(), Font::e_times_roman);
    std::mt19937 random(1);
    for (int i = 0; i < s_page_count; ++i) AddPage(doc, font, MakeTypesetPage(random));
    return doc;
  }();
  return manual;
}

// The argument: whether each page gets a new extractor.
void TextOfManual(benchmark::State& state) {
  const PDFDoc& doc = GetManual();
  TextExtractor extractor;
  UString text;
  // Spreads the threads over the document: eight of them start at 0, 125, 250 and so on. The
  // remainder below wraps round to the first page.
  int page = state.thread_index() * s_page_count / state.threads();
  for ([[maybe_unused]] auto _ : state) {
    // Drops whatever the extractor kept from earlier pages, so the two arguments show what reusing
    // it saves.
    if (state.range(0)) extractor = {};
    extractor.Begin(doc.GetPage(page++ % s_page_count + 1));
    extractor.GetAsText(text);
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(TextOfManual)->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond);
// Measured by the clock on the wall, so the rate shows how well the threads run side by side.
BENCHMARK(TextOfManual)->Arg(0)->Threads(8)->UseRealTime()->Unit(benchmark::kMicrosecond);

void TextOfScatteredLabels(benchmark::State& state) {
  std::mt19937 random(1);
  std::string content = "BT /F 2 Tf\n";
  for (int i = 0; i < 50000; ++i) {
    // Tm sets an absolute position, so a label's place doesn't depend on the one before it.
    content += "1 0 0 1 " + std::to_string(random() % 6000 / 10.0) + ' ' +
               std::to_string(random() % 7800 / 10.0) + " Tm (" + std::to_string(i) + ") Tj\n";
  }
  PDFDoc doc;
  AddPage(doc, Font::CreateStandardType1Font(doc.GetSDFDoc(), Font::e_helvetica), content + "ET");
  TextExtractor extractor;
  for ([[maybe_unused]] auto _ : state) extractor.Begin(doc.GetPage(1));
}
BENCHMARK(TextOfScatteredLabels)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx::PDF
