#include "PDF/Content/Read/ContentAllowance.h"

#include <gtest/gtest.h>

namespace flx::PDF {
namespace {

TEST(ContentAllowance, StopsOnlyFormsThatMultiply) {
  const struct {
    const char* name;
    std::uint64_t element_count;
    std::size_t depth;
    bool is_too_much;
  } cases[] = {
      {"right on the page", 1'000'000'000, 0, false},
      {"a map in one form", 20'000'000, 1, false},
      {"symbols of a form's parts", 2'000'000, 3, false},
      {"ten forms in each of ten, seven times", 10'000'000, 7, true},
  };
  for (const auto& c : cases) {
    ContentAllowance allowance;
    allowance.Spend(c.element_count, c.depth);
    EXPECT_EQ(allowance.IsUsedUp(), c.is_too_much) << c.name;
  }
}

TEST(ContentAllowance, LeavesLessToThePagesAfterOneThatIsTooMuch) {
  ContentAllowance allowance;
  std::uint64_t counts[20] = {}, sum = 0;
  for (std::uint64_t& count : counts) {
    allowance.Restart();
    for (; !allowance.IsUsedUp(); ++count) allowance.Spend(100, 2);
    sum += count;
  }
  EXPECT_LT(sum, 2 * counts[0]);
  EXPECT_GT(counts[19], 0u);
}

}  // namespace
}  // namespace flx::PDF
