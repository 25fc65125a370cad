#pragma once
#include <cstdint>
#include <optional>
#include <string_view>

#include "Common/Text/UString.h"
#include "SDF/Obj.h"

// For objects that may be missing, or of another type than they should. All take null.
namespace flx::SDF {

// False also for an indirect object that was freed.
inline bool Exists(const Obj* obj) { return obj && !(obj->IsIndirect() && obj->IsFree()); }
// Throws for null, so that a handle on nothing is an error and no crash.
Obj& Require(Obj* obj);
const Obj& Require(const Obj* obj);
bool IsNamed(const Obj* obj, std::string_view name);
// The nearest integer towards 0, or the largest there is. Throws unless it is a number.
std::int32_t GetInteger(const Obj* number);
// Empty unless it is a string.
UString GetText(const Obj* obj);
// A name, or in ASCII the string that some programs write in its place. Otherwise empty.
std::string GetNameOrText(const Obj* obj);
// None unless it is a number.
std::optional<double> AsNumber(const Obj* obj);
// The entry of a dictionary or stream; null unless it is of that kind.
Obj* FindDict(const Obj* dict, const Name& key);
Obj* FindArray(const Obj* dict, const Name& key);
Obj* FindStream(const Obj* dict, const Name& key);
// The value as it stands in the dictionary, which isn't null. FindObj would load a reference to see whether
// it leads to null.
const Obj* FindUnloaded(const Obj& dict, const Name& key);

// Of two streams, once decoded.
bool HaveEqualData(const Obj* a, const Obj* b);

}  // namespace flx::SDF
