/*
 * Matches page numbers with the leaves of a page tree whose counts may be wrong, whose kids may be
 * unreadable and whose nodes may list each other. The free functions judge single nodes, and
 * PageIndex flattens a whole tree into a list of leaves sorted by number. PageTreeCache keeps one
 * such index, plus an iterator that numbers pages as it passes them, under one mutex. Its lookups
 * call Refresh first, which drops both once the root has changed.
 */
#include "PDF/Pages/PageTree.h"

#include <algorithm>
#include <unordered_set>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "PDF/Pages/Catalog.h"
#include "PDF/Pages/PageIterator.h"
#include "SDF/CacheIdentifier.h"
#include "SDF/Damage.h"
#include "SDF/DocImpl.h"
#include "SDF/Obj.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;

// The type Page wins even over Kids. Without it, a node counts as a page if it has contents or
// resources but no kids.
bool IsPageLeaf(const Obj& node) {
  if (SDF::IsNamed(node.FindObj(SDF::e_Type), "Page")) return true;
  return !node.FindObj(SDF::e_Kids) && (node.FindObj(SDF::e_Contents) || node.FindObj(SDF::e_Resources));
}

bool IsPageTreeNode(const Obj& node) { return node.FindObj(SDF::e_Kids) && !IsPageLeaf(node); }

std::optional<std::uint32_t> GetPageTreeCount(const Obj& node) {
  const Obj* const count = node.FindObj(SDF::e_Count);
  const Obj* const kids = node.FindObj(SDF::e_Kids);
  if (!count || !count->IsNumber() || !kids || !kids->IsArray()) return std::nullopt;
  return Common::SaturatedInteger<std::uint32_t>(count->GetNumber());
}

// An unreadable kid counts as one page, in line with GetPageTreeKid, which puts a page in its
// place. A node without a usable count adds nothing.
double CountPages(const Obj& kids, const Obj* end) {
  double count = 0;
  for (std::size_t i = 0; i < kids.Size(); ++i) {
    const Obj* const kid = FindPageTreeKid(i, kids);
    if (kid && kid->IsEqual(end)) break;
    count += kid && !IsPageLeaf(*kid) ? GetPageTreeCount(*kid).value_or(0) : 1;
  }
  return count;
}

namespace {

// Whether nodes alone add up to it. Each lookup asks, so it gives up early.
bool AddsUp(const Obj& kids, std::uint32_t count) {
  std::uint64_t sum = 0;
  for (std::size_t i = 0; i < kids.Size() && sum <= count; ++i) {
    const Obj* const kid = FindPageTreeKid(i, kids);
    if (!kid || !IsPageTreeNode(*kid)) return false;
    sum += GetPageTreeCount(*kid).value_or(0);
  }
  return sum == count;
}

}  // namespace

// A kid normally holds at least one page, so a count below the number of kids is believed only if
// they are all nodes that add up to it: 2 is fine for three nodes with 2, 0 and 0. A larger count
// is held against the number of objects in the document.
bool HasCrediblePageTreeCount(const Obj& node) {
  const Obj* const kids = node.FindObj(SDF::e_Kids);
  if (!kids || !kids->IsArray()) return true;
  const std::uint32_t count = GetPageTreeCount(node).value_or(0);
  // Nodes that lost all their pages stay in the tree.
  if (count <= kids->Size()) return count == kids->Size() || AddsUp(*kids, count);
  const SDF::SDFDoc* const doc = node.GetDoc();
  return !doc || count <= doc->GetImpl().GetXRefTable().Size();
}

// Null for an index past the end, a kid that isn't a dictionary and one whose reading throws.
Obj* FindPageTreeKid(std::size_t index, const Obj& kids) {
  try {
    if (index < kids.Size()) {
      Obj* const kid = kids.GetAt(index);
      if (SDF::Exists(kid) && kid->IsDict()) return kid;
    }
  } catch (const Common::Exception&) {
    // The page may be readable next time, so the tree stays as it is.
  }
  return nullptr;
}

Obj* GetPageTreeKid(std::size_t index, const Obj& node, const Obj& kids) {
  if (Obj* const kid = FindPageTreeKid(index, kids)) return kid;
  SDF::DocImpl& doc = node.GetDoc()->GetImpl();
  // In a locked or partly downloaded document the kid may just not be readable yet, so that isn't
  // noted as damage.
  if (!doc.IsLocked() && !doc.GetDownload()) SDF::NoteDamage(node);
  return doc.GetTempPageObj();
}

bool IsPlaceholder(const Obj& page) {
  return page.IsIndirect() &&
         page.GetDoc()->GetImpl().GetXRefTable().IsShared(static_cast<const SDF::Indirect*>(&page));
}

std::shared_ptr<const PageIndex> PageIndex::Make(Obj& root) { return Make(root, true); }
std::shared_ptr<const PageIndex> PageIndex::MakeWithoutCounts(Obj& root) { return Make(root, false); }

std::shared_ptr<const PageIndex> PageIndex::Make(Obj& root, bool trusts_counts) {
  struct OpenNode {
    // A position in m_nodes rather than a pointer, since that vector grows during the walk.
    std::size_t node;
    const Obj* kids;
    std::size_t next_kid;
    // Pages before the next kid, and the number of the last page that the counts above leave room for.
    std::uint64_t pages_before;
    std::uint64_t last_page;
  };
  // A few nodes that list each other make billions of pages, or rings without end. Then each holds its pages
  // only where it comes first.
  constexpr std::size_t most_repeated_kids = 1000;
  std::size_t repeated_kids = 0;
  bool skips_repeated = false;
  std::shared_ptr<PageIndex> index;
  std::unordered_set<const Obj*> seen;
  std::vector<OpenNode> open;
  // Also runs a second time, to throw away a walk that met too many repeated nodes.
  const auto start = [&] {
    index = std::make_shared<PageIndex>();
    index->m_nodes.push_back({&root, 0, 0});
    seen = {root.GetDirect()};
    open = {{0, root.FindObj(SDF::e_Kids), 0, 0, ~std::uint64_t{0}}};
  };
  start();
  while (!open.empty()) {
    // Refers into open, so it must not be used after the push at the end of the loop, which may
    // move the elements.
    OpenNode& node = open.back();
    if (node.next_kid == node.kids->Size() || node.pages_before >= node.last_page) {
      open.pop_back();
      continue;
    }
    const std::size_t kids_index = node.next_kid++;
    Obj* const kid = GetPageTreeKid(kids_index, *index->m_nodes[node.node].node, *node.kids);
    if (IsPageLeaf(*kid)) {
      // With counts the number follows from the nodes in front, even if those hold fewer leaves
      // than they claim. Without counts it is the position in the list.
      const std::uint64_t page_number = trusts_counts ? ++node.pages_before : index->m_pages.size() + 1;
      index->m_pages.push_back({page_number, kid, node.node, static_cast<int>(kids_index)});
      continue;
    }
    const Obj* const kids = kid->FindObj(SDF::e_Kids);
    if (!kids || !kids->IsArray() || kids->Size() == 0) continue;
    // One count that can't be believed would shift the pages behind it, so the whole tree is
    // walked again without counts.
    if (trusts_counts && !HasCrediblePageTreeCount(*kid)) return MakeWithoutCounts(root);
    if (!seen.insert(kid->GetDirect()).second) {
      // With counts, a repeated node means no index at all. Without them it is walked again until
      // the kids of such nodes exceed the limit; then the walk starts over and takes each node
      // once.
      if (trusts_counts) return nullptr;
      if (skips_repeated) continue;
      repeated_kids += kids->Size();
      if (repeated_kids > most_repeated_kids) {
        skips_repeated = true;
        start();
        continue;
      }
    }
    // Saved before the parent moves past the kid. If 3 pages come before a kid that counts 5, its
    // pages are 4 to 8 and the parent goes on with 9; if the parent itself ends at 6, so does the
    // kid.
    const std::uint64_t pages_before = node.pages_before;
    if (trusts_counts) node.pages_before += *GetPageTreeCount(*kid);
    const std::uint64_t last_page =
        trusts_counts ? std::min(node.pages_before, node.last_page) : node.last_page;
    index->m_nodes.push_back({kid, node.node, static_cast<int>(kids_index)});
    open.push_back({index->m_nodes.size() - 1, kids, 0, pages_before, last_page});
  }
  return index;
}

Obj* PageIndex::Find(std::uint32_t page_number, std::vector<KidsIndexEntry>& path) const {
  const auto leaf = std::lower_bound(m_pages.begin(), m_pages.end(), page_number,
                                     [](const Leaf& page, auto wanted) { return page.page_number < wanted; });
  // Numbers can have gaps where a node claims more pages than it has, so the leaf found may be a
  // later one. The path is untouched then.
  if (leaf == m_pages.end() || leaf->page_number != page_number) return nullptr;
  path.push_back({leaf->kids_index, m_nodes[leaf->parent].node});
  // Climbs from the leaf to the root, which is node 0, and is turned round afterwards. The path
  // must come in empty, as all of it is reversed.
  for (std::size_t node = leaf->parent; node != 0; node = m_nodes[node].parent) {
    path.push_back({m_nodes[node].kids_index, m_nodes[m_nodes[node].parent].node});
  }
  std::reverse(path.begin(), path.end());
  return leaf->page;
}

std::vector<std::pair<Obj*, std::uint32_t>> PageIndex::GetWrongCounts() const {
  std::vector<std::uint32_t> counts(m_nodes.size());
  for (const Leaf& page : m_pages) ++counts[page.parent];
  std::vector<std::pair<Obj*, std::uint32_t>> wrong;
  // Parents come before their kids.
  for (std::size_t i = m_nodes.size(); i-- > 0;) {
    // Going backwards, a node's sum is complete before it is added to its parent's.
    if (i > 0) counts[m_nodes[i].parent] += counts[i];
    // A node without a usable count differs from any number and is listed too.
    if (GetPageTreeCount(*m_nodes[i].node) != counts[i]) wrong.emplace_back(m_nodes[i].node, counts[i]);
  }
  return wrong;
}

PageTreeCache::PageTreeCache(SDF::DocImpl& doc) : m_doc(doc) {}
PageTreeCache::~PageTreeCache() = default;

// Refresh calls this with the mutex held, so the same thread must be able to lock it again.
void PageTreeCache::Clear() {
  const std::lock_guard lock(m_mutex);
  mp_root = nullptr;
  mp_identifier.reset();
  m_page_nums.clear();
  mp_walk.reset();
  m_visited_kids = 0;
  m_index_made = m_index_ignores_counts = false;
  mp_index.reset();
}

// The caller holds the mutex. False means that nothing may be kept between calls.
bool PageTreeCache::Refresh() {
  Obj* root = nullptr;
  // A document that is being repaired has none yet, but trees that may become it.
  if (!SDF::SkipDamage([&] { root = IMPL_FLX_PDFDocGetPageTreeRoot(m_doc.GetOwner()); })) return false;
  // The search for changes goes through all pages, so it has to save more than that. The identifier itself
  // would ask for the document's lock, which comes before this mutex.
  const bool holds_anything = m_index_made || mp_walk;
  // With neither index nor walk there is nothing to go stale, so the search for changes is spared.
  if (root == mp_root && mp_identifier &&
      (!holds_anything || !m_doc.GetCacheInvalidator().IsInvalidated(*mp_identifier)))
    return true;
  Clear();
  // Without an object of its own the root can't tell when it changes.
  if (!root->IsIndirect()) return false;
  mp_identifier = std::make_unique<SDF::SkipPagesCacheIdentifier>(root);
  mp_root = root;
  return true;
}

// The walk stays where it stopped, and each page passed is remembered, so a series of calls goes
// through the document once. Returns 0 for a page that isn't in the tree.
int PageTreeCache::GetPageNum(const Obj& page) {
  const std::lock_guard lock(m_mutex);
  const bool cached = Refresh();
  if (!cached) m_page_nums.clear();
  const Obj* const wanted = page.GetDirect();
  Obj* const root = IMPL_FLX_PDFDocGetPageTreeRoot(m_doc.GetOwner());
  if (wanted == root->GetDirect()) return 1;
  const auto known = m_page_nums.find(wanted);
  if (known != m_page_nums.end()) return known->second;

  if (!mp_walk || !cached) {
    const bool empty = IMPL_FLX_PDFDocGetPageCount(m_doc.GetOwner()) == 0;
    mp_walk = std::make_unique<PageIterator>(root, empty ? 0 : 1);
  }
  while (mp_walk->GetPageNumber() != 0) {
    const int page_number = static_cast<int>(mp_walk->GetPageNumber());
    const Obj* const current = (*mp_walk)->GetSDFObj()->GetDirect();
    // A page that is listed twice keeps its first number.
    m_page_nums.emplace(current, page_number);
    // Steps on before returning, so that the next call begins with a page not yet seen.
    ++*mp_walk;
    if (current == wanted) return page_number;
  }
  return 0;
}

std::shared_ptr<const PageIndex> PageTreeCache::GetIndex(Obj& root, std::size_t visited_kids) {
  const std::lock_guard lock(m_mutex);
  if (!Refresh() || &root != mp_root) return nullptr;
  m_visited_kids += visited_kids;
  // Whatever the count says, there can't be many more pages than objects.
  const std::size_t page_count =
      std::min<std::size_t>(IMPL_FLX_PDFDocGetPageCount(m_doc.GetOwner()), m_doc.GetXRefTable().Size());
  // An index costs a walk through the whole tree, so it waits until lookups have visited more kids
  // than there are pages: with 500 pages, two lookups of 300 kids each are enough.
  if (!m_index_made && m_visited_kids > page_count) {
    mp_index = PageIndex::Make(root);
    // Also set when no index could be made, so that the attempt isn't repeated until the cache is
    // cleared.
    m_index_made = true;
  }
  return mp_index;
}

std::shared_ptr<const PageIndex> PageTreeCache::GetIndexWithoutCounts(Obj& root) {
  // Pages that aren't there yet can't be counted.
  if (m_doc.IsLocked() || m_doc.GetDownload()) return nullptr;
  const std::lock_guard lock(m_mutex);
  if (!Refresh() || &root != mp_root) return nullptr;
  if (!m_index_ignores_counts) {
    mp_index = PageIndex::MakeWithoutCounts(root);
    // Sets both flags, so GetIndex hands out this index too from now on instead of making one that
    // trusts the counts.
    m_index_made = m_index_ignores_counts = true;
  }
  return mp_index;
}

}  // namespace flx::PDF

namespace flx::SDF {

std::shared_ptr<PDF::PageTreeCache> DocImpl::MakePageTreeCache() {
  return std::make_shared<PDF::PageTreeCache>(*this);
}

int DocImpl::GetPageNum(const Obj& page) { return mp_page_tree_cache->GetPageNum(page); }

}  // namespace flx::SDF
