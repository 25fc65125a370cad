#pragma once
#include <map>
#include <set>
#include <unordered_map>
#include <utility>
#include <vector>

#include "SDF/Obj.h"

namespace flx::SDF {
class DocImpl;

// Copies objects of one document into another, each indirect one once. Subclasses say what stays behind:
// DocImpl::ImportObjs takes such a cloner.
class ImportObjClonerBase {
public:
  explicit ImportObjClonerBase(DocImpl& target) : m_target(target) {}
  virtual ~ImportObjClonerBase() = default;
  ImportObjClonerBase(const ImportObjClonerBase&) = delete;
  ImportObjClonerBase& operator=(const ImportObjClonerBase&) = delete;

  // The container is the direct object that holds this one; null for whole indirect objects. A skipped object
  // that belongs to the target already stays referenced.
  virtual bool IsSkipped(const Obj* container, const Obj* obj) const = 0;
  // What stands in the copy in place of an object that is skipped; nothing when null.
  virtual std::unique_ptr<Obj> MakeSubstitute(const Obj* container, const Obj* obj) const;

  // Returns an indirect object of the target, with everything it refers to; null when the object is skipped.
  Obj* Import(Obj* obj);
  // Null unless that indirect object has been copied.
  Obj* FindCopy(const Obj& obj) const;
  // Frees all that was copied, but for what was kept before.
  void Undo();
  void Keep() { m_added.clear(); }

private:
  OwnedValue Clone(const Obj* container, Obj* obj);
  OwnedValue CloneArray(const Obj& array);
  OwnedValue CloneDict(const Obj& dict);
  Obj* CloneIndirect(Indirect& obj);
  void FillPlaceholders();
  Indirect* Add(OwnedValue obj);

  DocImpl& m_target;
  std::unordered_map<const Obj*, Indirect*> m_copies;
  // Copies whose content is still to come, so that long chains of references need no stack.
  std::vector<std::pair<Indirect*, Indirect*>> m_pending;
  std::vector<Indirect*> m_added;
};

// Leaves out the members of a set wherever they stand.
class ImportObjClonerSet final : public ImportObjClonerBase {
public:
  // Null skips nothing.
  ImportObjClonerSet(DocImpl& target, const std::set<Obj*>* skipped)
      : ImportObjClonerBase(target), mp_skipped(skipped) {}
  bool IsSkipped(const Obj* container, const Obj* obj) const override;

private:
  const std::set<Obj*>* const mp_skipped;
};

// Leaves objects out of certain containers only, such as /Parent out of a page.
class ImportObjClonerMap final : public ImportObjClonerBase {
public:
  // Null skips nothing.
  ImportObjClonerMap(DocImpl& target, const std::map<Obj*, std::set<Obj*>>* skipped_below)
      : ImportObjClonerBase(target), mp_skipped_below(skipped_below) {}
  bool IsSkipped(const Obj* container, const Obj* obj) const override;

private:
  const std::map<Obj*, std::set<Obj*>>* const mp_skipped_below;
};

}  // namespace flx::SDF
