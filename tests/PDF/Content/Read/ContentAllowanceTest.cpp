/*
 * Checks the limit on how much content a page may take to draw, which grows with the bytes that
 * the file stores for it. One helper plays a page that enters the same form again and again, and
 * another test uses up the allowance on twenty pages in turn.
 */
#include "PDF/Content/Read/ContentAllowance.h"

#include <gtest/gtest.h>

#include <vector>

#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"
#include "SDF/StdName.h"

namespace flx::PDF {
namespace {

// A page that draws one form over and over.
bool IsTooMuch(std::size_t stored_size, int count, int element_count) {
  SDF::SDFDoc doc;
  const std::vector<std::uint8_t> calls(stored_size, ' '), symbol(10, ' ');
  SDF::Obj* const page = doc.CreateIndirectDict();
  page->Put(SDF::e_Contents, doc.CreateIndirectStream(calls));
  const SDF::Obj* const form = doc.CreateIndirectStream(symbol);
  ContentAllowance allowance;
  // The 7.5 million elements of 1,500,000 forms are too many for a page of 1000 stored bytes, but
  // not for one of 3,000,000.
  allowance.Restart(page);
  for (int i = 0; i < count; ++i) {
    allowance.Enter(form);
    allowance.SpendOnElements(element_count);
  }
  return allowance.IsUsedUp();
}

TEST(ContentAllowance, GrowsWithWhatTheFileStores) {
  EXPECT_FALSE(IsTooMuch(1000, 100'000, 5)) << "symbols of a plan";
  EXPECT_FALSE(IsTooMuch(3'000'000, 1'500'000, 5)) << "the markers of a plot, which take five bytes each";
  EXPECT_TRUE(IsTooMuch(1000, 1'500'000, 5)) << "forms that multiply";
  EXPECT_TRUE(IsTooMuch(1000, 1000, 10'000)) << "a large form over and over";
}

TEST(ContentAllowance, LeavesLessToThePagesAfterOneThatIsTooMuch) {
  ContentAllowance allowance;
  std::uint64_t counts[20] = {}, sum = 0;
  for (std::uint64_t& count : counts) {
    allowance.Restart();
    for (; !allowance.IsUsedUp(); ++count) allowance.SpendOnElements(100);
    sum += count;
  }
  // Nineteen further pages get less than the first one together, yet the last still gets
  // something.
  EXPECT_LT(sum, 2 * counts[0]);
  EXPECT_GT(counts[19], 0u);
}

}  // namespace
}  // namespace flx::PDF
