// The command optimize: makes a document smaller, with the default settings.
#include <cstdio>

#include "Commands.h"
#include "PDF/Edit/Optimize/Optimizer.h"
#include "SDF/DocImpl.h"
#include "SDF/SDFDoc.h"

void Optimize(const Arguments& arguments) {
  flx::PDF::PDFDoc doc = Open(arguments.operands[0], arguments);
  const flx::SDF::DocImpl& file = doc.GetSDFDoc().GetImpl();
  const std::uintmax_t old_size = file.GetFileSize();
  flx::PDF::Optimizer().Optimize(doc);
  SaveTo(arguments.operands[1], doc, flx::SDF::SaveRemoveUnused);
  // The document now reads from what was saved.
  std::printf("before: %ju bytes\nafter: %ju bytes\n", old_size, std::uintmax_t{file.GetFileSize()});
}
