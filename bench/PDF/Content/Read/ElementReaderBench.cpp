/*
 * Measures how fast a content stream is parsed into elements: for plain paths, for text in many
 * fonts, and for repeated entry into forms and Type 3 glyphs. A benchmark builds a document in
 * memory with AddStream, hangs the resources on the stream's own dictionary and hands the stream
 * to Read. Read opens it anew for each pass on one reader, and ReadLevel walks it recursively.
 * Levels must balance: whoever begins the content, a form or a glyph leaves the matching End to
 * ReadLevel.
 */
#include <benchmark/benchmark.h>

#include <string>

#include "Filters/Codecs/Flate.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/RandomPaths.h"
#include "PDF/Content/Read/ElementReader.h"
#include "SDF/DocImpl.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF {
namespace {

// Without compress the filter is null, so no Flate decoding enters the measurement.
SDF::Obj* AddStream(SDF::SDFDoc& doc, const std::string& text, bool compress = false) {
  doc.GetImpl().EnableDiskCaching(false);
  return doc.CreateIndirectStream({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()},
                                  compress ? std::make_unique<Filters::FlateEncode>(nullptr) : nullptr);
}

std::string Repeat(const std::string& text, int count) {
  std::string result;
  while (count-- > 0) result += text;
  return result;
}

// Reads and ends the level, with its forms and Type 3 glyphs. Returns the count of those, and of other
// glyphs.
std::int64_t ReadLevel(ElementReader& reader) {
  std::int64_t count = 0;
  while (const Element* const element = reader.Next()) {
    if (element->GetType() == Element::e_form) {
      reader.FormBegin();
      count += 1 + ReadLevel(reader);
    } else if (element->GetType() == Element::e_text) {
      const bool is_type3 = element->GetGState()->GetFont().GetType() == Font::e_Type3;
      for (CharIterator glyph = element->GetCharIterator(); glyph.HasNext(); ++glyph, ++count) {
        if (!is_type3) continue;
        // The reader gets a pointer to the iterator's current glyph, so the iterator moves on only
        // after ReadLevel has ended that level. The inner count is dropped: a Type 3 glyph counts
        // as one, whatever it draws.
        reader.Type3FontBegin(&*glyph);
        ReadLevel(reader);
      }
    }
  }
  reader.End();
  return count;
}

void Read(benchmark::State& state, SDF::Obj* content) {
  ElementReader reader;
  std::int64_t count = 0;
  for (auto _ : state) {
    reader.Begin(content);
    count += ReadLevel(reader);
  }
  // Paths add nothing to the count, so content without forms and text reports no item rate instead
  // of a rate of zero.
  if (count != 0) state.SetItemsProcessed(count);
}

void ReadPaths(benchmark::State& state) {
  const std::string content = MakeRandomPaths(40'000'000);
  SDF::SDFDoc doc;
  Read(state, AddStream(doc, content));
  state.SetBytesProcessed(state.iterations() * std::ssize(content));
}
BENCHMARK(ReadPaths)->Unit(benchmark::kMillisecond);

// A page of kerned text in 30 fonts; all threads read the same.
void ReadText(benchmark::State& state) {
  static SDF::SDFDoc doc;
  // A function-local static is initialised once while other threads wait, so no thread reads a
  // half-built page.
  static SDF::Obj* const page = [] {
    std::string content = "BT ";
    for (int line = 0; line < 60; ++line) {
      content += "/F" + std::to_string(line % 30) + " 9.96 Tf 0 -12 Td [" +
                 Repeat("(The)-333(qu)27(ic)28(k)-334(bro)28(wn)-333(\\(fo)27(x\\))-445", 3) + "]TJ\n";
    }
    SDF::Obj* const stream = AddStream(doc, content + "ET");
    SDF::Obj* const fonts = stream->PutDict("Resources")->PutDict("Font");
    for (int i = 0; i < 30; ++i) {
      SDF::Obj* const font = fonts->PutDict("F" + std::to_string(i));
      font->PutName("Subtype", "Type1");
      font->PutName("BaseFont", "Times-Roman");
    }
    return stream;
  }();
  Read(state, page);
}
BENCHMARK(ReadText)->Threads(1)->Threads(8);

void EnterForms(benchmark::State& state) {
  SDF::SDFDoc doc;
  // q and Q undo the shift each time; without them the last form would lie 1,000,000 units away.
  SDF::Obj* const page = AddStream(doc, Repeat("q 1 0 0 1 5 5 cm /X Do Q\n", 200'000));
  page->PutDict("Resources")->PutDict("XObject")->Put("X", AddStream(doc, "0 0 m 1 1 l 2 0 l f", true));
  Read(state, page);
}
BENCHMARK(EnterForms)->Unit(benchmark::kMillisecond);

void EnterGlyphs(benchmark::State& state) {
  SDF::SDFDoc doc;
  SDF::Obj* const page = AddStream(doc, "BT /T 1 Tf " + Repeat("(aaaaaaaaaa) Tj ", 10'000));
  SDF::Obj* const font = page->PutDict("Resources")->PutDict("Font")->PutDict("T");
  font->PutName("Subtype", "Type3");
  font->PutMatrix("FontMatrix", {});
  // The encoding turns code 97 into the name a, under which CharProcs holds the procedure. A pass
  // enters 10,000 * 10 = 100,000 glyphs.
  font->PutName("Encoding", "WinAnsiEncoding");
  font->PutDict("CharProcs")->Put("a", AddStream(doc, "1 0 0 0 1 1 d1 0 0 m 1 1 l 2 0 l f", true));
  Read(state, page);
}
BENCHMARK(EnterGlyphs)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx::PDF
