/*
 * Searches, walks and edits name trees and number trees. A position is a path from the root, kept
 * in three stacks that grow and shrink together: the arrays, the index in each, and whether it is
 * a leaf. FindImpl builds the path, Next carries it on from there, Key and Value read its last
 * level, and the erase functions cut the pair out and reset the position. m_entered holds the
 * nodes already visited, so a node that is below itself can't trap either walk.
 */
#include "SDF/Document/NameTree.h"

#include <algorithm>
#include <utility>

#include "Common/Exception.h"
#include "SDF/DocImpl.h"
#include "SDF/TreeOrder.h"
#include "SDF/Values.h"

namespace flx::SDF {

namespace {

// The first entry for which the order of the key isn't positive, in an ascending array.
template <class GetKey>
std::size_t SearchAscending(std::size_t count, const Obj& key, GetKey get_key) {
  // Entries before begin are below the key, those from begin + count on are not. For 30 in 10 20
  // 30 40: the entry at 2 isn't below, so count becomes 2; the entry at 1 is, so begin becomes 2
  // and count 0.
  std::size_t begin = 0;
  while (count > 0) {
    const std::size_t half = count / 2;
    if (CompareTreeKeys(key, get_key(begin + half)) > 0) {
      begin += half + 1;
      count -= half + 1;
    } else {
      count = half;
    }
  }
  return begin;
}

bool IsAscending(const Obj& array, bool is_leaf) {
  const SDFDoc* const doc = array.GetDoc();
  // An array without a document counts as unsorted and so is searched element by element.
  return doc && doc->GetImpl().GetTreeOrder().IsAscending(*array.GetDirect(), is_leaf);
}

// The index of the key, or the size of the array.
std::size_t FindKey(const Obj& names, const Obj& key) {
  if (IsAscending(names, true)) {
    const auto get_key = [&](std::size_t i) -> const Obj& { return *names.GetAt(2 * i); };
    const std::size_t i = SearchAscending(names.Size() / 2, key, get_key);
    // The search runs over pairs, so the result is doubled: pair 2 is at index 4. The bound is
    // tested first, since a key above all others yields a pair past the end.
    return 2 * i < names.Size() && CompareTreeKeys(key, get_key(i)) == 0 ? 2 * i : names.Size();
  }
  std::size_t i = 0;
  while (i < names.Size() && CompareTreeKeys(key, *names.GetAt(i)) != 0) i += 2;
  return i;
}

// The first entry that has a value, with the key if there is one; the size of the array if there is none.
std::size_t FindEntry(const Obj& names, const Obj* key) {
  // In [(a) null (b) 5] the search without a key gives 2, while the key (a) gives 4, the size, as
  // if it were absent.
  std::size_t i = key ? FindKey(names, *key) : 0;
  while (i < names.Size() && names.GetAt(i + 1)->IsNull()) i = key ? names.Size() : i + 2;
  return i;
}

// The range of kids that can lead to the key.
std::pair<int, int> FindKids(const Obj& kids, const Obj* key) {
  const int size = static_cast<int>(kids.Size());
  if (!key || !IsAscending(kids, false)) return {0, size};
  const auto get_upper_limit = [&](std::size_t i) -> const Obj& {
    return *kids.GetAt(i)->FindObj(e_Limits)->GetAt(1);
  };
  // The first kid whose upper limit isn't below the key is the only candidate. With upper limits
  // 10, 20, 30 the key 15 gives {1, 2}, and 31 gives the empty range {3, 3}.
  const int begin = static_cast<int>(SearchAscending(kids.Size(), *key, get_upper_limit));
  return {begin, std::min(begin + 1, size)};
}

void ErasePair(Obj& names, int position) {
  // The value goes first; erasing the key would move it down to position.
  names.EraseAt(static_cast<std::size_t>(position) + 1);
  names.EraseAt(static_cast<std::size_t>(position));
}

bool IsOutsideLimits(const Obj& node, const Obj& key) {
  const Obj* const limits = node.FindObj(e_Limits);
  return limits &&
         (CompareTreeKeys(key, *limits->GetAt(0)) < 0 || CompareTreeKeys(*limits->GetAt(1), key) < 0);
}

}  // namespace

// --- Positions

Obj* NTreeNode::Key() const {
  FLX_CHECK(!m_pos.empty() && !m_names.empty() && !m_arr.empty() && m_pos.size() == m_names.size() && m_pos.size() == m_arr.size(), "Dereferencing NULL NameTreeIterator");
  const Obj* const names_arr = m_arr.back();
  FLX_CHECK(m_names.back(), "NameTreeIterator is corrupt");
  FLX_CHECK(m_pos.back()+1<int(names_arr->Size()), "NameTreeIterator is corrupt");
  return names_arr->GetAt(static_cast<std::size_t>(m_pos.back()));
}

Obj* NTreeNode::Value() const {
  FLX_CHECK(!m_pos.empty() && !m_names.empty() && !m_arr.empty() && m_pos.size() == m_names.size() && m_pos.size() == m_arr.size(), "Dereferencing NULL NameTreeIterator");
  const Obj* const names_arr = m_arr.back();
  FLX_CHECK(m_names.back(), "NameTreeIterator is corrupt");
  FLX_CHECK(m_pos.back()+1<int(names_arr->Size()), "NameTreeIterator is corrupt");
  return names_arr->GetAt(static_cast<std::size_t>(m_pos.back()) + 1);
}

void NTreeNode::Push(Obj& array, int position, bool is_leaf) {
  m_pos.push_back(position);
  m_arr.push_back(&array);
  m_names.push_back(is_leaf);
}

void NTreeNode::Pop() {
  m_pos.pop_back();
  m_arr.pop_back();
  m_names.pop_back();
}

void NTreeNode::FindImpl(const Obj& root, const Obj* key) {
  // Of each array in m_arr: where the search in it ends.
  std::vector<int> ends;
  for (const Obj* node = &root;;) {
    if (node->IsDict() && m_entered.insert(node->GetDirect()).second &&
        !(key && IsOutsideLimits(*node, *key))) {
      if (Obj* const kids = node->FindObj(e_Kids)) {
        const auto [begin, end] = FindKids(*kids, key);
        // One before the first, because the loop below advances before it reads.
        Push(*kids, begin - 1, false);
        ends.push_back(end);
      } else if (Obj* const names = node->FindObj(m_leaf_key)) {
        const std::size_t sz = names->Size();
        FLX_CHECK((sz%2)== 0, "The size of Names array in the NameTree is not an even number");
        const std::size_t position = FindEntry(*names, key);
        // The arrays of kids stay on the stacks below the leaf, so that Next can go on from here.
        if (position < sz) return Push(*names, static_cast<int>(position), true);
      }
    }
    // Goes back up while the arrays are exhausted, and on to the next kid of the first that isn't.
    // A failed search empties all three stacks this way.
    while (!ends.empty() && ++m_pos.back() >= ends.back()) {
      Pop();
      ends.pop_back();
    }
    if (ends.empty()) return;
    node = m_arr.back()->GetAt(static_cast<std::size_t>(m_pos.back()));
  }
}

void NTreeNode::Next() {
  while (!m_arr.empty()) {
    // A leaf holds keys and values in turn, so it takes steps of two. The bound is the size of the
    // array and not the end of the search, so Next after a Find runs on through the rest of the
    // tree.
    m_pos.back() += m_names.back() ? 2 : 1;
    if (m_pos.back() >= static_cast<int>(m_arr.back()->Size())) {
      Pop();
      continue;
    }
    if (m_names.back()) return;
    const Obj& kid = *m_arr.back()->GetAt(static_cast<std::size_t>(m_pos.back()));
    if (!kid.IsDict() || !m_entered.insert(kid.GetDirect()).second) continue;
    // The next turn goes to the first element.
    if (Obj* const kids = kid.FindObj(e_Kids))
      Push(*kids, -1, false);
    else
      Push(*kid.Get(m_leaf_key).Value(), -2, true);
  }
}

// --- Trees

namespace {

Obj* FindNames(const SDFDoc& doc) {
  const Obj* const catalog = doc.GetTrailer()->FindObj(e_Root);
  Obj* const names = catalog && catalog->IsDict() ? catalog->FindObj(e_Names) : nullptr;
  return names && names->IsDict() ? names : nullptr;
}

Obj* FindOrCreateDict(SDFDoc& doc, Obj& parent, const Name& key) {
  Obj* const found = parent.FindObj(key);
  // An entry that isn't a dictionary is replaced, not kept.
  return found && found->IsDict() ? found : parent.Put(key, doc.CreateIndirectDict()).Value();
}

}  // namespace

NameTree NameTree::Create(SDFDoc& doc, const Name& name) {
  Obj* const catalog = FindOrCreateDict(doc, *doc.GetTrailer(), e_Root);
  Obj* const tree = FindOrCreateDict(doc, *FindOrCreateDict(doc, *catalog, e_Names), name);
  if (!tree->FindObj(e_Names) && !tree->FindObj(e_Kids)) tree->PutArray(e_Names);
  return NameTree(tree);
}

Obj* NameTree::FindTree(const SDFDoc& doc, const Name& name) {
  const Obj* const names = FindNames(doc);
  Obj* const tree = names ? names->FindObj(name) : nullptr;
  return tree && tree->IsDict() ? tree : nullptr;
}

NameTreeIterator NameTree::GetIterator() const {
  NameTreeIterator position;
  if (mp_root) position.FindImpl(*mp_root, nullptr);
  return position;
}

NameTreeIterator NameTree::Find(std::span<const std::uint8_t> key) const {
  NameTreeIterator position;
  const Str key_obj(key);
  if (mp_root) position.FindImpl(*mp_root, &key_obj);
  return position;
}

void NameTree::Put(std::span<const std::uint8_t> key, Obj* value) {
  // The type of the key object, here and in NumberTree, decides whether NTreeInsert uses Names or
  // Nums.
  NTreeInsert(Require(mp_root), Str(key), value);
}

NumberTreeIterator NumberTree::GetIterator() const {
  NumberTreeIterator position;
  if (mp_root) position.FindImpl(*mp_root, nullptr);
  return position;
}

NumberTreeIterator NumberTree::Find(std::int32_t key) const {
  NumberTreeIterator position;
  const Number key_obj(key);
  if (mp_root) position.FindImpl(*mp_root, &key_obj);
  return position;
}

void NumberTree::Put(std::int32_t key, Obj* value) { NTreeInsert(Require(mp_root), Number(key), value); }

void IMPL_FLX_NameTreeErase(NameTreeIterator* pos) {
  if (!pos->HasNext()) return;
  Obj* const names_arr = pos->m_arr.back();
  FLX_CHECK(pos->m_names.back(), "NameTreeIterator is corrupt");
  FLX_CHECK(pos->m_pos.back()+1<int(names_arr->Size()), "NameTreeIterator is corrupt");
  // The pairs behind move down, and Limits are left as they are. The position is reset, since it
  // would otherwise point at the next pair or past the end.
  ErasePair(*names_arr, pos->m_pos.back());
  *pos = {};
}

void IMPL_FLX_NumberTreeErase(NumberTreeIterator* pos) {
  if (!pos->HasNext()) return;
  Obj* const names_arr = pos->m_arr.back();
  FLX_CHECK(pos->m_names.back(), "NumberTreeIterator is corrupt");
  FLX_CHECK(pos->m_pos.back()+1<int(names_arr->Size()), "NumberTreeIterator is corrupt");
  ErasePair(*names_arr, pos->m_pos.back());
  *pos = {};
}

}  // namespace flx::SDF
