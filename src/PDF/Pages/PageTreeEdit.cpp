#include "PDF/Pages/PageTreeEdit.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <unordered_set>

#include "SDF/Array.h"
#include "SDF/DocImpl.h"
#include "SDF/Ownership.h"

namespace flx::PDF {

using SDF::Obj;

namespace {

constexpr SDF::StdName s_inheritable_keys[] = {SDF::e_MediaBox, SDF::e_CropBox, SDF::e_Resources,
                                               SDF::e_Rotate};

Obj& GetKids(const Obj& node) { return *node.Get(SDF::e_Kids).Value(); }

void SetParentOfKids(Obj& node) {
  const Obj* const kids = node.FindObj(SDF::e_Kids);
  for (std::size_t i = 0; kids && kids->IsArray() && i < kids->Size(); ++i) {
    if (Obj* const kid = FindPageTreeKid(i, *kids)) kid->Put(SDF::e_Parent, &node);
  }
}

// A tree may list the same page in several places.
bool IsListedInParent(const Obj& page) {
  const Obj* const parent = page.FindObj(SDF::e_Parent);
  const Obj* const kids = parent && parent->IsDict() ? parent->FindObj(SDF::e_Kids) : nullptr;
  for (std::size_t i = 0; kids && kids->IsArray() && i < kids->Size(); ++i) {
    if (kids->GetAt(i)->IsEqual(&page)) return true;
  }
  return false;
}

}  // namespace

void PutInheritedValue(Obj& page, SDF::StdName key, Obj& holder) {
  if (key == SDF::e_Resources) {
    page.Put(key, SDF::MakeValueIndirect(holder, key));
  } else {
    page.PutClone(key, holder.FindObj(key)->GetDirect());
  }
}

PageTreeEdit::PageTreeEdit(SDF::SDFDoc& doc, std::vector<KidsIndexEntry> path)
    : m_doc(doc), m_path(std::move(path)) {
  if (m_path.empty()) WrapOnlyPage();
  MendCounts();
  MakePathIndirect();
}

// What the edit adds or takes away would make a false count credible.
void PageTreeEdit::MendCounts() {
  if (std::all_of(m_path.begin(), m_path.end(),
                  [](const auto& entry) { return HasCrediblePageTreeCount(*entry.node); }))
    return;
  const auto index = m_doc.GetImpl().GetPageTreeCache().GetIndexWithoutCounts(*m_path.front().node);
  if (!index) return;
  for (const auto& [node, count] : index->GetWrongCounts()) node->PutNumber(SDF::e_Count, count);
}

// Some files have a page in place of the tree.
void PageTreeEdit::WrapOnlyPage() {
  Obj* const page = SDF::MakeValueIndirect(*m_doc.GetRoot(), SDF::e_Pages);
  m_path.push_back({0, AddRoot()});
  page->Put(SDF::e_Parent, m_path.back().node);
}

// A new root above the present one.
Obj* PageTreeEdit::AddRoot() {
  Obj* const old_root = m_doc.GetRoot()->Get(SDF::e_Pages).Value();
  Obj* const root = m_doc.CreateIndirectDict();
  root->PutName(SDF::e_Type, SDF::e_Pages);
  root->PutArray(SDF::e_Kids)->PushBack(old_root);
  root->PutNumber(SDF::e_Count, CountPages(GetKids(*root)));
  m_doc.GetRoot()->Put(SDF::e_Pages, root);
  return root;
}

// Pages refer to the node above them.
void PageTreeEdit::MakePathIndirect() {
  for (std::size_t level = 0; level < m_path.size(); ++level) {
    Obj*& node = m_path[level].node;
    if (node->IsIndirect()) continue;
    if (Obj* const reference = SDF::GetReference(node)) {
      node = reference;
      continue;
    }
    node = level == 0
               ? SDF::MakeValueIndirect(*m_doc.GetRoot(), SDF::e_Pages)
               : SDF::MakeElementIndirect(GetKids(*m_path[level - 1].node), m_path[level - 1].kids_index);
    SetParentOfKids(*node);
  }
}

void PageTreeEdit::AddToCounts(double page_count) {
  for (const auto& [kids_index, node] : m_path) {
    const std::optional<std::uint32_t> count = GetPageTreeCount(*node);
    node->PutNumber(SDF::e_Count, count ? std::max(0.0, *count + page_count) : CountPages(GetKids(*node)));
  }
  // Cheaper than to find out what changed.
  m_doc.GetImpl().GetPageTreeCache().Clear();
}

void PageTreeEdit::Insert(Obj& page, bool is_last) {
  PushDownAttributes();
  const auto& [kids_index, node] = m_path.back();
  Obj& kids = GetKids(*node);
  kids.Insert(is_last ? kids.Size() : kids_index, &page);
  page.Put(SDF::e_Parent, node);
  AddToCounts(1);
  SplitFullNodes();
}

// New pages and nodes must not inherit what was meant for others. So the nodes above give their attributes to
// the pages that use them.
void PageTreeEdit::PushDownAttributes() {
  // For each key, the node whose value counts, if it is one of those above.
  using Holders = std::array<Obj*, std::size(s_inheritable_keys)>;
  const auto is_above = [this](const Obj* node) {
    return std::any_of(m_path.begin(), m_path.end(),
                       [node](const auto& entry) { return entry.node == node; });
  };
  const auto has_attributes = [](const KidsIndexEntry& entry) {
    return std::any_of(std::begin(s_inheritable_keys), std::end(s_inheritable_keys),
                       [&](SDF::StdName key) { return entry.node->FindObj(key) != nullptr; });
  };
  const auto first = std::find_if(m_path.begin(), m_path.end(), has_attributes);
  if (first == m_path.end()) return;

  std::unordered_set<const Obj*> entered = {first->node};
  std::vector<std::pair<Obj*, Holders>> open = {{first->node, Holders{}}};
  while (!open.empty()) {
    auto [node, holders] = open.back();
    open.pop_back();
    const bool gives_away = is_above(node);
    for (std::size_t i = 0; i < holders.size(); ++i) {
      if (node->FindObj(s_inheritable_keys[i])) holders[i] = gives_away ? node : nullptr;
    }
    const Obj* const kids = node->FindObj(SDF::e_Kids);
    for (std::size_t kid_index = 0; kids && kids->IsArray() && kid_index < kids->Size(); ++kid_index) {
      Obj* const kid = FindPageTreeKid(kid_index, *kids);
      if (!kid) continue;
      if (!IsPageLeaf(*kid)) {
        if (entered.insert(kid).second) open.emplace_back(kid, holders);
        continue;
      }
      for (std::size_t i = 0; i < holders.size(); ++i) {
        const SDF::StdName key = s_inheritable_keys[i];
        if (holders[i] && !kid->FindObj(key)) PutInheritedValue(*kid, key, *holders[i]);
      }
    }
  }
  for (const auto& [kids_index, node] : m_path) {
    for (const SDF::StdName key : s_inheritable_keys) node->Erase(key);
  }
}

// Full nodes hand all but their first kids to new nodes beside them, and so on up.
void PageTreeEdit::SplitFullNodes() {
  constexpr std::size_t max_kids = 10, s_kids_kept = 5;
  for (std::size_t level = m_path.size(); level-- > 0;) {
    Obj* const node = m_path[level].node;
    auto& kids = static_cast<SDF::Array&>(*GetKids(*node).GetDirect());
    if (kids.Size() <= max_kids) return;
    if (level == 0) {
      m_path.insert(m_path.begin(), {0, AddRoot()});
      node->Put(SDF::e_Parent, m_path[0].node);
      ++level;
    }
    Obj* const parent = m_path[level - 1].node;
    std::vector<Obj*> new_nodes;
    // From the last on, so that no kid moves more than once. Files may have nodes with any number of kids.
    for (std::size_t first = (kids.Size() - 1) / s_kids_kept * s_kids_kept; first > 0; first -= s_kids_kept) {
      // A few at the end are no node of their own.
      if (new_nodes.empty() && kids.Size() - first < s_kids_kept && first > s_kids_kept) continue;
      Obj* const new_node = m_doc.CreateIndirectDict();
      new_node->PutName(SDF::e_Type, SDF::e_Pages);
      new_node->Put(SDF::e_Parent, parent);
      kids.MoveTo(static_cast<SDF::Array&>(*new_node->PutArray(SDF::e_Kids)), first);
      new_node->PutNumber(SDF::e_Count, CountPages(GetKids(*new_node)));
      SetParentOfKids(*new_node);
      new_nodes.push_back(new_node);
    }
    node->PutNumber(SDF::e_Count, CountPages(kids));
    for (Obj* const new_node : new_nodes) GetKids(*parent).Insert(m_path[level - 1].kids_index + 1, new_node);
  }
}

void PageTreeEdit::Remove() {
  const auto [kids_index, node] = m_path.back();
  Obj& kids = GetKids(*node);
  // A direct page would go with its entry.
  Obj* const page = FindPageTreeKid(kids_index, kids) ? SDF::MakeElementIndirect(kids, kids_index) : nullptr;
  kids.EraseAt(kids_index);
  if (page) {
    for (const SDF::StdName key : s_inheritable_keys) {
      const auto holder = std::find_if(m_path.rbegin(), m_path.rend(), [key](const auto& entry) {
        return entry.node->FindObj(key) != nullptr;
      });
      if (holder != m_path.rend() && !page->FindObj(key)) PutInheritedValue(*page, key, *holder->node);
    }
    if (!IsListedInParent(*page)) page->Erase(SDF::e_Parent);
  }
  AddToCounts(-1);
  DropNodesBelowEmptyOnes();
}

// Of empty nodes above each other, only the uppermost stays: the counts of those above it would look false.
void PageTreeEdit::DropNodesBelowEmptyOnes() {
  for (auto entry = m_path.rbegin(); entry != m_path.rend(); ++entry) {
    if (GetPageTreeCount(*entry->node) != 0U || !HasCrediblePageTreeCount(*entry->node)) return;
    Obj& kids = GetKids(*entry->node);
    while (kids.Size() > 0) kids.EraseAt(kids.Size() - 1);
  }
}

}  // namespace flx::PDF
