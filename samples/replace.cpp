// The command replace: fills a marker on all pages.
#include <cstdio>

#include "Commands.h"
#include "PDF/Edit/Replace/ContentReplacer.h"
#include "SDF/SDFDoc.h"

using flx::UString;

// Puts operand 3 in the place of the marker in operand 2. The count goes to standard output,
// remarks to the error stream. A document without the marker is saved all the same, with a count
// of 0 and a warning.
void Replace(const Arguments& arguments) {
  flx::PDF::PDFDoc doc = Open(arguments.operands[0], arguments);
  flx::PDF::ContentReplacer replacer;
  replacer.AddMarker(UString(arguments.operands[2], UString::e_utf8),
                     UString(arguments.operands[3], UString::e_utf8));
  std::size_t count = 0;
  for (auto page = doc.GetPageIterator(); page != doc.PageEnd(); ++page) count += replacer.Process(*page);
  WarnOfMissingCharacters(doc);
  SaveTo(arguments.operands[1], doc, flx::SDF::SaveRemoveUnused);
  // Asked after the loop, so that it covers all pages.
  if (replacer.CountOverfullLines() > 0)
    std::fprintf(stderr, "Lines that run over other text or the edge of their page: %zu\n",
                 replacer.CountOverfullLines());
  if (count == 0) std::fprintf(stderr, "[%s] is on no page\n", arguments.operands[2].c_str());
  std::printf("%zu\n", count);
}
