#include "SDF/Write/SaveEdits.h"

#include "SDF/DocImpl.h"
#include "SDF/Indirect.h"
#include "SDF/Read/ObjParser.h"

namespace flx::SDF {

SaveEdits::~SaveEdits() {
  try {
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
  m_edits.push_back({&dict, key, OwnedValue(value ? value->Clone() : nullptr), dict.IsModified()});
}

void SaveEdits::Erase(Obj& dict, const Name& key) {
  if (!FindUnloaded(dict, key)) return;
  Remember(dict, key);
  dict.Erase(key);
}

void SaveEdits::Keep() {
  m_edits.clear();
  m_added.clear();
}

}  // namespace flx::SDF
