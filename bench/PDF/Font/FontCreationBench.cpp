/*
 * Times the full life of a font in a new document: creating it, writing one run of Unicode text
 * with it and saving the file. The document is made anew in each pass, so the font has to be
 * created and stored each time. The size of the saved file is reported beside the time.
 */
#include <benchmark/benchmark.h>

#include <string>

#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/Write/ElementWriter.h"
#include "PDF/Font/Font.h"
#include "PDF/PDFDoc.h"

namespace flx::PDF {
namespace {

constexpr int s_character_count = 2000;

Font CreateChineseFont(SDF::SDFDoc& doc) { return Font::CreateFromName(doc, "Noto Sans CJK SC"); }

// The benchmark needs a font at this path.
Font CreateFontFromFile(SDF::SDFDoc& doc) {
  return Font::CreateCIDTrueTypeFont(doc, UString(u"/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf"));
}

void CreateUseAndSave(benchmark::State& state, Font (*create)(SDF::SDFDoc&), char16_t first_character) {
  std::u16string text;
  // Consecutive characters: U+4E00 to U+55CF for Chinese, U+0020 to U+07EF from the space. Both
  // ranges lie below the surrogates, so each unit is a whole character.
  for (int i = 0; i < s_character_count; ++i) text += static_cast<char16_t>(first_character + i);
  for (auto _ : state) {
    PDFDoc doc;
    const Page page = doc.PageCreate();
    ElementBuilder builder;
    ElementWriter writer;
    writer.Begin(page);
    writer.WriteElement(builder.CreateTextBegin(create(doc.GetSDFDoc()), 10));
    writer.WriteElement(builder.CreateUnicodeTextRun(text));
    writer.WriteElement(builder.CreateTextEnd());
    writer.End();
    doc.PagePushBack(page);
    // Assigned in each pass, so the counter shows the last file.
    state.counters["file_size"] = static_cast<double>(doc.GetSDFDoc().Save(0, nullptr, "%PDF-1.7").size());
  }
  state.SetItemsProcessed(state.iterations() * s_character_count);
}
BENCHMARK_CAPTURE(CreateUseAndSave, Chinese, CreateChineseFont, u'一')->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(CreateUseAndSave, FromFile, CreateFontFromFile, u' ')->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx::PDF
