/*
 * Walks the references from the trailer and marks the number of each object it meets.
 * VisitIndirect only marks an object and puts it on the list; Finish loads those on the list,
 * whose own references come back to VisitIndirect, until none is left. DirtCleaner recurses
 * instead, with a set of visited objects that ends cycles.
 */
#include "SDF/Write/Reachability.h"

#include "SDF/Indirect.h"
#include "SDF/SaveRecord.h"
#include "SDF/Write/ObjLoader.h"

namespace flx::SDF {

MarkReferencedVst::MarkReferencedVst(const ObjLoader& loader, SaveRecord& record)
    : m_loader(loader), m_record(record), m_marks(record.Size()) {}

void MarkReferencedVst::VisitIndirect(Indirect* ref) {
  const std::uint32_t obj_num = ref->GetObjNum();
  if (obj_num == 0 || obj_num >= m_marks.size() || m_marks[obj_num]) return;
  m_marks[obj_num] = true;
  // A free object has no contents to follow, so it never gets on the list.
  if (ref->IsFree()) return m_record.Revive(obj_num);
  OnFound(*ref);
  m_waiting.push_back(ref);
}

void MarkReferencedVst::Finish() {
  while (!m_waiting.empty()) {
    Indirect* const next = m_waiting.back();
    m_waiting.pop_back();
    if (Obj* const target = m_loader.Load(*next)) target->Accept(*this);
    // Only now, since Accept works on the loaded target.
    m_loader.Release(*next);
  }
}

std::vector<bool> MarkReferenced(Obj& trailer, const ObjLoader& loader, SaveRecord& record) {
  MarkReferencedVst visitor(loader, record);
  trailer.Accept(visitor);
  visitor.Finish();
  return visitor.GetMarks();
}

void DirtCleaner::VisitIndirect(Indirect* ref) {
  if (!m_visited.insert(ref).second) return;
  if (ref->IsNew()) ref->SetModified(false);
  // Goes on from objects of a file too, as they may lead to new ones.
  ContainerVisitor::VisitIndirect(ref);
}

}  // namespace flx::SDF
