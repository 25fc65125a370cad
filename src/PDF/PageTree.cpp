/*
 * Finds pages by number and numbers by page without walking the page tree anew for each question.
 * PageIndex flattens a well-formed tree into a list of pages and a list of inner nodes with links
 * to their parents. PageTreeCache keeps such an index, and also a map of page numbers that a
 * resumable walk fills as far as needed. Both of its lookups take the mutex and then call Refresh,
 * which drops everything once the tree has changed.
 */
#include "PDF/PageTree.h"

#include <algorithm>
#include <string_view>
#include <unordered_set>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "PDF/PDFDoc.h"
#include "PDF/PageIterator.h"
#include "SDF/CacheIdentifier.h"
#include "SDF/DocImpl.h"
#include "SDF/Obj.h"

namespace flx::PDF {

using SDF::Obj;

bool IsPageLeaf(const Obj& node) {
  const Obj* const type = node.FindObj(SDF::e_Type);
  if (type && type->IsName() && type->GetName() == std::string_view("Page")) return true;
  // Without the type "Page", a node still counts as a page if it has no Kids but has contents or
  // resources.
  return !node.FindObj(SDF::e_Kids) && (node.FindObj(SDF::e_Contents) || node.FindObj(SDF::e_Resources));
}

Obj* GetPageTreeKid(std::size_t index, const Obj& node, const Obj& kids) {
  try {
    if (index < kids.Size()) {
      Obj* const kid = kids.GetAt(index);
      if (!(kid->IsIndirect() && kid->IsFree()) && kid->IsDict()) return kid;
    }
  } catch (const Common::Exception&) {
    // The page may be readable next time, so the tree stays as it is.
  }
  // Broken kids are replaced by the document's temporary page, so callers can use the result
  // without a null check.
  return node.GetDoc()->GetImpl().GetTempPageObj();
}

// Walks depth first with a stack of its own instead of recursion, so deep trees don't use up the
// call stack. One inconsistent node makes the whole result null.
std::shared_ptr<const PageIndex> PageIndex::Make(Obj& root) {
  struct OpenNode {
    std::size_t node;
    const Obj* kids;
    std::size_t next_kid;
    // Pages before this node, and the /Count that must come out.
    std::size_t pages_before;
    double count;
  };
  const auto index = std::make_shared<PageIndex>();
  std::unordered_set<const Obj*> seen;
  std::vector<OpenNode> open;
  const auto enter = [&](Obj* node, std::size_t parent, std::size_t kids_index) {
    const Obj* const kids = node->FindObj(SDF::e_Kids);
    const Obj* const count = node->FindObj(SDF::e_Count);
    if (!kids || !kids->IsArray() || !count || !count->IsNumber()) return false;
    // A node met twice means a cycle or a shared branch. Refusing it also ensures that the walk
    // ends.
    if (!seen.insert(node->GetDirect()).second) return false;
    // The size is read before the node is added, so it is the node's own place in m_nodes.
    open.push_back({index->m_nodes.size(), kids, 0, index->m_pages.size(), count->GetNumber()});
    index->m_nodes.push_back({node, parent, static_cast<int>(kids_index)});
    return true;
  };

  if (!enter(&root, 0, 0)) return nullptr;
  while (!open.empty()) {
    OpenNode& node = open.back();
    if (node.next_kid == node.kids->Size()) {
      // A node entered after 4 pages with a /Count of 3 must be left at 7 pages. Comparing as
      // double also rejects fractional counts.
      if (static_cast<double>(index->m_pages.size() - node.pages_before) != node.count) return nullptr;
      open.pop_back();
      continue;
    }
    // Both values are taken now because enter may grow the stack, after which the reference to its
    // top is no longer valid.
    const std::size_t kids_index = node.next_kid++;
    const std::size_t parent = node.node;
    Obj* const kid = GetPageTreeKid(kids_index, *index->m_nodes[parent].node, *node.kids);
    if (IsPageLeaf(*kid)) {
      index->m_pages.push_back({kid, parent, static_cast<int>(kids_index)});
    } else if (!enter(kid, parent, kids_index)) {
      return nullptr;
    }
  }
  return index;
}

Obj* PageIndex::Find(std::size_t page_number, std::vector<KidsIndexEntry>& path) const {
  path.clear();
  if (page_number == 0 || page_number > m_pages.size()) return nullptr;
  const Leaf& leaf = m_pages[page_number - 1];
  path.push_back({leaf.kids_index, m_nodes[leaf.parent].node});
  // Climbs from the page to the root, which is node 0, and reverses the steps afterwards. If the
  // root's kid 1 has the page as its kid 2, the path ends up as 1 in the root, then 2 in that
  // node.
  for (std::size_t node = leaf.parent; node != 0; node = m_nodes[node].parent) {
    path.push_back({m_nodes[node].kids_index, m_nodes[m_nodes[node].parent].node});
  }
  std::reverse(path.begin(), path.end());
  return leaf.page;
}

PageTreeCache::PageTreeCache(SDF::DocImpl& doc) : m_doc(doc) {}
PageTreeCache::~PageTreeCache() = default;

// Expects the caller to hold the mutex. False means that nothing may be kept for the next call.
bool PageTreeCache::Refresh() {
  Obj* const root = IMPL_FLX_PDFDocGetPageTreeRoot(m_doc.GetOwner());
  if (root == mp_root && mp_identifier && !mp_identifier->IsInvalidated()) return true;
  mp_root = nullptr;
  mp_identifier.reset();
  m_page_nums.clear();
  mp_walk.reset();
  m_visited_kids = 0;
  m_index_made = false;
  mp_index.reset();
  // Without an object of its own the root can't tell when it changes.
  if (!root->IsIndirect()) return false;
  mp_identifier = std::make_unique<SDF::SkipPagesCacheIdentifier>(root);
  mp_root = root;
  return true;
}

int PageTreeCache::GetPageNum(const Obj& page) {
  const std::lock_guard lock(m_mutex);
  const bool cached = Refresh();
  if (!cached) m_page_nums.clear();
  const Obj* const wanted = page.GetDirect();
  Obj* const root = IMPL_FLX_PDFDocGetPageTreeRoot(m_doc.GetOwner());
  // The root itself may be the document's single page.
  if (wanted == root->GetDirect()) return 1;
  const auto known = m_page_nums.find(wanted);
  if (known != m_page_nums.end()) return known->second;

  if (!mp_walk || !cached) {
    const bool empty = IMPL_FLX_PDFDocGetPageCount(m_doc.GetOwner()) == 0;
    mp_walk = std::make_unique<PageIterator>(root, empty ? 0 : 1);
  }
  // Goes on where the last call stopped. After a search for page 5, pages 1 to 5 are in the map
  // and a search for page 8 reads just 6, 7 and 8. The step forward comes before the return, so
  // the found page isn't read twice.
  while (mp_walk->GetPageNumber() != 0) {
    const int page_number = static_cast<int>(mp_walk->GetPageNumber());
    const Obj* const current = (*mp_walk)->GetSDFObj()->GetDirect();
    m_page_nums.emplace(current, page_number);
    ++*mp_walk;
    if (current == wanted) return page_number;
  }
  return 0;
}

std::shared_ptr<const PageIndex> PageTreeCache::GetIndex(Obj& root, std::size_t visited_kids) {
  const std::lock_guard lock(m_mutex);
  if (!Refresh() || &root != mp_root) return nullptr;
  m_visited_kids += visited_kids;
  // The index is built once lookups have visited more kids than there are pages: with 100 pages
  // and 30 kids per lookup, on the fourth. A failed attempt is remembered as well, so a malformed
  // tree isn't walked again until it changes.
  if (!m_index_made && m_visited_kids > IMPL_FLX_PDFDocGetPageCount(m_doc.GetOwner())) {
    mp_index = PageIndex::Make(root);
    m_index_made = true;
  }
  return mp_index;
}

}  // namespace flx::PDF
