/*
 * Walks a document from object to object, loading each on the way. VisitIndirect marks an object
 * with the number of the current walk, asks OnFound, and puts it into m_waiting if the walk should
 * go on from there. Finish then works through that list, so long chains of references don't deepen
 * the call stack.
 */
#include "PDF/Linearization/RefVisitor.h"

#include <cstring>

#include "SDF/Array.h"
#include "SDF/Indirect.h"
#include "SDF/ObjLoader.h"
#include "SDF/ObjParser.h"
#include "SDF/Stream.h"

namespace flx::SDF::lindetail {

Obj& Load(const ObjLoader& loader, Indirect& obj) {
  if (Obj* const target = loader.Load(obj)) return *target;
  // Finish uses GetTarget() without a check, so there must be a target even when loading failed.
  obj.SetTarget(new Null, true);
  return *obj.GetTarget();
}

const Obj* FindValue(const ObjLoader& loader, const Obj& dict, const Name& key) {
  const Obj* value = FindUnloaded(dict, key);
  if (value && value->IsIndirect())
    value = &Load(loader, *const_cast<Indirect*>(static_cast<const Indirect*>(value)));
  return value && !value->IsNull() ? value : nullptr;
}

bool HasName(const ObjLoader& loader, const Obj& dict, const Name& key, const char* name) {
  const Obj* const value = FindValue(loader, dict, key);
  return value && value->IsName() && std::strcmp(value->GetName(), name) == 0;
}

bool IsPage(const ObjLoader& loader, const Obj& target) {
  return target.IsDict() && HasName(loader, target, e_Type, "Page");
}

void RefVisitor::VisitArray(Array* array) {
  // Elements aren't tested for null as dictionary entries are, so OnFound also gets references to
  // null objects here.
  for (std::size_t i = 0; i < array->Size(); ++i) array->GetAt(i)->Accept(*this);
}

void RefVisitor::VisitDict(Dict* dict) {
  for (DictIterator entry = dict->DictBegin(); entry != dict->DictEnd(); ++entry) VisitValue(*entry.Value());
}

void RefVisitor::VisitStream(Stream* stream) {
  for (DictIterator entry = stream->DictBegin(); entry != stream->DictEnd(); ++entry) {
    // It is written as a number.
    if (entry.Key().Compare(e_Length) != 0) VisitValue(*entry.Value());
  }
}

void RefVisitor::VisitValue(Obj& value) {
  const bool is_null = value.IsIndirect() && Load(m_loader, static_cast<Indirect&>(value)).IsNull();
  if (!is_null || FollowsNull()) value.Accept(*this);
}

void RefVisitor::VisitIndirect(Indirect* ref) {
  const std::uint32_t obj_num = ref->GetObjNum();
  if (obj_num == 0 || obj_num >= m_walks.size() || m_walks[obj_num] == m_walk) return;
  // Marked before OnFound is asked, so an object that it turns down isn't offered again in this
  // walk.
  m_walks[obj_num] = m_walk;
  if (OnFound(*ref, Load(m_loader, *ref))) m_waiting.push_back(ref);
}

void RefVisitor::Finish() {
  // The last one found goes first: if A refers to B and C, the walk reports both, then goes into
  // C, then into B.
  while (!m_waiting.empty()) {
    Indirect* const next = m_waiting.back();
    m_waiting.pop_back();
    next->GetTarget()->Accept(*this);
  }
}

}  // namespace flx::SDF::lindetail
