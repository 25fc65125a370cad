#pragma once
#include <cstdint>
#include <span>
#include <unordered_set>
#include <vector>

#include "SDF/Obj.h"

namespace flx::SDF {

// A position in a name or number tree: an entry, or the end. Any change to the tree makes it useless.
class NTreeNode {
public:
  // The document's own objects.
  Obj* Key() const;
  Obj* Value() const;
  // To the next entry in the order of the tree.
  void Next();
  bool HasNext() const { return !m_arr.empty(); }
  bool operator==(const NTreeNode& other) const { return m_arr == other.m_arr && m_pos == other.m_pos; }

protected:
  explicit NTreeNode(StdName leaf_key) : m_leaf_key(leaf_key) {}
  // Goes to the key, or to the first entry without one. Entries without value don't count.
  void FindImpl(const Obj& root, const Obj* key);

  // The way down from the root: in each array the index of the entry, and whether it is a leaf with keys and
  // values, or the kids of a node.
  std::vector<int> m_pos;
  std::vector<Obj*> m_arr;
  std::vector<bool> m_names;
  StdName m_leaf_key;
  // Damaged trees can lead back to where one came from.
  std::unordered_set<const Obj*> m_entered;

private:
  void Push(Obj& array, int position, bool is_leaf);
  void Pop();
};

class NameTreeIterator final : public NTreeNode {
public:
  NameTreeIterator() : NTreeNode(e_Names) {}

private:
  friend class NameTree;
  friend void IMPL_FLX_NameTreeErase(NameTreeIterator* pos);
};

class NumberTreeIterator final : public NTreeNode {
public:
  NumberTreeIterator() : NTreeNode(e_Nums) {}

private:
  friend class NumberTree;
  friend void IMPL_FLX_NumberTreeErase(NumberTreeIterator* pos);
};

// Maps strings to objects, such as names to destinations. A handle on the root dictionary of the tree.
class NameTree {
public:
  explicit NameTree(Obj* root = nullptr) : mp_root(root) {}
  // The tree of this name in the catalog's /Names. Create makes what is missing.
  static NameTree Create(SDFDoc& doc, const Name& name);
  // Null when there is none.
  static Obj* FindTree(const SDFDoc& doc, const Name& name);

  Obj* GetSDFObj() const { return mp_root; }
  bool IsValid() const { return mp_root != nullptr; }

  NameTreeIterator GetIterator() const;
  NameTreeIterator End() const { return {}; }
  // The end when the key is missing or its value is null.
  NameTreeIterator Find(std::span<const std::uint8_t> key) const;
  // Takes the value over and replaces an older one.
  void Put(std::span<const std::uint8_t> key, Obj* value);
  // Removes the entry and leaves the iterator at the end.
  void Erase(NameTreeIterator& position) { IMPL_FLX_NameTreeErase(&position); }

private:
  Obj* mp_root;
};

// The same for numbers, such as those of pages with labels.
class NumberTree {
public:
  explicit NumberTree(Obj* root = nullptr) : mp_root(root) {}

  Obj* GetSDFObj() const { return mp_root; }
  bool IsValid() const { return mp_root != nullptr; }

  NumberTreeIterator GetIterator() const;
  NumberTreeIterator End() const { return {}; }
  NumberTreeIterator Find(std::int32_t key) const;
  void Put(std::int32_t key, Obj* value);
  void Erase(NumberTreeIterator& position) { IMPL_FLX_NumberTreeErase(&position); }

private:
  Obj* mp_root;
};

// Puts an entry into a tree of the key's kind. A tree too damaged for it stays as it was.
void NTreeInsert(Obj& root, const Obj& key, Obj* value);

}  // namespace flx::SDF
