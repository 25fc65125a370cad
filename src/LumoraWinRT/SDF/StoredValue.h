#pragma once
#include <memory>

#include <folivex/Runtime/Object.h>

#include "SDF/Obj.h"

namespace folivex::SDF {
class Obj;
}

namespace folivex::Internal {

// What a container of the app's document stores for an object that the app has: a reference to an indirect
// one, or a copy. Fails when there are references to objects of other documents.
flx::SDF::OwnedValue MakeStoredValue(const flx::SDF::Obj& container, flx::SDF::Obj* value);
// The same failure alone, for what the core stores.
void CheckSameDocument(const flx::SDF::Obj& container, flx::SDF::Obj* value);

// For work that goes on while the app changes or drops the object: a copy, which keeps the document that it
// may refer to. Null for null.
std::shared_ptr<const flx::SDF::Obj> KeepCopy(const Ref<SDF::Obj>& obj);

// For an app, an object that no document has.
Ref<SDF::Obj> MakeFreeObj(flx::SDF::OwnedValue value);

// The number, unless files would have 0 in its place.
double CheckNumber(double value);

}  // namespace folivex::Internal
