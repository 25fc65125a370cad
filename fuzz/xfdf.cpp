// Reads XFDF, carries out its commands on the result, and writes that: what is written must be readable.
#include "Common/Bytes.h"
#include "Common/Exception.h"
#include "FDF/FormData.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "PDF/PDFDoc.h"

using flx::FDF::FDFDoc;
using flx::Filters::ExtBufInputFilter;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* input, std::size_t size) {
  std::string written;
  try {
    // The same bytes serve twice, as the data and then as the commands on them.
    FDFDoc data = FDFDoc::CreateFromXFDF(std::make_unique<ExtBufInputFilter>(std::span(input, size)));
    ExtBufInputFilter commands({input, size});
    data.MergeXFDF(commands, flx::UString(u"a"));

    flx::PDF::PDFDoc doc;
    doc.PagePushBack(doc.PageCreate());
    // Gives the merge fields to meet: a plain name, and a dotted one that makes a child c below a
    // parent b.
    doc.FieldCreate(flx::UString(u"a"), flx::PDF::Field::e_text);
    doc.FieldCreate(flx::UString(u"b.c"), flx::PDF::Field::e_check);
    doc.FDFMerge(data);
    written = data.SaveAsXFDF();
  } catch (const flx::Common::Exception&) {
    // Up to here an exception is the fault of the input.
    return 0;
  }
  // Outside the try, so that an exception over our own output ends the run.
  FDFDoc::CreateFromXFDF(std::make_unique<ExtBufInputFilter>(flx::Common::AsBytes(written)));
  return 0;
}
