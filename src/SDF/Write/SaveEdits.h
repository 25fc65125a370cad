#pragma once
#include <cstdint>
#include <memory>
#include <set>
#include <utility>
#include <vector>

#include "SDF/Obj.h"

namespace flx::SDF {
class DocImpl;

// Changes that a save makes in the document before it writes, such as a file identifier in the trailer. They
// are taken back unless the save succeeds.
class SaveEdits {
public:
  explicit SaveEdits(DocImpl& doc) : m_doc(doc) {}
  SaveEdits(const SaveEdits&) = delete;
  SaveEdits& operator=(const SaveEdits&) = delete;
  ~SaveEdits();

  // Notes what a dictionary has under the key. Comes before the change.
  void Remember(Obj& dict, const Name& key);
  // Removes the entry, if there is one.
  void Erase(Obj& dict, const Name& key);
  // An object that the save added.
  void RememberAdded(Indirect& obj) { m_added.push_back(&obj); }
  // Gives an object the contents of one that the save made for it. What only the old contents lead to and no
  // file has is retired: it stays out of the file, and is freed in the end.
  void Replace(Indirect& obj, Indirect& replacement);
  bool IsRetired(Indirect* obj) const { return m_retired.contains(obj); }
  void Keep();

private:
  struct Edit {
    Obj* dict;
    Name key;
    OwnedValue old_value;
    bool was_modified;
  };
  static void Undo(Edit& edit);

  DocImpl& m_doc;
  std::vector<Edit> m_edits;
  std::vector<Indirect*> m_added;
  std::vector<std::pair<Indirect*, Indirect*>> m_swapped;
  std::set<Indirect*> m_retired;
};

}  // namespace flx::SDF
