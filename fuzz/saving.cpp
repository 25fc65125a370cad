// Saves a document and opens the result, which must be whole.
#include <cstdlib>

#include "PDF/PDFDoc.h"
#include "StreamInput.h"

using flx::PDF::PDFDoc;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* input, std::size_t size) {
  constexpr std::uint32_t kinds[] = {0, flx::SDF::SaveNoObjectStreams, flx::SDF::SaveRemoveUnused,
                                     flx::SDF::SaveIncremental, flx::SDF::SaveLinearized};
  std::span<const std::uint8_t> saved;
  std::uint32_t page_count = 0;
  // Keeps the saved bytes.
  std::unique_ptr<PDFDoc> doc;
  try {
    doc = std::make_unique<PDFDoc>(std::span<const std::uint8_t>(input, size));
    page_count = doc->GetPageCount();
    doc->GetSDFDoc().GetTrailer()->SetModified(true);
    saved = doc->GetSDFDoc().Save(kinds[input[size - 1] % std::size(kinds)], nullptr, "%PDF-1.7");
  } catch (const flx::Common::Exception&) {
    return 0;
  }
  // Whatever this throws is a fault of the file that was written.
  const PDFDoc again(saved);
  if (again.GetPageCount() != page_count || again.GetSDFDoc().GetImpl().GetFileStructure().repaired)
    std::abort();
  return 0;
}
