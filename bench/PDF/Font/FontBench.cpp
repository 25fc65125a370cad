/*
 * Measures what fonts cost when a page is read or drawn: the first outline, all outlines from
 * several threads, and the decoding, width and Unicode lookup of single codes. AddFont supplies
 * either a simple font or a composite Japanese one, depending on whether a CMap is named.
 * FirstOutline makes its document and font inside the timed pass, while the other two prepare them
 * beforehand, so that only the lookups are timed.
 */
#include "PDF/Font/Font.h"

#include <benchmark/benchmark.h>

#include <random>
#include <vector>

#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF {
namespace {

Font AddJapaneseFont(SDF::SDFDoc& doc, const char* cmap) {
  SDF::Obj* const descendant = doc.CreateIndirectDict();
  // The font names a typeface but embeds no font file, so its outlines must come from elsewhere.
  descendant->PutName("Subtype", "CIDFontType2");
  descendant->PutName("BaseFont", "MS-Mincho");
  SDF::Obj* const collection = descendant->PutDict("CIDSystemInfo");
  collection->PutString("Registry", "Adobe");
  collection->PutString("Ordering", "Japan1");
  SDF::Obj* const entries = descendant->PutArray("W");
  // In W, a first CID is followed by the array of widths that start there: CID 1 gets 501 and CID
  // 7 gets 500. CIDs from 2000 on fall back to the default width.
  entries->PushBackNumber(1);
  SDF::Obj* const widths = entries->PushBackArray();
  for (int cid = 1; cid < 2000; ++cid) widths->PushBackNumber(500 + cid % 7);

  SDF::Obj* const dict = doc.CreateIndirectDict();
  dict->PutName("Subtype", "Type0");
  dict->PutName("Encoding", cmap);
  dict->PutArray("DescendantFonts")->PushBack(descendant);
  return Font(dict);
}

// Without a CMap, Helvetica.
Font AddFont(SDF::SDFDoc& doc, const char* cmap) {
  return cmap ? AddJapaneseFont(doc, cmap) : Font::CreateStandardType1Font(doc, Font::e_helvetica);
}

// Run one of these alone to see what the process pays once: later runs find what it keeps.
void FirstOutline(benchmark::State& state, const char* cmap, std::uint32_t code) {
  for (auto _ : state) {
    SDF::SDFDoc doc;
    GlyphOutline outline;
    benchmark::DoNotOptimize(AddFont(doc, cmap).GetGlyphPath(code, outline, true));
  }
}
// More iterations would mix the first outline with cheaper later ones.
BENCHMARK_CAPTURE(FirstOutline, Helvetica, nullptr, 'A')->Iterations(1);
BENCHMARK_CAPTURE(FirstOutline, Japanese, "90ms-RKSJ-H", 0x82A0)->Iterations(1);

// All threads go through the same fonts.
void AllOutlines(benchmark::State& state) {
  static SDF::SDFDoc doc;
  static const std::vector<Font> fonts = [] {
    std::vector<Font> made;
    // There are 14 standard fonts, so numbers 14 to 19 repeat the first six as separate Font
    // objects.
    for (int i = 0; i < 20; ++i)
      made.push_back(Font::CreateStandardType1Font(doc, Font::StandardType1Font(i % 14), true));
    return made;
  }();
  // The argument may not exceed the 20 fonts made above.
  const std::span<const Font> used(fonts.data(), state.range(0));
  // Each thread has its own outline to write to; only the fonts are shared.
  GlyphOutline outline;
  for (auto _ : state) {
    for (const Font& font : used)
      for (std::uint32_t code = 32; code < 256; ++code)
        benchmark::DoNotOptimize(font.GetGlyphPath(code, outline, true));
  }
  // Codes 32 to 255 are 224 per font, so this number must follow the loop's bounds.
  state.SetItemsProcessed(state.iterations() * state.range(0) * 224);
}
BENCHMARK(AllOutlines)->ArgName("fonts")->Arg(1)->Arg(20)->Threads(1)->Threads(8)->UseRealTime();

// What reading text asks for each glyph: its code, its width and its text.
void DecodeMeasureMap(benchmark::State& state, const char* cmap, int first_code, int code_count) {
  SDF::SDFDoc doc;
  const Font font = AddFont(doc, cmap);
  constexpr int length = 100000;
  std::mt19937 random(1);
  std::vector<std::uint8_t> string;
  for (int i = 0; i < length; ++i) {
    const unsigned code = first_code + random() % code_count;
    // Composite fonts get two bytes, the high one first: 0x8980 becomes 89 80.
    if (cmap) string.push_back(code >> 8);
    string.push_back(code);
  }
  for (auto _ : state) {
    for (std::size_t i = 0; i < string.size();) {
      std::uint32_t code = string[i], cid = 0;
      // With a CMap, the step is the count of bytes that MapToCID reports, which must be above
      // zero for the loop to end. A simple font takes the byte itself as its code.
      i += cmap ? font.MapToCID(&string[i], static_cast<int>(string.size() - i), code, cid) : 1;
      char16_t text[4];
      int count = 0;
      benchmark::DoNotOptimize(font.GetWidth(code));
      benchmark::DoNotOptimize(font.MapToUnicode(code, text, 4, count));
    }
  }
  state.SetItemsProcessed(state.iterations() * length);
}
BENCHMARK_CAPTURE(DecodeMeasureMap, WinAnsi, nullptr, 32, 224);
BENCHMARK_CAPTURE(DecodeMeasureMap, IdentityH, "Identity-H", 1, 8000);
// The codes run from 0x8980 to 0x89F7, so the second byte stays in the range that Shift-JIS
// allows.
BENCHMARK_CAPTURE(DecodeMeasureMap, ShiftJIS, "90ms-RKSJ-H", 0x8980, 120);

}  // namespace
}  // namespace flx::PDF
