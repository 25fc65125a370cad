/*
 * Keeps what it takes to undo changed entries, added objects and swapped contents. The destructor
 * undoes whatever is still noted; Keep drops the notes and frees the retired objects. Replace
 * collects the objects on both sides before it swaps, since the swap changes what each side leads
 * to.
 */
#include "SDF/Write/SaveEdits.h"

#include <algorithm>
#include <iterator>

#include "SDF/DocImpl.h"
#include "SDF/Indirect.h"
#include "SDF/Values.h"
#include "SDF/Visitor.h"

namespace flx::SDF {

namespace {

class ReferenceCollector final : public ContainerVisitor {
public:
  void VisitObj(Obj*) override {}
  void VisitIndirect(Indirect* ref) override {
    if (ref->IsNew() && !ref->IsFree() && found.insert(ref).second) ContainerVisitor::VisitIndirect(ref);
  }

  std::set<Indirect*> found;
};

// The objects that no file has yet and that this one leads to, itself included.
std::set<Indirect*> FindNewObjs(Indirect& start) {
  ReferenceCollector collector;
  start.Accept(collector);
  return std::move(collector.found);
}

}  // namespace

SaveEdits::~SaveEdits() {
  try {
    // Swapped back first: until then the replacements in m_added hold the old contents, which
    // FreeObj below would hit.
    for (const auto& [obj, replacement] : m_swapped) m_doc.Swap(obj->GetObjNum(), replacement->GetObjNum());
    // Backwards, since a key may be noted twice: if A was noted first and B later, A must be put
    // last.
    for (auto edit = m_edits.rbegin(); edit != m_edits.rend(); ++edit) Undo(*edit);
    for (Indirect* const obj : m_added) m_doc.FreeObj(obj);
  } catch (...) {
    // Without memory for it, the document keeps a change that the next save would make anyway.
  }
}

void SaveEdits::Undo(Edit& edit) {
  if (edit.old_value)
    edit.dict->Put(edit.key, edit.old_value.release());
  else
    edit.dict->Erase(edit.key);
  edit.dict->SetModified(edit.was_modified);
}

void SaveEdits::Remember(Obj& dict, const Name& key) {
  const Obj* const value = FindUnloaded(dict, key);
  // A clone, since the change may destroy the value. Null stands for no entry, and Undo then
  // erases the key.
  m_edits.push_back({&dict, key, OwnedValue(value ? value->Clone() : nullptr), dict.IsModified()});
}

void SaveEdits::Erase(Obj& dict, const Name& key) {
  if (!FindUnloaded(dict, key)) return;
  Remember(dict, key);
  dict.Erase(key);
}

void SaveEdits::Replace(Indirect& obj, Indirect& replacement) {
  const std::set<Indirect*> old_objs = FindNewObjs(obj), new_objs = FindNewObjs(replacement);
  // Say A leads to X and Y, its replacement R to Y and Z, and all are new. Then R and Z are added,
  // and X and R retired: after the swap R holds the old contents, and A must stay.
  std::set_difference(new_objs.begin(), new_objs.end(), old_objs.begin(), old_objs.end(),
                      std::back_inserter(m_added));
  std::set_difference(old_objs.begin(), old_objs.end(), new_objs.begin(), new_objs.end(),
                      std::inserter(m_retired, m_retired.end()));
  m_retired.erase(&obj);
  m_retired.insert(&replacement);
  m_swapped.emplace_back(&obj, &replacement);
  m_doc.Swap(obj.GetObjNum(), replacement.GetObjNum());
}

void SaveEdits::Keep() {
  m_edits.clear();
  // A replacement is in m_retired as well; cleared here, it is freed only once.
  m_added.clear();
  m_swapped.clear();
  for (Indirect* const obj : std::exchange(m_retired, {})) m_doc.FreeObj(obj);
}

}  // namespace flx::SDF
