#include "PDF/Pages/RepairRoot.h"

#include "Common/Exception.h"
#include "SDF/DocImpl.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;
using SDF::SDFDoc;

namespace {

bool IsCatalog(const Obj& obj) {
  return SDF::FindDict(&obj, SDF::e_Pages) && SDF::IsNamed(obj.FindObj(SDF::e_Type), "Catalog");
}

bool HasCatalog(const SDFDoc& doc) {
  if (!SDF::FindUnloaded(*doc.GetTrailer(), SDF::e_Root)) return false;
  // The catalog itself may need a password, or a part of a file that is still to come.
  return doc.GetImpl().IsLocked() || doc.GetImpl().GetDownload() ||
         SDF::FindDict(SDF::FindDict(doc.GetTrailer(), SDF::e_Root), SDF::e_Pages);
}

}  // namespace

std::unique_ptr<SDFDoc> IMPL_FLX_PDFDocRepairRoot(std::unique_ptr<SDFDoc> doc) {
  Obj* const trailer = doc->GetTrailer();
  if (!trailer || HasCatalog(*doc)) return doc;
  const std::size_t size = doc->GetImpl().GetXRefTable().Size();
  for (std::uint32_t obj_num = 1; obj_num < size; ++obj_num) {
    try {
      Obj* const obj = doc->GetImpl().GetXRefTable().FindInUse(obj_num);
      if (!obj || !IsCatalog(*obj)) continue;
      trailer->Put(SDF::e_Root, obj);
      break;
    } catch (const Common::Exception&) {
      // An unreadable object is no catalog.
    }
  }
  return doc;
}

}  // namespace flx::PDF
