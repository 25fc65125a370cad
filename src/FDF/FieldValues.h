#pragma once
#include <memory>

#include "PDF/Forms/Field.h"

// What extracting and merging agree on.
namespace flx::FDF {

// Unknown also for a leaf whose type can't be read, as that of a group that lost its fields.
PDF::Field::Type FindType(const PDF::Field& field);
// Signatures and push buttons have none to exchange.
bool HasValueToExchange(PDF::Field::Type type);
// A copy that refers to nothing in its document; a stream becomes a string. Null unless the value is a
// string, a stream, a name, a number or an array of strings.
std::unique_ptr<SDF::Obj> CopyFieldValue(const SDF::Obj& value);

}  // namespace flx::FDF
