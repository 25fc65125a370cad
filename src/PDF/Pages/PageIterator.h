#pragma once
#include <cstdint>
#include <vector>

#include "PDF/Pages/Page.h"
#include "PDF/Pages/PageTree.h"

namespace flx::PDF {

// A position among the pages of a document. The end is page number 0.
//
// After the page tree was edited, only iterators that the edit returned are good.
class PageIterator {
public:
  // On a page, counted from 1, or at the end when there is no such page. The root may be null.
  PageIterator(SDF::Obj* root, std::uint32_t page_number);

  std::uint32_t GetPageNumber() const { return m_page_number; }
  // The root of the page tree at the end.
  const Page& operator*() const { return m_page; }
  const Page* operator->() const { return &m_page; }

  PageIterator& operator++() {
    increment();
    return *this;
  }
  // From the end to the last page.
  PageIterator& operator--() {
    decrement();
    return *this;
  }
  bool operator==(const PageIterator& other) const {
    return m_page_number == other.m_page_number && m_page.mp_leaf_node == other.m_page.mp_leaf_node;
  }

  // The way from the root to the page; empty when the root itself is the page.
  const std::vector<KidsIndexEntry>& GetPath() const { return m_page_pos; }
  int GetLastKidsIndex() const;
  int GetKidsIndex(int stack_idx) const;
  SDF::Obj* GetRoot() const { return m_root; }

private:
  // Apps see these names when a step fails.
  void increment();  // NOLINT(readability-identifier-naming)
  void decrement();  // NOLINT(readability-identifier-naming)
  SDF::Obj* Find(std::uint32_t page_number);
  SDF::Obj* FindByCounts(std::uint32_t page_number, std::size_t& visited_kids, bool& are_counts_credible);
  SDF::Obj* NextLeaf();
  SDF::Obj* PrevLeaf();
  bool IsOnPath(const SDF::Obj* node) const;
  void MoveToEnd();

  std::vector<KidsIndexEntry> m_page_pos;
  SDF::Obj* m_root;
  std::uint32_t m_page_number;
  Page m_page;
};

}  // namespace flx::PDF
