#pragma once
#include <cstdint>

#include "PDF/Pages/PageIterator.h"
#include "SDF/SDFDoc.h"

// What a document's catalog says, for code that works on the SDF document.
namespace flx::PDF {

SDF::Obj* IMPL_FLX_PDFDocGetPageTreeRoot(const SDF::SDFDoc& doc);
// What the root of the page tree says, unless that can't be true.
std::uint32_t IMPL_FLX_PDFDocGetPageCount(const SDF::SDFDoc& doc);
PageIterator IMPL_FLX_PDFDocPageBegin(const SDF::SDFDoc& doc);
PageIterator IMPL_FLX_PDFDocPageEnd(const SDF::SDFDoc& doc);
PageIterator IMPL_FLX_PDFDocGetPageIterator(const SDF::SDFDoc& doc, std::uint32_t page_number);

// An action or a destination. Null when there is none, as with the following.
SDF::Obj* IMPL_FLX_PDFDocGetOpenAction(const SDF::SDFDoc& doc);
bool IMPL_FLX_PDFDocIsTagged(const SDF::SDFDoc& doc);
SDF::Obj* IMPL_FLX_PDFDocGetStructTreeRoot(const SDF::SDFDoc& doc);
SDF::Obj* IMPL_FLX_PDFDocGetOCGs(const SDF::SDFDoc& doc);
SDF::Obj* IMPL_FLX_PDFDocGetOCGConfig(const SDF::SDFDoc& doc);
bool IMPL_FLX_PDFDocHasOC(const SDF::SDFDoc& doc);

}  // namespace flx::PDF
