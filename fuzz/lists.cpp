// Reads the input as content, from its streams and twice from display lists, and stops when these differ.
#include <cstdlib>

#include "ContentDoc.h"
#include "PDF/DispCache/DispListReader.h"
#include "PDF/DispCache/Transcript.h"
#include "PDF/OCG/Context.h"

using namespace flx::PDF;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* input, std::size_t size) {
  // Some lists find no room after their first chunk.
  const std::uint64_t max_size = size % 4 == 0 ? 6000 : 1 << 20;
  flx::SDF::DocCacheSet::SetDefaultSettings({.max_size = max_size, .use_disk = false, .chunk_size = 4096});
  PDFDoc doc = MakeContentDoc(input, size);
  OCG::Context context{OCG::Config(IMPL_FLX_PDFDocGetOCGConfig(doc.GetSDFDoc()))};
  const auto read = [&](IPDFElementReader&& reader) {
    return Transcript::Make(reader, doc.GetPage(1), &context, 500);
  };
  const Transcript::Lines expected = read(ElementReaderImpl());
  // The first reader starts the worker.
  const bool is_first_same = read(DispListReader()) == expected;
  doc.GetSDFDoc().GetImpl().CreateTempCache().WaitForWorkers();
  if (!is_first_same || read(DispListReader()) != expected) std::abort();
  return 0;
}
