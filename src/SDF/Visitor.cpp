#include "SDF/Visitor.h"

#include <unordered_set>
#include <vector>

#include "Common/Exception.h"
#include "SDF/Array.h"
#include "SDF/Indirect.h"
#include "SDF/Stream.h"

namespace flx::SDF {

struct ObjVisitor::Walk {
  std::unordered_set<const Obj*> followed;
  std::vector<Obj*> waiting;
};

ObjVisitor::WalkScope::WalkScope(ObjVisitor& visitor)
    : m_visitor(visitor), m_outermost(!visitor.m_is_walking) {
  visitor.m_is_walking = true;
}

ObjVisitor::WalkScope::~WalkScope() {
  if (!m_outermost) return;
  m_visitor.mp_walk.reset();
  m_visitor.m_is_walking = false;
}

void ObjVisitor::WalkScope::Finish() {
  if (!m_outermost || !m_visitor.mp_walk) return;
  std::vector<Obj*>& waiting = m_visitor.mp_walk->waiting;
  while (!waiting.empty()) {
    Obj* const next = waiting.back();
    waiting.pop_back();
    // A reference to a freed object means null.
    if (next->IsIndirect() && next->IsFree() && !next->IsLoaded()) continue;
    next->GetDirect()->Accept(m_visitor);
  }
}

ObjVisitor::ObjVisitor() = default;
ObjVisitor::~ObjVisitor() = default;

void ObjVisitor::VisitObj(Obj*) {}
void ObjVisitor::VisitBool(Bool* obj) { VisitObj(obj); }
void ObjVisitor::VisitNumber(Number* obj) { VisitObj(obj); }
void ObjVisitor::VisitNull(Null* obj) { VisitObj(obj); }
void ObjVisitor::VisitStr(Str* obj) { VisitObj(obj); }
void ObjVisitor::VisitName(Name* obj) { VisitObj(obj); }
void ObjVisitor::VisitArray(Array* array) { VisitObj(array); }
void ObjVisitor::VisitDict(Dict* dict) { VisitObj(dict); }
void ObjVisitor::VisitStream(Stream* stream) { VisitObj(stream); }

void ObjVisitor::VisitIndirect(Indirect* ref) {
  WalkScope scope(*this);
  if (!mp_walk) mp_walk = std::make_unique<Walk>();
  if (mp_walk->followed.insert(ref).second) mp_walk->waiting.push_back(ref);
  scope.Finish();
}

void ContainerVisitor::VisitContainer(Obj* container) { VisitObj(container); }

void ContainerVisitor::VisitArray(Array* array) {
  WalkScope scope(*this);
  VisitContainer(array);
  for (std::size_t i = 0; i < array->Size(); ++i) array->GetAt(i)->Accept(*this);
  scope.Finish();
}

void ContainerVisitor::VisitEntries(Obj* container) {
  for (DictIterator entry = container->DictBegin(); entry != container->DictEnd(); ++entry) {
    entry.Key().Accept(*this);
    entry.Value()->Accept(*this);
  }
}

void ContainerVisitor::VisitDict(Dict* dict) {
  WalkScope scope(*this);
  VisitContainer(dict);
  VisitEntries(dict);
  scope.Finish();
}

void ContainerVisitor::VisitStream(Stream* stream) {
  WalkScope scope(*this);
  VisitContainer(stream);
  VisitEntries(stream);
  scope.Finish();
}

void AssocIndirectVst::VisitObj(Obj* obj) { obj->SetOwner(mp_owner); }
void AssocIndirectVst::VisitIndirect(Indirect* ref) {
  FLX_CHECK(!mp_owner || &mp_owner->GetDocImpl() == &ref->GetDocImpl(),
            "Objects cannot belong to different documents");
}
void AssocIndirectVst::VisitContainer(Obj* container) { container->SetOwner(mp_owner); }

void AssocIndirectVst::VisitStream(Stream* stream) {
  stream->SetOwner(mp_owner);
  VisitDict(&stream->GetDict());
}

void FindDirectObjVisitor::VisitObj(Obj* obj) {
  if (obj == mp_target) m_found = true;
}

void ExcludeVisitor::VisitIndirect(Indirect* ref) { m_refs.insert(ref); }

void Container::CheckHasNoOwner(const Obj& obj) {
  FLX_CHECK(obj.IsIndirect() || !obj.GetOwner(), "The object belongs to another one already. Use a clone.");
}

void Container::Associate(Obj* obj) const {
  // Whoever has the owner already has it throughout.
  if (obj->IsIndirect() || obj->GetOwner() == GetOwner()) return;
  AssocIndirectVst visitor(GetOwner());
  obj->Accept(visitor);
}

void Stream::Accept(ObjVisitor& visitor) { visitor.VisitStream(this); }

}  // namespace flx::SDF
