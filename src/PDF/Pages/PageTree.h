#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <unordered_map>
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

// An entry of a node's /Kids, or null when it is damaged.
SDF::Obj* FindPageTreeKid(std::size_t index, const SDF::Obj& kids);
// The same, but a damaged one counts as a blank page and yields the document's placeholder.
SDF::Obj* GetPageTreeKid(std::size_t index, const SDF::Obj& node, const SDF::Obj& kids);

// A step from a node of the page tree to one of its kids.
struct KidsIndexEntry {
  int kids_index;
  SDF::Obj* node;
};

// All pages of a tree, for finding them by number at once. Numbers go by the /Count entries, right or wrong.
class PageIndex {
public:
  // Null when a node occurs twice.
  static std::shared_ptr<const PageIndex> Make(SDF::Obj& root);

  // Counts from 1. The path leads from the root to the page's place in its parent.
  SDF::Obj* Find(std::uint32_t page_number, std::vector<KidsIndexEntry>& path) const;

private:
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
  bool m_index_made = false;
  std::shared_ptr<const PageIndex> mp_index;
};

}  // namespace flx::PDF
