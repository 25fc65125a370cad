// Checks and repairs the metadata of a document whose XMP packet is the input. The repair must pass.
#include <cstdlib>

#include "Filters/Filter.h"
#include "PDF/PDFA/PDFACheckContext.h"
#include "PDF/PDFA/XMP/XMPMetadata.h"
#include "SDF/DocImpl.h"
#include "SDF/PDFAComplianceImpl.h"
#include "SDF/SDFDoc.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* input, std::size_t size) {
  using namespace flx::PDF::PDFA;
  flx::SDF::SDFDoc doc;
  doc.GetImpl().EnableDiskCaching(false);
  flx::SDF::Obj* const catalog = doc.CreateIndirectDict();
  doc.GetTrailer()->Put("Root", catalog);
  catalog->Put("Metadata", doc.CreateIndirectStream({input, size}));

  PDFACheckContext context(doc, {.level = e_Level1B, .convert = true});
  CheckMetadata(context);
  context.GetSink().ClearRecent();
  CheckMetadata(context);
  if (context.GetSink().AnyRecent()) std::abort();
  return 0;
}
