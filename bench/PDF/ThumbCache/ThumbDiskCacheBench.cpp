/*
 * Times finding 1000 thumbnails in a disk cache that another process has filled. The parent makes
 * a temporary folder, points the persistent cache at it and forks. The child saves a document
 * there and stores a thumbnail for each page. Once it has exited, the parent opens the document
 * and looks up every page with a cache object of its own.
 */
#include <cstdlib>
#include <filesystem>
#include <vector>

#include <benchmark/benchmark.h>
#include <sys/wait.h>
#include <unistd.h>

#include "PDF/Lumora.h"
#include "PDF/PDFDoc.h"
#include "PDF/ThumbCache/ThumbDiskCache.h"

namespace {

using namespace flx;

constexpr std::uint32_t s_page_count = 1000, s_width = 193, s_height = 250;

void Configure(Common::ThumbDiskCache& cache) { cache.Configure(true, 200 << 20, 0.4, s_height); }

void StoreThumbnails(const UString& path) {
  // Lines of grey specks on white, like text.
  std::vector<std::uint32_t> pixels(s_width * s_height, 0xFFFFFFFF);
  for (std::size_t i = 0; i < pixels.size(); ++i)
    if (i / s_width % 8 == 0 && std::rand() % 2) pixels[i] = 0xFF000000 + 0x111111 * (std::rand() % 16);
  // Points at the memory of pixels, which must last until the final PutThumb.
  const Common::CachedBitmap thumb = {reinterpret_cast<std::uint8_t*>(pixels.data()),
                                      s_width,
                                      s_height,
                                      s_width * 4,
                                      4,
                                      pixels.size() * 4,
                                      false,
                                      nullptr,
                                      0};

  PDF::PDFDoc doc;
  for (std::uint32_t i = 0; i < s_page_count; ++i) doc.PagePushBack(doc.PageCreate());
  doc.GetSDFDoc().Save(path, 0, nullptr, "%PDF-1.7");
  Common::ThumbDiskCache cache;
  Configure(cache);
  for (auto page = doc.GetPageIterator(); page != doc.PageEnd(); ++page)
    cache.PutThumb(page->GetSDFObj(), thumb);
  cache.ReleaseDocuments();
}

// Another process stored them. The time includes opening the store and recognising the file.
void FindThumbnails(benchmark::State& state) {
  std::string folder = std::filesystem::temp_directory_path() / "lumora-bench-XXXXXX";
  // Replaces the six X's in place, so folder then holds the real name.
  if (!mkdtemp(folder.data())) return state.SkipWithError("no folder");
  Lumora::SetPersistentCachePath(UString(folder, UString::e_utf8));
  const UString path(folder + "/pages.pdf", UString::e_utf8);
  // Forked after the cache path is set, so the child inherits it, and before this process opens a
  // cache of its own.
  const pid_t writer = fork();
  if (writer == 0) {
    StoreThumbnails(path);
    // Ends the child here, without exit handlers or a second flush of inherited output buffers,
    // and keeps it out of the benchmark loop.
    _exit(0);
  }
  // The document can't be opened until the child has written it.
  waitpid(writer, nullptr, 0);

  const PDF::PDFDoc doc(path);
  Common::ThumbDiskCache cache;
  for (auto _ : state) {
    Configure(cache);
    for (auto page = doc.GetPageIterator(); page != doc.PageEnd(); ++page)
      if (!cache.GetThumb(page->GetSDFObj()).pixels) state.SkipWithError("a thumbnail is missing");
    cache.ReleaseDocuments();
  }
  state.SetItemsProcessed(state.iterations() * s_page_count);
  // Reset the cache before the folder beneath it is deleted.
  cache.Reset();
  std::filesystem::remove_all(folder);
}
// A single iteration per repetition, each with a new folder and child, so that no lookup profits
// from an earlier pass.
BENCHMARK(FindThumbnails)->Iterations(1)->Repetitions(5)->Unit(benchmark::kMillisecond);

}  // namespace
