// Converts a package, or a page when the input is no archive, to PDF.
#include "PDF/PDFDoc.h"
#include "XPS/XPSTestTools.h"
#include "XPS2PDF/XPS2PDFConverter.h"

// The document is made before the converter, which writes into it, and is dropped unsaved.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  try {
    flx::PDF::PDFDoc doc;
    flx::XPS2PDFConverter converter(doc.GetSDFDoc());
    if (size > 2 && data[0] == 'P' && data[1] == 'K') {
      flx::xps::Package package(std::make_unique<flx::Filters::ExtBufInputFilter>(std::span(data, size)));
      converter.ConvertPackage(package);
    } else {
      // Wraps the input in a package by replacing the data of its last part, so both kinds of
      // input take the same way through the converter.
      auto parts = flx::xps::OnePage({});
      parts.back().data.assign(data, data + size);
      flx::xps::TestPackage package(parts);
      converter.ConvertPackage(*package);
    }
  } catch (const flx::Common::Exception&) {
  }
  return 0;
}
