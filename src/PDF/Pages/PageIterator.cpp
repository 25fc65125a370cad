/*
 * Walks the pages of a page tree in order and, for saving, collects them. An iterator keeps the
 * path from the root to the parent of its page, with the index of the kid taken at each node. A
 * page number is found through an index of the tree or by skipping subtrees by their counts;
 * single steps then move along the path without a new search. The end has page number 0 and holds
 * the root in place of a page. DocWriter uses the iterator to list the pages, and afterwards turns
 * those that stand inside their parents into indirect objects.
 */
#include "PDF/Pages/PageIterator.h"

#include <algorithm>
#include <unordered_set>
#include <utility>

#include "Common/Exception.h"
#include "PDF/Pages/Catalog.h"
#include "SDF/DocImpl.h"
#include "SDF/Ownership.h"
#include "SDF/Values.h"
#include "SDF/Write/DocWriter.h"

namespace flx::PDF {

using SDF::Obj;

namespace {

// No sound tree has so many empty nodes in a row. A damaged one may lead through the same few for ever.
constexpr int s_max_barren_nodes = 100000;
// A path this long is treated as if it had closed a ring, so that no search goes deeper.
constexpr std::size_t s_max_depth = 10000;

// What is neither a page nor has kids counts as an empty node, as it does when pages are looked up.
int CountKids(const Obj& node) {
  const Obj* const kids = node.FindObj(SDF::e_Kids);
  return kids && kids->IsArray() ? static_cast<int>(kids->Size()) : 0;
}

Obj* GetKid(const KidsIndexEntry& entry) {
  return GetPageTreeKid(entry.kids_index, *entry.node, *entry.node->Get(SDF::e_Kids).Value());
}

}  // namespace

PageIterator::PageIterator(Obj* root, std::uint32_t page_number) : m_root(root), m_page_number(page_number) {
  m_page_pos.reserve(4);
  if (root) m_page.mp_leaf_node = Find(page_number);
  if (!m_page.mp_leaf_node) MoveToEnd();
}

void PageIterator::MoveToEnd() {
  m_page_number = 0;
  // The root is kept here so that decrement can tell the end, from which it may go back, from an
  // iterator without a tree, which holds null.
  m_page.mp_leaf_node = m_root;
}

Obj* PageIterator::Find(std::uint32_t page_number) {
  m_page_pos.clear();
  if (page_number == 0) return nullptr;
  // The tree may be a lone page. The path then stays empty, which tells increment and decrement
  // that there are no neighbours.
  if (!m_root->FindObj(SDF::e_Kids)) {
    const Obj* const type = m_root->FindObj(SDF::e_Type);
    if (page_number == 1 && type && type->GetName() == std::string_view("Page")) return m_root;
    FLX_CHECK(false, "Page root is not valid.");
  }
  SDF::SDFDoc* const doc = m_root->GetDoc();
  PageTreeCache* const cache = doc ? &doc->GetImpl().GetPageTreeCache() : nullptr;
  if (const auto index = cache ? cache->GetIndex(*m_root, 0) : nullptr)
    return index->Find(page_number, m_page_pos);
  std::size_t visited_kids = 0;
  bool are_counts_credible = HasCrediblePageTreeCount(*m_root);
  Obj* const page = FindByCounts(page_number, visited_kids, are_counts_credible);
  // A false count met on the way may have led to the wrong page. The result and its path are then
  // dropped in favour of an index that doesn't rely on counts; without one, the result stands.
  if (const auto index = cache && !are_counts_credible ? cache->GetIndexWithoutCounts(*m_root) : nullptr) {
    m_page_pos.clear();
    return index->Find(page_number, m_page_pos);
  }
  // Tells the cache how many kids this search had to look at. The page itself is already found.
  if (cache) cache->GetIndex(*m_root, visited_kids);
  return page;
}

// Skips whole subtrees by their /Count.
Obj* PageIterator::FindByCounts(std::uint32_t page_number, std::size_t& visited_kids,
                                bool& are_counts_credible) {
  // Wide enough that adding a 32-bit count can't wrap around.
  std::uint64_t pages_before = 0;
  Obj* node = m_root;
  const Obj* kids = node->FindObj(SDF::e_Kids);
  for (std::size_t i = 0; i < kids->Size(); ++i) {
    ++visited_kids;
    Obj* const kid = GetPageTreeKid(i, *node, *kids);
    if (IsPageLeaf(*kid)) {
      if (++pages_before < page_number) continue;
      m_page_pos.push_back({static_cast<int>(i), node});
      return kid;
    }
    const std::optional<std::uint32_t> count = GetPageTreeCount(*kid);
    are_counts_credible &= HasCrediblePageTreeCount(*kid);
    // The current node joins the path only when one of its kids is entered, so a node that lists
    // itself needs the extra comparison. Kids without a count are passed over as empty.
    if (!count || IsOnPath(kid) || kid == node) continue;
    const std::uint64_t pages_with_kid = pages_before + *count;
    // For page 5 with subtrees of 3 and 4 pages, the first is skipped since 5 > 3, and the second
    // is entered since 5 <= 3 + 4. Its second page then brings the total to 5.
    if (page_number > pages_with_kid) {
      pages_before = pages_with_kid;
      continue;
    }
    m_page_pos.push_back({static_cast<int>(i), node});
    node = kid;
    kids = kid->FindObj(SDF::e_Kids);
    // The loop's increment wraps this to 0, so the search goes on with the first kid of the new
    // node.
    i = static_cast<std::size_t>(-1);
  }
  return nullptr;
}

// A node on its own path closes a ring, which holds no further pages.
bool PageIterator::IsOnPath(const Obj* node) const {
  return m_page_pos.size() >= s_max_depth ||
         std::any_of(m_page_pos.begin(), m_page_pos.end(),
                     [node](const auto& entry) { return entry.node == node; });
}

Obj* PageIterator::NextLeaf() {
  for (int barren_nodes = 0; barren_nodes < s_max_barren_nodes; ++barren_nodes) {
    // Climbs until a node has a kid to the right. When the root has none left, there is no next
    // page. The path must not be empty, which the caller checks.
    while (m_page_pos.back().kids_index + 1 >= CountKids(*m_page_pos.back().node)) {
      if (m_page_pos.size() < 2) return nullptr;
      m_page_pos.pop_back();
    }
    ++m_page_pos.back().kids_index;
    Obj* kid = GetKid(m_page_pos.back());
    // Goes down by first kids. An empty node or one that closes a ring isn't put on the path, so
    // the next round goes on with its sibling.
    while (!IsPageLeaf(*kid) && !IsOnPath(kid) && CountKids(*kid) > 0) {
      m_page_pos.push_back({0, kid});
      kid = GetKid(m_page_pos.back());
    }
    if (IsPageLeaf(*kid)) return kid;
  }
  return nullptr;
}

Obj* PageIterator::PrevLeaf() {
  for (int barren_nodes = 0; barren_nodes < s_max_barren_nodes; ++barren_nodes) {
    while (m_page_pos.back().kids_index == 0) {
      if (m_page_pos.size() < 2) return nullptr;
      m_page_pos.pop_back();
    }
    --m_page_pos.back().kids_index;
    Obj* kid = GetKid(m_page_pos.back());
    while (!IsPageLeaf(*kid) && !IsOnPath(kid) && CountKids(*kid) > 0) {
      // Going backwards, a subtree is entered at its last kid.
      m_page_pos.push_back({CountKids(*kid) - 1, kid});
      kid = GetKid(m_page_pos.back());
    }
    if (IsPageLeaf(*kid)) return kid;
  }
  return nullptr;
}

void PageIterator::increment() {
  // NOLINTNEXTLINE(modernize-use-nullptr): apps see the text
  FLX_CHECK(m_page.mp_leaf_node != 0 && m_page_number>0, "Invalid increment operation");
  Obj* const next = m_page_pos.empty() ? nullptr : NextLeaf();
  // The page count is a limit too: if it says 3, the iteration ends after page 3 even when the
  // tree holds another leaf. Otherwise iterating and counting would disagree.
  if (next && m_page_number < IMPL_FLX_PDFDocGetPageCount(*next->GetDoc())) {
    ++m_page_number;
    m_page.mp_leaf_node = next;
  } else {
    MoveToEnd();
  }
}

void PageIterator::decrement() {
  // NOLINTNEXTLINE(modernize-use-nullptr): apps see the text
  FLX_CHECK(m_page.mp_leaf_node != 0, "Invalid decrement operation");
  if (m_page_number == 0) {
    // From the end, the last page is found by its number, as the path may not lead to it.
    m_page_number = IMPL_FLX_PDFDocGetPageCount(*m_root->GetDoc());
    m_page.mp_leaf_node = Find(m_page_number);
    return;
  }
  m_page.mp_leaf_node = m_page_pos.empty() ? nullptr : PrevLeaf();
  if (!m_page.mp_leaf_node) FLX_CHECK(false, "Invalid decrement operation");
  --m_page_number;
}

int PageIterator::GetLastKidsIndex() const {
  FLX_CHECK(m_page_pos.size()>0, "Kids stack is empty.");
  return m_page_pos.back().kids_index;
}

int PageIterator::GetKidsIndex(int stack_idx) const {
  FLX_CHECK(stack_idx>=0 && stack_idx<int(m_page_pos.size()), "Invalid index in Kids index stack.");
  return m_page_pos[stack_idx].kids_index;
}

}  // namespace flx::PDF

namespace flx::SDF {

namespace {

// Looks for pages that stand inside their parents, and for false counts, but reads few pages for that.
bool IsPageTreeSound(const Obj* root) {
  // Nodes already seen aren't opened again, so a ring in the tree can't keep the loop going.
  std::unordered_set<const Obj*> seen = {root};
  std::vector<const Obj*> open = {root};
  while (!open.empty()) {
    const Obj* const node = open.back();
    open.pop_back();
    const Obj* const kids = node->FindObj(e_Kids);
    if (!kids || !kids->IsArray()) continue;
    if (!PDF::HasCrediblePageTreeCount(*node)) return false;
    for (std::size_t i = 0; i < kids->Size(); ++i)
      if (!kids->GetAt(i)->IsIndirect()) return false;
    // With 50 kids and a count of 50, the kids are probably all pages, so the loop below stops at
    // the first page instead of reading the other 49. With a count of 120 some must be nodes, and
    // all kids are looked at.
    const bool may_hold_pages_only = PDF::GetPageTreeCount(*node) == kids->Size();
    for (std::size_t i = 0; i < kids->Size(); ++i) {
      const Obj* const kid = PDF::FindPageTreeKid(i, *kids);
      const bool is_node = kid && !PDF::IsPageLeaf(*kid);
      if (is_node && seen.insert(kid).second) open.push_back(kid);
      if (!is_node && may_hold_pages_only) break;
    }
  }
  return true;
}

}  // namespace

// Readers of other makers don't find pages that stand inside their parents, nor those that nobody counts.
void DocWriter::FindPages(bool needs_order) {
  struct DirectPage {
    std::size_t page_index;
    PDF::KidsIndexEntry place;
    bool is_missing;
  };
  std::vector<DirectPage> direct_pages;
  bool has_pages = false;
  try {
    Obj* const root = FindDict(FindCatalog(), e_Pages);
    // When the order doesn't matter, a sound tree needs no changes and the list of pages stays as
    // it is.
    if (!root || (!needs_order && IsPageTreeSound(root))) return;
    const Obj* last_node = nullptr;
    bool are_counts_credible = true;
    for (PDF::PageIterator page(root, 1); page.GetPageNumber() != 0; ++page) {
      Obj* const reference = GetReference(page->GetSDFObj());
      m_pages.push_back(reference ? reference : page->GetSDFObj());
      if (page.GetPath().empty()) continue;
      const bool is_missing = reference && PDF::IsPlaceholder(*reference);
      has_pages |= !is_missing;
      // Only noted here. Changing the kids at once would alter the arrays that the iterator is
      // walking through.
      if (!reference || is_missing)
        direct_pages.push_back({m_pages.size() - 1, page.GetPath().back(), is_missing});
      // Pages with the same parent mostly follow each other, so the counts along a path are
      // checked only when the parent changes.
      if (std::exchange(last_node, page.GetPath().back().node) == page.GetPath().back().node) continue;
      for (const auto& [kids_index, node] : page.GetPath())
        are_counts_credible &= PDF::HasCrediblePageTreeCount(*node);
    }
    const auto index = are_counts_credible ? nullptr : m_doc.GetPageTreeCache().GetIndexWithoutCounts(*root);
    if (index) {
      for (const auto& [node, count] : index->GetWrongCounts()) {
        // The entry is remembered before it is overwritten; the other way round, the old count
        // would be gone.
        m_edits.Remember(*node, e_Count);
        node->PutNumber(e_Count, count);
      }
    }
  } catch (const Common::Exception&) {
    // The others are saved all the same, only in another order.
  }
  // Also runs after an exception, for the pages noted until then.
  for (const auto& [page_index, place, is_missing] : direct_pages) {
    Obj& kids = *place.node->FindObj(e_Kids);
    // Some readers find no page at all in a tree with null in it.
    if (is_missing && !has_pages) continue;
    if (is_missing) {
      // Each missing page gets a blank object of its own, a copy of the placeholder, with /Parent
      // set to the node that lists it.
      Obj* const blank = m_doc.AddObj(m_pages[page_index]->GetDirect()->Clone());
      if (Obj* const parent = GetReference(place.node)) blank->Put(e_Parent, parent);
      kids.Replace(place.kids_index, blank);
    }
    // The kid is now an indirect object, and the list must name that one instead of what was noted
    // during the walk.
    m_pages[page_index] = MakeElementIndirect(kids, place.kids_index);
  }
}

}  // namespace flx::SDF
