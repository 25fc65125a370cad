#include "PDF/Pages/RepairRoot.h"

#include "Common/Exception.h"
#include "SDF/DocImpl.h"
#include "SDF/Read/ObjParser.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;
using SDF::SDFDoc;

namespace {

bool IsCatalog(const Obj& obj) {
  if (!obj.IsDict()) return false;
  const Obj* const pages = obj.FindObj(SDF::e_Pages);
  return SDF::IsNamed(obj.FindObj(SDF::e_Type), "Catalog") && pages && pages->IsDict();
}

}  // namespace

std::unique_ptr<SDFDoc> IMPL_FLX_PDFDocRepairRoot(std::unique_ptr<SDFDoc> doc) {
  Obj* const trailer = doc->GetTrailer();
  // The catalog itself may need a password.
  if (!trailer || SDF::FindUnloaded(*trailer, SDF::e_Root)) return doc;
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
