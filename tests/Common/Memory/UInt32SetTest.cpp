/*
 * Compares the set with std::set after repeated inserts, starting from expected counts that are
 * too low, zero or generous.
 */
#include "Common/Memory/UInt32Set.h"

#include <gtest/gtest.h>

#include <set>

namespace flx {
namespace {

TEST(UInt32Set, HoldsEachKeyOnce) {
  for (const std::uint32_t expected_count : {0U, 1U, 3U, 5000U}) {
    UInt32Set set(expected_count);
    std::set<std::uint32_t> expected;
    // Many of these fall on the same slot.
    for (std::uint32_t i = 0; i < 3000; ++i) {
      // Gives 1000 different keys, each inserted three times; i = 0 wraps to 0xFFFFFFFF.
      const std::uint32_t key = (i % 1000) * 4096 + i % 2 - 1;
      set.Insert(key);
      expected.insert(key);
    }
    FlexVector<std::uint32_t> keys;
    keys.PushBack(5);
    // GetKeys appends behind the 5 and returns how many keys it added.
    EXPECT_EQ(set.GetKeys(keys), expected.size());
    EXPECT_EQ(keys[0], 5U);
    EXPECT_EQ(std::set<std::uint32_t>(keys.begin() + 1, keys.end()), expected);
    EXPECT_EQ(keys.Size(), expected.size() + 1);
  }
}

}  // namespace
}  // namespace flx
