// The command optimize: makes a document smaller, with the default settings.
#include <algorithm>
#include <cstdio>
#include <filesystem>

#include "Commands.h"
#include "PDF/Edit/Optimize/Optimizer.h"
#include "SDF/SDFDoc.h"
#include "SDF/TempFile.h"

namespace fs = std::filesystem;

void Optimize(const Arguments& arguments) {
  const std::string& input = arguments.operands[0];
  InputGuard guard(input);
  flx::PDF::PDFDoc doc = Open(input, arguments);
  const std::uintmax_t old_size = fs::file_size(input);
  // In a scan, letters mustn't become others, nor thin lines vanish.
  flx::PDF::Optimizer::MonoImageSettings scans;
  scans.m_compression_mode = scans.e_lossless_jbig2;
  flx::PDF::Optimizer().Optimize(doc, {}, {}, scans);
  flx::SDF::TempFile optimized;
  optimized.OpenTempFile();  // nobody else may read it
  const std::string path = optimized.CreateName().ConvertToUtf8();
  SaveTo(path, doc, flx::SDF::SaveRemoveUnused, arguments.operands[1]);
  const std::uintmax_t new_size = std::min(fs::file_size(path), old_size);
  guard.CheckOutput(arguments.operands[1]);
  CopyTo(arguments.operands[1], new_size == old_size ? input : path);
  if (new_size == old_size) std::fputs("The document is as small as it gets, and was only copied.\n", stderr);
  std::printf("before: %ju bytes\nafter: %ju bytes\n", old_size, new_size);
}
