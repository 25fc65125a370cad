/*
 * Compares PDF/A validation and conversion with a bare read of the same pages. The first benchmark
 * to call GetManuals has a plain manual written and converted to a second file; later ones reuse
 * both. ReadElements walks the content of the converted file as a baseline, while Run validates
 * that file or converts the plain one. Each iteration opens its input from disk again.
 */
#include <benchmark/benchmark.h>

#include <string>

#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Font/Font.h"
#include "PDF/Lumora.h"
#include "PDF/PDFA/PDFACompliance.h"
#include "PDF/PDFDoc.h"
#include "SDF/Obj.h"
#include "SDF/TempFile.h"

namespace flx::PDF::PDFA {
namespace {

constexpr int s_page_count = 1000;

void SaveManual(const UString& path) {
  std::string content = "BT /F 10 Tf 13 TL 72 740 Td\n";
  // Words are set apart by offsets instead of space characters: at 10 points, -333 opens a gap of
  // 3.33 points and 10 closes one of 0.1. The 50 baselines go from 740 down to 103.
  for (int line = 0; line < 50; ++line)
    content += "[(The)-333(qu)10(ick)-333(bro)15(wn)-333(f)30(ox)-333(jumps)-333(o)15(v)15(er)] TJ T*\n";
  content += "ET";
  PDFDoc doc;
  SDF::SDFDoc& objects = doc.GetSDFDoc();
  const Font font = Font::CreateStandardType1Font(objects, Font::e_times_roman);
  for (int i = 0; i < s_page_count; ++i) {
    const Page page = doc.PageCreate();
    page.GetSDFObj()->PutDict("Resources")->PutDict("Font")->Put("F", font.GetSDFObj());
    page.GetSDFObj()->Put("Contents",
                          objects.CreateIndirectStream(
                              {reinterpret_cast<const std::uint8_t*>(content.data()), content.size()}));
    doc.PagePushBack(page);
  }
  objects.Save(path, 0, nullptr, "%PDF-1.4");
}

// The same pages before and after their conversion.
struct Manuals {
  // The temporary path is set before the first name is made, and the plain file must be saved
  // before it can be converted. Later calls of CreateName are expected to give these same names.
  Manuals() {
    Lumora::SetTempPath(UString(u"/tmp"));
    SaveManual(plain.CreateName());
    PDFACompliance(true, plain.CreateName(), nullptr, e_Level2B).Save(archived.CreateName());
  }
  SDF::TempFile plain, archived;
};

// A static local is initialised once even if eight threads arrive together. The files are made on
// the first call, ahead of the timed loops, and kept until the program exits.
Manuals& GetManuals() {
  static Manuals manuals;
  return manuals;
}

// What validating should cost little more than.
void ReadElements(benchmark::State& state) {
  const UString& path = GetManuals().archived.CreateName();
  for (auto _ : state) {
    const PDFDoc doc(path);
    ElementReader reader;
    for (int i = 1; i <= s_page_count; ++i) {
      reader.Begin(doc.GetPage(i));
      while (Element* element = reader.Next()) benchmark::DoNotOptimize(element);
      reader.End();
    }
  }
  state.SetItemsProcessed(state.iterations() * s_page_count);
}
BENCHMARK(ReadElements)->Unit(benchmark::kMillisecond);

void Run(benchmark::State& state, bool convert) {
  const UString& path = (convert ? GetManuals().plain : GetManuals().archived).CreateName();
  for (auto _ : state)
    benchmark::DoNotOptimize(PDFACompliance(convert, path, nullptr, e_Level2B).ErrorCount());
  state.SetItemsProcessed(state.iterations() * s_page_count);
}
// With eight threads, each one validates the whole file through an object of its own.
BENCHMARK_CAPTURE(Run, validate, false)->Unit(benchmark::kMillisecond)->Threads(1)->Threads(8);
BENCHMARK_CAPTURE(Run, convert, true)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx::PDF::PDFA
