#pragma once
#include <cstddef>
#include <cstdint>
#include <set>
#include <vector>

#include "SDF/Visitor.h"

namespace flx::SDF {
class ObjLoader;
class SaveRecord;

// Finds all objects that are referred to, directly or through others. It keeps a list of its own in place of
// the call stack, which a long chain of references would exhaust.
class MarkReferencedVst : public ContainerVisitor {
public:
  MarkReferencedVst(const ObjLoader& loader, SaveRecord& record);

  void VisitObj(Obj*) override {}
  void VisitIndirect(Indirect* ref) override;
  // Visits the objects found so far, and those that they lead to.
  void Finish();

  // An object marked before it is met isn't visited.
  void Mark(std::uint32_t obj_num) { m_marks[obj_num] = true; }
  const std::vector<bool>& GetMarks() const { return m_marks; }

protected:
  // Called for each object when it is first met.
  virtual void OnFound(Indirect&) {}

  const ObjLoader& m_loader;

private:
  SaveRecord& m_record;
  std::vector<bool> m_marks;
  std::vector<Indirect*> m_waiting;
};

// Which objects the trailer leads to, by number.
std::vector<bool> MarkReferenced(Obj& trailer, const ObjLoader& loader, SaveRecord& record);

// Makes new objects count as unchanged, with all that they lead to, since what the kit makes to show a
// document is no change of it. Objects that a file has keep their flags.
class DirtCleaner final : public ContainerVisitor {
public:
  void VisitObj(Obj*) override {}
  void VisitIndirect(Indirect* ref) override;
  const std::set<Indirect*>& GetVisited() const { return m_visited; }

private:
  std::set<Indirect*> m_visited;
};

}  // namespace flx::SDF
