// Converts a picture of either kind of metafile.
#include "Common/Exception.h"
#include "EMF2PDF/EMF2PDF.h"
#include "PDF/PDFDoc.h"

// Draws onto a page of 612 by 792 points. Exceptions of the library are an expected answer to a
// broken picture; anything else that is thrown ends the run.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  try {
    flx::PDF::PDFDoc doc;
    const flx::PDF::Page page = doc.PageCreate(flx::PDF::Rect(0, 0, 612, 792));
    flx::PDF::EMF::EMF2PDF converter(doc.GetSDFDoc());
    flx::PDF::EMF::EMFConvertParams params;
    converter.Convert(page, {data, size}, params);
  } catch (const flx::Common::Exception&) {
  }
  return 0;
}
