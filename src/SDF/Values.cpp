#include "SDF/Values.h"

#include "Common/Exception.h"
#include "Common/Numbers.h"

namespace flx::SDF {

namespace {

Obj* FindOfType(const Obj* dict, const Name& key, Obj::Type type) {
  Obj* const value = dict && (dict->IsDict() || dict->IsStream()) ? dict->FindObj(key) : nullptr;
  return value && value->GetType() == type ? value : nullptr;
}

}  // namespace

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

std::string GetNameOrText(const Obj* obj) {
  return obj && obj->IsName() ? obj->GetName() : GetText(obj).ConvertToAscii();
}

std::optional<double> AsNumber(const Obj* obj) {
  if (!obj || !obj->IsNumber()) return std::nullopt;
  return obj->GetNumber();
}

Obj* FindDict(const Obj* dict, const Name& key) { return FindOfType(dict, key, Obj::e_dict); }
Obj* FindArray(const Obj* dict, const Name& key) { return FindOfType(dict, key, Obj::e_array); }
Obj* FindStream(const Obj* dict, const Name& key) { return FindOfType(dict, key, Obj::e_stream); }

const Obj* FindUnloaded(const Obj& dict, const Name& key) {
  for (DictIterator entry = dict.DictBegin(); entry != dict.DictEnd(); ++entry)
    if (entry.Key().Compare(key) == 0) return entry.Value();
  return nullptr;
}

}  // namespace flx::SDF
