#pragma once
#include "SDF/Obj.h"

namespace folivex::Internal {

// What a container of the app's document stores for an object that the app has: a reference to an indirect
// one, or a copy. Fails when there are references to objects of other documents.
flx::SDF::OwnedValue MakeStoredValue(const flx::SDF::Obj& container, flx::SDF::Obj* value);

}  // namespace folivex::Internal
