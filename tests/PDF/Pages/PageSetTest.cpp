/*
 * Checks that a PageSet collects page numbers in the order given, filters ranges by parity, and
 * stays as it was when a range is refused.
 */
#include "PDF/Pages/PageSet.h"

#include <gtest/gtest.h>

#include "Common/Exception.h"

namespace flx::PDF {
namespace {

using Pages = std::vector<std::uint32_t>;

// A first page of 0 passes with the odd filter, which skips it. The last case ends at the largest
// 32-bit number, where a counter that steps past the end would wrap to 0.
TEST(PageSet, AddsRanges) {
  const struct {
    std::uint32_t first, last;
    PageSet::Filter filter;
    Pages pages;
  } cases[] = {
      {1, 6, PageSet::e_all, {1, 2, 3, 4, 5, 6}},
      {1, 6, PageSet::e_even, {2, 4, 6}},
      {1, 6, PageSet::e_odd, {1, 3, 5}},
      {1, 6, static_cast<PageSet::Filter>(3), {}},
      {5, 3, PageSet::e_all, {}},
      {0, 3, PageSet::e_odd, {1, 3}},
      {4294967294, 4294967295, PageSet::e_all, {4294967294, 4294967295}},
  };
  for (const auto& c : cases) EXPECT_EQ(PageSet(c.first, c.last, c.filter).GetPages(), c.pages) << c.first;
}

TEST(PageSet, RefusesPageZero) {
  PageSet pages(3);
  try {
    pages.AddRange(0, 3);
    ADD_FAILURE();
  } catch (const Common::Exception& e) {
    EXPECT_EQ(e.GetMessage(), "Page numbers can't be equal to zero");
    EXPECT_EQ(e.GetCondition(), "one_page > 0");
    EXPECT_EQ(e.GetFunction(), "flx::PDF::PageSet::AddPage");
  }
  EXPECT_EQ(pages.GetPages(), Pages{3});
}

TEST(PageSet, RefusesRangesThatNoDocumentHas) {
  PageSet pages(3);
  EXPECT_THROW(pages.AddRange(1, 0xFFFFFFFF), Common::Exception);
  EXPECT_EQ(pages.GetPages(), Pages{3});
}

// Restrict drops both 3s but keeps the order, and returns a set of its own: the 3 is still there
// for GetSortedUnique.
TEST(PageSet, KeepsOrderUntilSorted) {
  PageSet pages(3);
  for (const std::uint32_t page : {1, 3, 2}) pages.AddPage(page);
  EXPECT_EQ(pages.GetPages(), (Pages{3, 1, 3, 2}));
  EXPECT_EQ(pages.Restrict(2).GetPages(), (Pages{1, 2}));
  EXPECT_EQ(pages.GetSortedUnique().GetPages(), (Pages{1, 2, 3}));
}

}  // namespace
}  // namespace flx::PDF
