#include "SDF/Values.h"

namespace flx::SDF {

bool IsNamed(const Obj* obj, std::string_view name) { return obj && obj->IsName() && obj->GetName() == name; }

UString GetText(const Obj* obj) {
  UString text;
  if (obj && obj->IsString()) obj->GetAsPDFText(text);
  return text;
}

}  // namespace flx::SDF
