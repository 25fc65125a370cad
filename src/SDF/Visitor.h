#pragma once
#include <memory>
#include <set>

#include "SDF/Obj.h"

namespace flx::SDF {
class Array;
class Dict;
class Stream;

// Does something for each kind of object: hand it to Obj::Accept.
class ObjVisitor {
public:
  ObjVisitor();
  virtual ~ObjVisitor();

  // The operations for the direct kinds end here unless overridden.
  virtual void VisitObj(Obj* obj);
  virtual void VisitBool(Bool* obj);
  virtual void VisitNumber(Number* obj);
  virtual void VisitNull(Null* obj);
  virtual void VisitStr(Str* obj);
  virtual void VisitName(Name* obj);
  virtual void VisitArray(Array* array);
  virtual void VisitDict(Dict* dict);
  virtual void VisitStream(Stream* stream);
  // Visits the target. References met during a walk wait until the tree they stand in is done, and each is
  // followed once, so neither cycles nor long chains do harm. Who needs the target visited on return calls
  // Accept on it.
  virtual void VisitIndirect(Indirect* ref);

protected:
  // Keeps references waiting until the outermost scope ends; call Finish there.
  class WalkScope {
  public:
    explicit WalkScope(ObjVisitor& visitor);
    ~WalkScope();
    WalkScope(const WalkScope&) = delete;
    WalkScope& operator=(const WalkScope&) = delete;
    void Finish();

  private:
    ObjVisitor& m_visitor;
    const bool m_outermost;
  };

private:
  struct Walk;
  // Only from the first reference of a walk to its end.
  std::unique_ptr<Walk> mp_walk;
  bool m_is_walking = false;
};

// Visits whole trees: each container, then its keys and values.
class ContainerVisitor : public ObjVisitor {
public:
  void VisitArray(Array* array) override;
  void VisitDict(Dict* dict) override;
  void VisitStream(Stream* stream) override;
  virtual void VisitContainer(Obj* container);

protected:
  void VisitEntries(Obj* container);
};

// Makes an indirect object the owner of every direct object in a tree.
class AssocIndirectVst final : public ContainerVisitor {
public:
  explicit AssocIndirectVst(Indirect* owner) : mp_owner(owner) {}
  void VisitObj(Obj* obj) override;
  void VisitStream(Stream* stream) override;
  void VisitIndirect(Indirect* ref) override;
  void VisitContainer(Obj* container) override;

private:
  Indirect* const mp_owner;
};

// Looks for one direct object, through references too.
class FindDirectObjVisitor final : public ContainerVisitor {
public:
  explicit FindDirectObjVisitor(const Obj* target) : mp_target(target) {}
  void VisitObj(Obj* obj) override;
  bool IsFound() const { return m_found; }

private:
  const Obj* const mp_target;
  bool m_found = false;
};

// Collects the indirect objects that a tree refers to directly.
class ExcludeVisitor final : public ContainerVisitor {
public:
  explicit ExcludeVisitor(std::set<const Obj*>& refs) : m_refs(refs) {}
  void VisitObj(Obj*) override {}
  void VisitIndirect(Indirect* ref) override;
  void VisitContainer(Obj*) override {}

private:
  std::set<const Obj*>& m_refs;
};

}  // namespace flx::SDF
