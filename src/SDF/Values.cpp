#include "SDF/Values.h"

#include "Common/Exception.h"
#include "Common/Numbers.h"

namespace flx::SDF {

Obj& Require(Obj* obj) {
  FLX_CHECK(obj, "Operation on invalid object");
  return *obj;
}

const Obj& Require(const Obj* obj) { return Require(const_cast<Obj*>(obj)); }

bool IsNamed(const Obj* obj, std::string_view name) { return obj && obj->IsName() && obj->GetName() == name; }

std::int32_t GetInteger(const Obj* number) {
  return Common::SaturatedInteger<std::int32_t>(Require(number).GetNumber());
}

UString GetText(const Obj* obj) {
  UString text;
  if (obj && obj->IsString()) obj->GetAsPDFText(text);
  return text;
}

}  // namespace flx::SDF
