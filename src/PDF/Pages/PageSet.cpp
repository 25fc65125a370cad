/*
 * Collects page numbers in the order given, and makes sorted or limited copies that leave the set
 * itself unchanged.
 */
#include "PDF/Pages/PageSet.h"

#include <algorithm>

#include "Common/Exception.h"

namespace flx::PDF {

void PageSet::AddPage(std::uint32_t one_page) {
  FLX_CHECK(one_page > 0, "Page numbers can't be equal to zero");
  m_pages.push_back(one_page);
}

void PageSet::AddRange(std::uint32_t first, std::uint32_t last, Filter filter) {
  if (filter > e_odd) return;
  constexpr std::uint32_t max_size = 1 << 24;
  // With first above last the loop adds nothing, so the size isn't tested.
  FLX_CHECK(first > last || last - first < max_size, "Page number out of range");
  // Wider than the numbers, for the last one may be the largest there is.
  for (std::uint64_t page = first; page <= last; ++page) {
    // From 1 to 5, e_odd adds 1, 3 and 5. A zero that the filter lets through throws in AddPage.
    if (filter == e_all || (page % 2 == 1) == (filter == e_odd)) AddPage(static_cast<std::uint32_t>(page));
  }
}

PageSet PageSet::GetSortedUnique() const {
  PageSet sorted = *this;
  std::sort(sorted.m_pages.begin(), sorted.m_pages.end());
  // std::unique only drops equal neighbours, hence the sort.
  sorted.m_pages.erase(std::unique(sorted.m_pages.begin(), sorted.m_pages.end()), sorted.m_pages.end());
  return sorted;
}

PageSet PageSet::Restrict(std::uint32_t maximum) const {
  PageSet restricted = *this;
  std::erase_if(restricted.m_pages, [maximum](std::uint32_t page) { return page > maximum; });
  return restricted;
}

}  // namespace flx::PDF
