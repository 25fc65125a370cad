/*
 * Gives conversions a typed view of their settings, whether the dictionary is made here, lent for
 * writing or lent for reading. Reads go through mp_dict and writes through mp_writable_dict; both
 * point at the same dictionary, except that the second is null in a read-only set.
 */
#include "Convert/SDFOptions.h"

#include "Common/Exception.h"
#include "SDF/Dict.h"

namespace flx::PDF {

// The plain pointers are taken from mp_own_dict, so it has to stay declared before them.
SDFOptionsBase::SDFOptionsBase()
    : mp_own_dict(std::make_unique<SDF::Dict>()),
      mp_dict(mp_own_dict.get()),
      mp_writable_dict(mp_own_dict.get()) {}

SDFOptionsBase::SDFOptionsBase(SDF::Obj* dict) : mp_dict(dict), mp_writable_dict(dict) {}

SDFOptionsBase::SDFOptionsBase(const SDF::Obj* dict) : mp_dict(dict), mp_writable_dict(nullptr) {}

SDFOptionsBase::~SDFOptionsBase() = default;

// A null dictionary that was given for writing fails here too, at the first Put and not at
// construction.
SDF::Obj& SDFOptionsBase::GetWritableDict() {
  FLX_CHECK(mp_writable_dict, "These options can only be read");
  return *mp_writable_dict;
}

SDFOptionsBase& SDFOptionsBase::PutNumber(std::string_view key, double value) {
  GetWritableDict().PutNumber(SDF::Name(key), value);
  return *this;
}

SDFOptionsBase& SDFOptionsBase::PutString(std::string_view key, std::string_view value) {
  GetWritableDict().PutString(SDF::Name(key), value);
  return *this;
}

SDFOptionsBase& SDFOptionsBase::PutBool(std::string_view key, bool value) {
  GetWritableDict().PutBool(SDF::Name(key), value);
  return *this;
}

KeyValuePair SDFOptionsBase::Get(std::string_view key) const {
  KeyValuePair pair;
  pair.m_key = key;
  SDF::Obj* const value = mp_dict ? mp_dict->FindObj(SDF::Name(key)) : nullptr;
  if (!value) return pair;
  switch (value->GetType()) {
    case SDF::Obj::e_bool:
      pair.m_val_type = KeyValuePair::kJsonBool;
      pair.m_bool = value->GetBool();
      break;
    case SDF::Obj::e_number:
      pair.m_val_type = KeyValuePair::kJsonNumber;
      pair.m_number = value->GetNumber();
      break;
    case SDF::Obj::e_string:
      pair.m_val_type = KeyValuePair::kJsonString;
      // Made from pointer and length, so zero bytes within the string don't end it.
      pair.m_string = {reinterpret_cast<const char*>(value->GetBuffer()), value->Size()};
      break;
    case SDF::Obj::e_dict:
      pair.m_val_type = KeyValuePair::kJsonObject;
      // Still the dictionary's own object, not a copy.
      pair.mp_object = value;
      break;
    case SDF::Obj::e_array:
      pair.m_val_type = KeyValuePair::kJsonArray;
      pair.mp_object = value;
      break;
    default:
      break;
  }
  return pair;
}

std::vector<std::string_view> SDFOptionsBase::GetKeys() const {
  std::vector<std::string_view> keys;
  if (!mp_dict) return keys;
  // Lists keys whatever their values are, so it also names those for which Get returns type null.
  for (auto entry = mp_dict->DictBegin(); entry != mp_dict->DictEnd(); ++entry)
    keys.emplace_back(entry.Key().GetName());
  return keys;
}

}  // namespace flx::PDF
