#include <algorithm>
#include <unordered_set>
#include <utility>
#include <vector>

#include "Common/Exception.h"
#include "SDF/Array.h"
#include "SDF/Document/NameTree.h"
#include "SDF/SDFDoc.h"
#include "SDF/TreeOrder.h"

// The functions that report a damaged tree stand outside the nameless namespace, since their names are part
// of the report.
namespace flx::SDF {

namespace {

// Elements: keys and values in a leaf, or kids.
constexpr std::size_t s_max_elements = 40;
constexpr std::size_t s_kept_elements = 20;

// Where an entry goes.
struct TreePath {
  std::vector<Obj*> parents;
  std::vector<std::size_t> indexes;
  // Limits that the key lies outside of, and which of the two.
  std::vector<std::pair<Obj*, std::size_t>> exceeded_limits;
};

Obj* GetLimit(const Obj& node, std::size_t which) { return node.Get(e_Limits).Value()->GetAt(which); }

bool IsBelowUpperLimit(const Obj& node, const Obj& key) {
  return CompareTreeKeys(key, *GetLimit(node, 1)) <= 0;
}

void PutLimits(Obj& node, const Obj& lowest, const Obj& highest) {
  Obj* const limits = node.PutArray(e_Limits);
  limits->PushBack(lowest.Clone());
  limits->PushBack(highest.Clone());
}

void PutLimitsOfKids(Obj& node) {
  const Obj& kids = *node.FindObj(e_Kids);
  PutLimits(node, *GetLimit(*kids.GetAt(0), 0), *GetLimit(*kids.GetAt(kids.Size() - 1), 1));
}

void PutLimitsOfKeys(Obj& node, const Name& leaf_key) {
  const Obj& names = *node.FindObj(leaf_key);
  PutLimits(node, *names.GetAt(0), *names.GetAt(names.Size() - 2));
}

void CheckLimits(const Obj& node, const Obj& key, TreePath& path) {
  Obj* const limits = node.Get(e_Limits).Value();
  const bool is_below = CompareTreeKeys(key, *limits->GetAt(0)) < 0;
  if (is_below || CompareTreeKeys(*limits->GetAt(1), key) < 0)
    path.exceeded_limits.emplace_back(limits, is_below ? 0 : 1);
}

void UpdateLimits(const TreePath& path, const Obj& key) {
  for (const auto& [limits, which] : path.exceeded_limits) limits->Replace(which, key.Clone());
}

// The kid that the key belongs to. All that an overfull array of kids would need is there.
std::size_t ChooseKid(const Obj& kids, const Obj& key) {
  std::size_t chosen = kids.Size();
  for (std::size_t i = 0; i < kids.Size(); ++i) {
    if (chosen == kids.Size() && IsBelowUpperLimit(*kids.GetAt(i), key)) chosen = i;
    if (chosen < kids.Size() && kids.Size() < s_max_elements) break;
  }
  return std::min(chosen, kids.Size() - 1);
}

void InsertPair(Obj& names, const Obj& key, Obj* value) {
  std::size_t i = 0;
  int order = 1;
  while (i < names.Size() && (order = CompareTreeKeys(key, *names.GetAt(i))) > 0) i += 2;
  if (order == 0) return names.Replace(i + 1, value);
  OwnedValue new_key(key.Clone());
  names.Insert(i, new_key.get());
  static_cast<void>(new_key.release());
  names.Insert(i + 1, value);
}

Obj* AddLeafNode(Obj& kids, const Obj& key, const Name& leaf_key) {
  SDFDoc* const doc = kids.GetDoc();
  FLX_CHECK(doc, "A NameTree with several nodes must belong to a document");
  Obj* const leaf = doc->CreateIndirectDict();
  PutLimits(*leaf, key, key);
  leaf->Put(leaf_key, doc->CreateIndirectArray());
  kids.PushBack(leaf);
  return leaf;
}

// Moves the elements of an array from an index on into an array of a new node.
Obj* MoveToNewNode(Obj& array, std::size_t first, const Name& array_key) {
  Obj* const node = array.GetDoc()->CreateIndirectDict();
  static_cast<Array*>(array.GetDirect())->MoveTo(*static_cast<Array*>(node->PutArray(array_key)), first);
  return node;
}

// Returns the new sibling when the parent had to be split.
Obj* ParentArrayInsert(Obj& parent, std::size_t index, Obj* new_node) {
  Obj& kids = *parent.Get(e_Kids).Value();
  kids.Insert(index, new_node);
  if (kids.Size() <= s_max_elements) return nullptr;
  Obj* const sibling = MoveToNewNode(kids, s_kept_elements, e_Kids);
  PutLimitsOfKids(*sibling);
  PutLimitsOfKids(parent);
  return sibling;
}

// Puts a level between the root and its kids.
void SplitRoot(Obj& root, Obj* sibling, const Name& array_key) {
  Obj* const node = MoveToNewNode(*root.FindObj(array_key), 0, array_key);
  if (array_key.Compare(e_Kids) == 0)
    PutLimitsOfKids(*node);
  else
    PutLimitsOfKeys(*node, array_key);
  root.Erase(array_key);
  Obj* const kids = root.PutArray(e_Kids);
  kids->PushBack(node);
  kids->PushBack(sibling);
  root.Erase(e_Limits);
}

void RebalanceTree(Obj& leaf, TreePath& path, Obj& root, const Name& leaf_key) {
  Obj* new_node = MoveToNewNode(*leaf.FindObj(leaf_key), s_kept_elements, leaf_key);
  PutLimitsOfKeys(*new_node, leaf_key);
  if (path.parents.empty()) return SplitRoot(root, new_node, leaf_key);
  PutLimitsOfKeys(leaf, leaf_key);
  for (; new_node && !path.parents.empty(); path.parents.pop_back(), path.indexes.pop_back())
    new_node = ParentArrayInsert(*path.parents.back(), path.indexes.back() + 1, new_node);
  if (new_node) SplitRoot(root, new_node, e_Kids);
}

}  // namespace

// Finds the leaf for the key, and changes nothing but to add one where there is none.
static Obj* PutNode(Obj& root, const Obj& key, const Name& leaf_key, TreePath& path) {
  std::unordered_set<const Obj*> entered;
  Obj* node = &root;
  if (root.FindObj(e_Limits)) CheckLimits(root, key, path);
  while (Obj* const kids = node->FindObj(e_Kids)) {
    const bool is_new = entered.insert(node->GetDirect()).second;
    FLX_CHECK(is_new, "A node of the NameTree is below itself");
    if (kids->Size() == 0) return AddLeafNode(*kids, key, leaf_key);
    const std::size_t index = ChooseKid(*kids, key);
    path.parents.push_back(node);
    path.indexes.push_back(index);
    node = kids->GetAt(index);
    CheckLimits(*node, key, path);
  }
  const std::size_t sz = node->Get(leaf_key).Value()->Size();
  FLX_CHECK((sz%2)== 0, "The size of Names array in the NameTree is not an even number");
  return node;
}

void NTreeInsert(Obj& root, const Obj& key, Obj* value) {
  FLX_CHECK(value, "Obj can't be NULL (0)");
  const SDFDoc* const doc = root.GetDoc();
  FLX_CHECK(!value->GetDoc() || value->GetDoc() == doc, "Objects cannot belong to different documents");
  // Now, for the key must not go in alone.
  FLX_CHECK(value->IsIndirect() || !value->GetOwner(),
            "The object belongs to another one already. Use a clone.");
  const Name leaf_key = key.IsNumber() ? e_Nums : e_Names;
  if (!root.FindObj(e_Kids) && !root.FindObj(leaf_key)) root.PutArray(leaf_key);

  TreePath path;
  Obj* const leaf = PutNode(root, key, leaf_key, path);
  Obj& names = *leaf->FindObj(leaf_key);
  InsertPair(names, key, value);
  UpdateLimits(path, key);
  if (names.Size() > s_max_elements && doc) RebalanceTree(*leaf, path, root, leaf_key);
}

}  // namespace flx::SDF
