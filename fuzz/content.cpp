// Reads the input as content, extracts its text, and writes it back.
#include "ContentDoc.h"
#include "PDF/Content/ContentWalk.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Content/Write/ElementWriter.h"
#include "PDF/Edit/UnusedResourceRemover.h"
#include "PDF/OCG/Context.h"
#include "PDF/Text/Extract/TextExtractor.h"

using namespace flx::PDF;

namespace {

// Writes the page's elements back to the page they are read from. An element that the writer
// refuses is left out and the rest still follow, but an exception from the begin or end calls goes
// on to the caller.
void Rewrite(ElementReader& reader, const Page& page, ElementWriter::ContentPlacement placement) {
  ElementWriter writer;
  writer.Begin(page, placement, false, false);
  reader.Begin(page);
  while (Element* const element = NextSkippingErrors(reader)) {
    try {
      writer.WriteElement(element);
    } catch (const flx::Common::Exception&) {
    }
  }
  reader.End();
  writer.End();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* input, std::size_t size) {
  ElementReader reader;
  PDFDoc doc = MakeContentDoc(input, size);
  OCG::Context context{OCG::Config(IMPL_FLX_PDFDocGetOCGConfig(doc.GetSDFDoc()))};
  reader.Begin(doc.GetPage(1), &context);
  ContentWalk(reader, 500, [](const flx::Common::Exception&) {}).ReadLevel();

  TextExtractor extractor;
  // The size of the input picks the options, so the same input takes the same way each time: 36
  // bytes give right to left, 4 for the extractor, 4 for the XML and e_replace.
  extractor.SetRightToLeft(size % 3 == 0);
  try {
    extractor.Begin(doc.GetPage(1), nullptr, size % 32);
  } catch (const flx::Common::Exception&) {
    return 0;
  }
  flx::UString text;
  extractor.GetAsText(text);
  extractor.GetAsXML(text, size % 16);
  RemoveUnusedResources(doc);
  Rewrite(reader, doc.GetPage(1), size % 2 == 0 ? ElementWriter::e_replace : ElementWriter::e_over);
  return 0;
}
