#pragma once
#include <memory>
#include <string_view>
#include <vector>

#include "Common/Options/KeyValuePair.h"
#include "SDF/Obj.h"

namespace flx::PDF {

// The settings of a conversion, as the entries of an SDF dictionary.
class SDFOptionsBase {
public:
  // A new, empty set.
  SDFOptionsBase();
  // Works on the caller's dictionary, which outlives the set.
  explicit SDFOptionsBase(SDF::Obj* dict);
  // The same, only to read it. Null is an empty set.
  explicit SDFOptionsBase(const SDF::Obj* dict);
  ~SDFOptionsBase();

  SDFOptionsBase& PutNumber(std::string_view key, double value);
  SDFOptionsBase& PutString(std::string_view key, std::string_view value);
  SDFOptionsBase& PutBool(std::string_view key, bool value);

  // Of type null when there is no such key, or a name or a stream under it. Valid as long as the key and the
  // dictionary's value are.
  KeyValuePair Get(std::string_view key) const;
  std::vector<std::string_view> GetKeys() const;
  const SDF::Obj* GetDict() const { return mp_dict; }

private:
  SDF::Obj& GetWritableDict();

  std::unique_ptr<SDF::Obj> mp_own_dict;
  const SDF::Obj* mp_dict;
  // Null when the set may only be read.
  SDF::Obj* mp_writable_dict;
};

}  // namespace flx::PDF
