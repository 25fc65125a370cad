#include "SDF/Values.h"

#include "SDF/Obj.h"

namespace flx::SDF {

bool Exists(const Obj* obj) { return obj && !(obj->IsIndirect() && obj->IsFree()); }

bool IsNamed(const Obj* obj, std::string_view name) { return obj && obj->IsName() && obj->GetName() == name; }

UString GetText(const Obj* obj) {
  UString text;
  if (obj && obj->IsString()) obj->GetAsPDFText(text);
  return text;
}

}  // namespace flx::SDF
