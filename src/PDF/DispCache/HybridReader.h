#pragma once
#include <memory>

#include "PDF/DispCache/DispListReader.h"

namespace flx::PDF {
class PDFDoc;

// Reads a page through the display cache while a view shows its document. Otherwise, and when it begins at a
// stream, it is the content reader, and makes no cache, thread or file.
class HybridReader : public DispListReader {
public:
  HybridReader() : DispListReader(/*defers_short_pages=*/true) {}

  void Begin(const Page& page, OCG::Context* context = nullptr) override;
  void Begin(SDF::Obj* content_stream, SDF::Obj* resources = nullptr, OCG::Context* context = nullptr,
             bool ignore_matrix = false) override;
};

// The best reader for a document whose pages are drawn again and again.
std::unique_ptr<IPDFElementReader> CreateViewElementReader(PDFDoc& doc);

}  // namespace flx::PDF
