#include <cstdio>
#include "Common/Exception.h"
#include "Common/UString.h"
#include "PDF/PDFDoc.h"
int main(int argc, char** argv) {
  if (argc < 3) return 2;
  try {
    flx::PDF::PDFDoc doc{flx::UString(argv[2], -1, flx::UString::e_utf8)};
    std::printf("pages: %u\n", doc.GetPageCount());
    return 0;
  } catch (const flx::Common::Exception& e) {
    std::fprintf(stderr, "%s\n", e.what());
    return 1;
  }
}
