// Redraws, resizes and flattens the annotations of a document's first pages.
#include "PDF/Annots/Flatten.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/PDFDoc.h"
#include "StreamInput.h"

using flx::PDF::Annot;

namespace {

// An exception ends the work on this annotation only, so the caller goes on to the next one and
// still flattens the page.
void Edit(Annot annot) {
  try {
    annot.RefreshAppearance();
    annot.Resize({10, 10, 60, 30});
    annot.RefreshAppearance();
  } catch (const flx::Common::Exception&) {
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  try {
    const flx::PDF::PDFDoc doc({data, size});
    int pages_left = 2;
    for (auto page = doc.GetPageIterator(); page != doc.PageEnd() && pages_left-- > 0; ++page) {
      // The two lowest bits of the size pick the steps before flattening: 5 edits the annotations,
      // 6 makes a form of the page, 7 does both and 4 neither.
      for (std::size_t i = 0; size & 1 && i < page->GetNumAnnots(); ++i) Edit(Annot(page->GetAnnot(i)));
      if (size & 2) flx::PDF::ElementBuilder().CreateForm(*page);
      flx::PDF::Annots::FlattenAnnotations(*page, [](const Annot&) { return true; });
    }
  } catch (const flx::Common::Exception&) {
  }
  return 0;
}
