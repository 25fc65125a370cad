/*
 * Answers questions about a document by looking up entries in its catalog. The page functions
 * build on the root of the page tree: the page count decides where an iteration begins, and both
 * of its ends come from the same iterator function, where page number 0 stands for the end. The
 * functions for OCGs check the type of each entry on the way and give null for one of the wrong
 * type, so callers needn't check it again.
 */
#include "PDF/Pages/Catalog.h"

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "SDF/DocImpl.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;
using SDF::SDFDoc;

namespace {

Obj* FindInCatalog(const SDFDoc& doc, SDF::StdName key) { return doc.GetRoot()->FindObj(key); }

}  // namespace

Obj* IMPL_FLX_PDFDocGetPageTreeRoot(const SDFDoc& doc) {
  Obj* const root = doc.GetRoot()->Get(SDF::e_Pages).Value();
  FLX_CHECK(root->IsDict(), "The page tree can't be read");
  return root;
}

std::uint32_t IMPL_FLX_PDFDocGetPageCount(const SDFDoc& doc) {
  Obj* const root = IMPL_FLX_PDFDocGetPageTreeRoot(doc);
  // A count that can't be true gives way to the number of pages in an index that doesn't rely on
  // counts. Without such an index the stated count is used after all.
  if (!HasCrediblePageTreeCount(*root)) {
    if (const auto index = doc.GetImpl().GetPageTreeCache().GetIndexWithoutCounts(*root))
      return index->GetPageCount();
  }
  const Obj* const count = root->FindObj(SDF::e_Count);
  // A root without /Count is taken for a single page. PageIterator takes such a root as page 1 if
  // its /Type is Page.
  return count ? Common::SaturatedInteger<std::uint32_t>(count->GetNumber()) : 1;
}

PageIterator IMPL_FLX_PDFDocPageBegin(const SDFDoc& doc) {
  // Without pages the beginning is the same as the end, so a loop over the document doesn't run at
  // all.
  return IMPL_FLX_PDFDocGetPageIterator(doc, IMPL_FLX_PDFDocGetPageCount(doc) == 0 ? 0 : 1);
}

PageIterator IMPL_FLX_PDFDocPageEnd(const SDFDoc& doc) { return IMPL_FLX_PDFDocGetPageIterator(doc, 0); }

PageIterator IMPL_FLX_PDFDocGetPageIterator(const SDFDoc& doc, std::uint32_t page_number) {
  return {IMPL_FLX_PDFDocGetPageTreeRoot(doc), page_number};
}

Obj* IMPL_FLX_PDFDocGetOpenAction(const SDFDoc& doc) { return FindInCatalog(doc, SDF::e_OpenAction); }

bool IMPL_FLX_PDFDocIsTagged(const SDFDoc& doc) {
  const Obj* const info = FindInCatalog(doc, SDF::e_MarkInfo);
  const Obj* const marked = info && info->IsDict() ? info->FindObj(SDF::e_Marked) : nullptr;
  return marked && marked->IsBool() && marked->GetBool();
}

Obj* IMPL_FLX_PDFDocGetStructTreeRoot(const SDFDoc& doc) { return FindInCatalog(doc, SDF::e_StructTreeRoot); }

Obj* IMPL_FLX_PDFDocGetOCGs(const SDFDoc& doc) {
  const Obj* const properties = FindInCatalog(doc, SDF::e_OCProperties);
  Obj* const groups = properties && properties->IsDict() ? properties->FindObj(SDF::e_OCGs) : nullptr;
  return groups && groups->IsArray() ? groups : nullptr;
}

Obj* IMPL_FLX_PDFDocGetOCGConfig(const SDFDoc& doc) {
  const Obj* const properties = FindInCatalog(doc, SDF::e_OCProperties);
  Obj* const config = properties && properties->IsDict() ? properties->FindObj(SDF::e_D) : nullptr;
  return config && config->IsDict() ? config : nullptr;
}

bool IMPL_FLX_PDFDocHasOC(const SDFDoc& doc) {
  const Obj* const groups = IMPL_FLX_PDFDocGetOCGs(doc);
  return groups && groups->Size() > 0 && IMPL_FLX_PDFDocGetOCGConfig(doc);
}

}  // namespace flx::PDF
