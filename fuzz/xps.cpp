// Reads a package, or a page when the input is no archive, and writes its elements again.
#include <memory>

#include "XPS/DocumentStructure.h"
#include "XPS/Elements/Element.h"
#include "XPS/FixedDocumentSequence.h"
#include "XPS/FixedPage.h"
#include "XPS/PackageWriterContext.h"
#include "XPS/XPSTestTools.h"

namespace {

// One context serves all pages, so what it gathers from one page is there for the next.
void Rewrite(flx::xps::Package& package) {
  flx::xps::PackageWriterContext context;
  int pages_left = 3;
  for (const auto& content : package.GetPageContents()) {
    // Tested before it is lowered: 3, 2 and 1 let a page through, and the fourth page ends the
    // loop.
    if (pages_left-- == 0) break;
    flx::xps::FixedPageReader reader(package, content);
    flx::xps::Written([&](auto& output) {
      reader.GetPage().Write(context, output);
      while (const auto* const element = reader.GetNextSkippingErrors()) element->Write(context, output);
    });
  }
  package.GetOutline();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  try {
    // The mark of a ZIP archive. The size is tested first, so that short inputs aren't read past
    // their end.
    if (size > 2 && data[0] == 'P' && data[1] == 'K') {
      flx::xps::Package package(std::make_unique<flx::Filters::ExtBufInputFilter>(std::span(data, size)));
      Rewrite(package);
    } else {
      // A complete package of one page, whose last part is then replaced by the input.
      auto parts = flx::xps::OnePage({});
      parts.back().data.assign(data, data + size);
      flx::xps::TestPackage package(parts);
      Rewrite(*package);
    }
  } catch (const flx::Common::Exception&) {
  }
  return 0;
}
