#pragma once
#include <memory>

namespace flx::SDF {
class SDFDoc;
}

namespace flx::PDF {

// Some damaged files keep their catalog but have no trailer that names it, or their page tree but no catalog
// that does. Returns the same document.
std::unique_ptr<SDF::SDFDoc> IMPL_FLX_PDFDocRepairRoot(std::unique_ptr<SDF::SDFDoc> doc);

}  // namespace flx::PDF
