/*
 * Decides at each Begin whether a page is replayed from the display cache or read straight from
 * its content, and picks the matching reader for a document.
 */
#include "PDF/DispCache/HybridReader.h"

#include "PDF/Content/Read/ElementReader.h"
#include "PDF/PDFDoc.h"
#include "SDF/DocImpl.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF {

namespace {

bool IsCacheUsable(SDF::SDFDoc* doc) { return doc && doc->GetImpl().GetCacheSet().IsDispCacheUsable(); }

}  // namespace

void HybridReader::Begin(const Page& page, OCG::Context* context) {
  if (page.IsValid() && IsCacheUsable(page.GetSDFObj()->GetDoc()))
    return DispListReader::Begin(page, context);
  // An earlier Begin may have left a cached page behind, so that goes first; the qualified call
  // then bypasses the cached Begin.
  ForgetPage();
  ElementReaderImpl::Begin(page, context);
}

void HybridReader::Begin(SDF::Obj* content_stream, SDF::Obj* resources, OCG::Context* context,
                         bool ignore_matrix) {
  ForgetPage();
  ElementReaderImpl::Begin(content_stream, resources, context, ignore_matrix);
}

std::unique_ptr<IPDFElementReader> CreateViewElementReader(PDFDoc& doc) {
  return IsCacheUsable(&doc.GetSDFDoc()) ? std::make_unique<HybridReader>() : CreateElementReader();
}

}  // namespace flx::PDF
