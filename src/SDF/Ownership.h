#pragma once
#include "SDF/Obj.h"

// Containers own their direct values, so an object that stands somewhere already can't just be put into
// another one as well.
namespace flx::SDF {

// The indirect object that this is, or whose target it is. Null for objects inside others.
Obj* GetReference(Obj* obj);

// Store a reference where there is one, an object that nobody owns as it is, and a copy of any other. All
// return what was stored. Objects from another document are refused. A value that is there already stays.
Obj* PutValue(Obj& dict, const Name& key, Obj* value);
Obj* InsertValue(Obj& array, std::size_t index, Obj* value);
// Null erases the entry.
void PutOrErase(Obj& dict, const Name& key, Obj* value);

// The element or value as an indirect object, which it becomes if it isn't one: for dictionaries that others
// must refer to. Its address stays. The container must belong to a document.
Obj* MakeElementIndirect(Obj& array, std::size_t index);
Obj* MakeValueIndirect(Obj& dict, const Name& key);

}  // namespace flx::SDF
