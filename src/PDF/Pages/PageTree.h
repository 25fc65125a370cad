#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <unordered_map>
#include <utility>
#include <vector>

namespace flx::SDF {
class DocImpl;
class Obj;
class SkipPagesCacheIdentifier;
}  // namespace flx::SDF

namespace flx::PDF {
class PageIterator;

// Whether a node of a page tree is a page. Many files leave out /Type.
bool IsPageLeaf(const SDF::Obj& node);
// Whether it has kids in place of contents. What an iterator at the end yields is one.
bool IsPageTreeNode(const SDF::Obj& node);

// The pages below a node, as it says. None when the node is too damaged to hold any.
std::optional<std::uint32_t> GetPageTreeCount(const SDF::Obj& node);
// The pages of all kids, or of those in front of one, by their counts. Damaged entries count as blank pages,
// as they do when pages are looked up.
double CountPages(const SDF::Obj& kids, const SDF::Obj* end = nullptr);
// Whether that may be true. Damaged files say 0, which would hide their pages, or nothing, or billions.
bool HasCrediblePageTreeCount(const SDF::Obj& node);

// An entry of a node's /Kids, or null when it is damaged.
SDF::Obj* FindPageTreeKid(std::size_t index, const SDF::Obj& kids);
// The same, but a damaged one counts as a blank page and yields the document's placeholder.
SDF::Obj* GetPageTreeKid(std::size_t index, const SDF::Obj& node, const SDF::Obj& kids);
bool IsPlaceholder(const SDF::Obj& page);

// A step from a node of the page tree to one of its kids.
struct KidsIndexEntry {
  int kids_index;
  SDF::Obj* node;
};

// All pages of a tree, for finding them by number at once.
class PageIndex {
public:
  // Numbers go by the /Count entries, right or wrong, unless one can't be true: then the pages themselves
  // count. Null when a node occurs twice.
  static std::shared_ptr<const PageIndex> Make(SDF::Obj& root);
  // The pages themselves count anyway.
  static std::shared_ptr<const PageIndex> MakeWithoutCounts(SDF::Obj& root);

  // Counts from 1. The path leads from the root to the page's place in its parent.
  SDF::Obj* Find(std::uint32_t page_number, std::vector<KidsIndexEntry>& path) const;
  std::uint32_t GetPageCount() const { return static_cast<std::uint32_t>(m_pages.size()); }
  // The nodes that say something else than they hold, and what would be true.
  std::vector<std::pair<SDF::Obj*, std::uint32_t>> GetWrongCounts() const;

private:
  static std::shared_ptr<const PageIndex> Make(SDF::Obj& root, bool trusts_counts);

  struct Node {
    SDF::Obj* node;
    std::size_t parent;
    int kids_index;
  };
  struct Leaf {
    std::uint64_t page_number;
    SDF::Obj* page;
    std::size_t parent;
    int kids_index;
  };
  std::vector<Node> m_nodes;
  // In ascending order.
  std::vector<Leaf> m_pages;
};

// What a document remembers of its page tree until the tree changes. Readers share it.
class PageTreeCache {
public:
  explicit PageTreeCache(SDF::DocImpl& doc);
  ~PageTreeCache();

  // Counts from 1; 0 when the object is no page of the document.
  int GetPageNum(const SDF::Obj& page);
  // Null while walks are cheaper, when a node occurs twice, or when the root isn't the document's. The caller
  // says how many kids its last walk looked at.
  std::shared_ptr<const PageIndex> GetIndex(SDF::Obj& root, std::size_t visited_kids);
  // For a tree with a count that can't be true. Null when the pages can't be counted either.
  std::shared_ptr<const PageIndex> GetIndexWithoutCounts(SDF::Obj& root);
  // For those who change the tree: spares the next lookup the search for changes.
  void Clear();

private:
  // Drops what no longer holds. False when the document has no page tree.
  bool Refresh();

  SDF::DocImpl& m_doc;
  // Recursive, because the walk for page numbers asks for the index when it starts.
  std::recursive_mutex m_mutex;
  SDF::Obj* mp_root = nullptr;
  std::unique_ptr<SDF::SkipPagesCacheIdentifier> mp_identifier;

  // Page numbers are found by one walk that all lookups push on.
  std::unordered_map<const SDF::Obj*, int> m_page_nums;
  std::unique_ptr<PageIterator> mp_walk;

  std::size_t m_visited_kids = 0;
  bool m_index_made = false, m_index_ignores_counts = false;
  std::shared_ptr<const PageIndex> mp_index;
};

}  // namespace flx::PDF
