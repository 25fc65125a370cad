/*
 * Puts values into dictionaries and arrays so that no direct object ends up with two owners.
 * StoreValue chooses what goes in, a reference, the value itself or a clone, and the caller's
 * lambda does the storing. What is returned is the object now in the container, which need not be
 * the one passed in.
 */
#include "SDF/Ownership.h"

#include "Common/Exception.h"
#include "SDF/Array.h"
#include "SDF/Dict.h"
#include "SDF/Indirect.h"
#include "SDF/Stream.h"

namespace flx::SDF {

Obj* GetReference(Obj* obj) {
  if (!obj || obj->IsIndirect()) return obj;
  Indirect* const owner = obj->GetOwner();
  return owner && owner->GetTarget() == obj ? owner : nullptr;
}

namespace {

template <class Store>
Obj* StoreValue(const Obj& container, Obj* value, const Store& store) {
  const SDFDoc* const value_doc = value->GetDoc();
  const SDFDoc* const this_doc = value_doc ? container.GetDoc() : nullptr;
  // Checked only when both sides belong to a document; a value without one may go anywhere.
  if (this_doc) FLX_CHECK(this_doc == value_doc, "Objects cannot belong to different documents");
  Obj* const reference = GetReference(value);
  if (reference || !value->GetOwner()) {
    Obj* const stored = reference ? reference : value;
    store(stored);
    return stored;
  }
  // The copy is released only after the store succeeded, so it is freed if that throws.
  OwnedValue copy(value->Clone());
  store(copy.get());
  return copy.release();
}

}  // namespace

Obj* PutValue(Obj& dict, const Name& key, Obj* value) {
  // Without this a direct value put back under its own key would count as owned and be replaced by
  // a clone.
  if ((dict.IsDict() || dict.IsStream()) && dict.FindObj(key) == value) return value;
  return StoreValue(dict, value, [&](Obj* stored) { dict.Put(key, stored); });
}

Obj* InsertValue(Obj& array, std::size_t index, Obj* value) {
  return StoreValue(array, value, [&](Obj* stored) { array.Insert(index, stored); });
}

void PutOrErase(Obj& dict, const Name& key, Obj* value) {
  if (!value) return dict.Erase(key);
  PutValue(dict, key, value);
}

Obj* MakeElementIndirect(Obj& array, std::size_t index) {
  // Throws unless it is an array.
  array.GetAt(index);
  return static_cast<Array*>(array.GetDirect())->MakeIndirect(index);
}

Obj* MakeValueIndirect(Obj& dict, const Name& key) {
  dict.Get(key);
  Obj* const direct = dict.GetDirect();
  Dict& entries = direct->IsStream() ? static_cast<Stream*>(direct)->GetDict() : *static_cast<Dict*>(direct);
  return entries.MakeIndirect(key);
}

}  // namespace flx::SDF
