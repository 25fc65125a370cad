/*
 * Times how documents are written: a full rewrite of many small objects, an incremental update of
 * a large file, and a rewrite of large streams with and without encryption. Two source files are
 * generated on first use and kept in a temporary folder that lives as long as the program.
 * FullSave and SaveImages open their source anew in each iteration, change the catalog and save
 * under another name, so opening is part of their time.
 */
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "Common/Text/UString.h"
#include "Filters/Codecs/Flate.h"
#include "PDF/PDFDoc.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"
#include "SDF/Security/DefaultSecurityHandler.h"

namespace flx::SDF {
namespace {

constexpr const char* header = "%PDF-1.7";
constexpr int s_page_count = 5000, s_annots_per_page = 40;
constexpr std::size_t s_image_size = 1 << 23, s_image_count = 64;

// The files of all benchmarks, removed at the end.
class Folder {
public:
  Folder() {
    std::string name = std::filesystem::temp_directory_path() / "lumora-bench-XXXXXX";
    // The call replaces the Xs in the string itself, which is why it gets the writable buffer.
    // Without a folder no benchmark could run, so failure ends the program.
    if (!mkdtemp(name.data())) std::abort();
    m_path = name;
  }
  ~Folder() { std::filesystem::remove_all(m_path); }
  UString Path(const char* name) const { return UString(m_path + "/" + name, UString::e_utf8); }

private:
  std::string m_path;
};
// As a static object it is destroyed when the program exits normally, and the files go with it.
const Folder s_folder;

Obj* AddPage(SDFDoc& doc) {
  Obj* const pages = doc.GetRoot()->FindObj(e_Pages);
  Obj* const page = pages->FindObj(e_Kids)->PushBack(doc.CreateIndirectDict());
  // The count is taken from the array after the page is added, so the two agree after each call.
  pages->PutNumber(e_Count, static_cast<double>(pages->FindObj(e_Kids)->Size()));
  page->PutName(e_Type, e_Page);
  page->Put(e_Parent, pages);
  page->PutRect(e_MediaBox, 0, 0, 595, 842);
  return page;
}

// 210,000 objects: text and links.
const UString& PagesFile() {
  // The static variable runs the lambda on the first call only. FullSave makes that call before
  // its loop, which keeps the generation out of the timing.
  static const UString path = [] {
    const std::unique_ptr<SDFDoc> doc = PDF::IMPL_FLX_PDFDocCreate();
    std::uint32_t noise = 1;
    for (int i = 0; i < s_page_count; ++i) {
      Obj* const page = AddPage(*doc);
      std::vector<std::uint8_t> text(4000);
      for (std::uint8_t& byte : text) {
        // The unsigned arithmetic wraps round, giving the same sequence in each run. The top four
        // bits select one of 16 letters, a to p, so the text doesn't shrink to almost nothing when
        // compressed.
        noise = noise * 1664525 + 1013904223;
        byte = static_cast<std::uint8_t>('a' + (noise >> 28));
      }
      page->Put(e_Contents, doc->CreateIndirectStream(text, std::make_unique<Filters::FlateEncode>(nullptr)));
      Obj* const annots = page->PutArray(e_Annots);
      // A page, its content and 40 links are 42 objects, and 5000 pages make 210,000. The actions
      // lie directly in their links and add none.
      for (int k = 0; k < s_annots_per_page; ++k) {
        Obj* const link = annots->PushBack(doc->CreateIndirectDict());
        link->PutName(e_Type, e_Annot);
        link->PutName(e_Subtype, e_Link);
        link->PutRect(e_Rect, 50, 20 + k, 90, 30 + k);
        Obj* const action = link->PutDict(e_A);
        action->PutName(e_S, e_URI);
        action->PutString(e_URI, "http://example.com/" + std::to_string(i) + "/" + std::to_string(k));
      }
    }
    const UString file = s_folder.Path("pages.pdf");
    doc->Save(file, SaveNoObjectStreams, nullptr, header);
    return file;
  }();
  return path;
}

// 512 MB of images.
const UString& ImagesFile() {
  static const UString path = [] {
    const std::unique_ptr<SDFDoc> doc = PDF::IMPL_FLX_PDFDocCreate();
    std::vector<std::uint8_t> image(s_image_size);
    for (std::size_t i = 0; i < image.size(); ++i) image[i] = static_cast<std::uint8_t>(i * i >> 7);
    // Each stream has 8 MB and is stored without a filter, so saving has to move all 64 of them.
    for (std::size_t i = 0; i < s_image_count; ++i)
      AddPage(*doc)->Put(e_Contents, doc->CreateIndirectStream(image));
    const UString file = s_folder.Path("images.pdf");
    doc->Save(file, SaveNoObjectStreams, nullptr, header);
    return file;
  }();
  return path;
}

// Opens the file, as a program that rewrites files does.
void FullSave(benchmark::State& state) {
  const UString& source = PagesFile();
  for (auto _ : state) {
    SDFDoc doc(source);
    doc.GetRoot()->PutBool("Changed", true);
    doc.Save(s_folder.Path("saved.pdf"), static_cast<std::uint32_t>(state.range(0)), nullptr, header);
  }
  // This kind of counter is multiplied by the iterations and divided by the time, which gives
  // pages per second.
  state.counters["pages"] =
      benchmark::Counter(static_cast<double>(s_page_count), benchmark::Counter::kIsIterationInvariantRate);
}
BENCHMARK(FullSave)
    ->ArgName("flags")
    ->Arg(0)
    ->Arg(SaveNoObjectStreams)
    ->Arg(SaveRemoveUnused)
    ->Unit(benchmark::kMillisecond);

void UpdateInPlace(benchmark::State& state) {
  // The document is opened once and saved again and again to the path it came from. Each update
  // therefore follows the previous one in the same file.
  SDFDoc doc(ImagesFile());
  int value = 0;
  for (auto _ : state) {
    // The value rises with each iteration, so no two updates are alike.
    doc.GetRoot()->PutNumber("Changed", ++value);
    doc.Save(ImagesFile(), SaveIncremental, nullptr, header);
  }
}
BENCHMARK(UpdateInPlace)->Unit(benchmark::kMillisecond);

void SaveImages(benchmark::State& state) {
  for (auto _ : state) {
    SDFDoc doc(ImagesFile());
    doc.GetRoot()->PutBool("Changed", true);
    // A revision of 0 stands for a save without encryption, the baseline for the run with revision
    // 6.
    if (state.range(0) != 0) {
      auto handler = std::make_unique<DefaultSecurityHandler>(128, 2, "Standard");
      handler->SetRevision(static_cast<std::uint32_t>(state.range(0)));
      doc.SetSecurityHandler(std::move(handler));
    }
    doc.Save(s_folder.Path("saved.pdf"), 0, nullptr, header);
  }
  state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(s_image_size * s_image_count));
}
BENCHMARK(SaveImages)->ArgName("revision")->Arg(0)->Arg(6)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx::SDF
