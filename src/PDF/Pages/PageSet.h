#pragma once
#include <cstdint>
#include <vector>

namespace flx::PDF {

// The pages that an operation works on, by numbers that count from 1. Order and repetitions matter.
class PageSet {
public:
  enum Filter : std::uint32_t { e_all, e_even, e_odd };

  PageSet() = default;
  explicit PageSet(std::uint32_t one_page) { AddPage(one_page); }
  PageSet(std::uint32_t first, std::uint32_t last, Filter filter = e_all) { AddRange(first, last, filter); }

  void AddPage(std::uint32_t one_page);
  // Both ends belong to the range.
  void AddRange(std::uint32_t first, std::uint32_t last, Filter filter = e_all);

  PageSet GetSortedUnique() const;
  // Without the numbers above the maximum.
  PageSet Restrict(std::uint32_t maximum) const;

  const std::vector<std::uint32_t>& GetPages() const { return m_pages; }

private:
  std::vector<std::uint32_t> m_pages;
};

}  // namespace flx::PDF
