/*
 * Checks the growth, element handling and limits of a vector that can keep its first elements
 * inline. Capacities are recorded as text while elements are pushed, so a whole growth sequence is
 * compared at once. Strings, unique pointers and nested vectors then go through growth, copies and
 * moves, where a bytewise copy would break ownership. Refused sizes must leave the contents as
 * they were.
 */
#include "Common/Memory/FlexVector.h"

#include <gtest/gtest.h>

#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include "Common/Exception.h"

namespace flx {
namespace {

struct Large {
  char bytes[200];
};

template <class T, std::uint32_t inline_count>
std::string Capacities(int pushes) {
  FlexVector<T, inline_count> vector;
  std::string capacities;
  std::uint32_t last = 0;
  for (int i = 0; i < pushes; ++i) {
    vector.PushBack(T{});
    // Starting from 0, this records just the changes, so the text lists each capacity once.
    if (vector.Capacity() != last) capacities += std::to_string(last = vector.Capacity()) + " ";
  }
  return capacities;
}

TEST(FlexVector, DoublesItsCapacity) {
  // The first capacity depends on the element size: 16 for 8 bytes, 1 for 200 bytes. Inline slots
  // replace that start, and 128 of them have already given way to 256 by the 128th push.
  EXPECT_EQ((Capacities<std::uint64_t, 0>(33)), "16 32 64 ");
  EXPECT_EQ((Capacities<Large, 0>(3)), "1 2 4 ");
  EXPECT_EQ((Capacities<std::uint64_t, 128>(128)), "128 256 ");
}

TEST(FlexVector, ResizeClearsNewElementsAndKeepsTheCapacity) {
  FlexVector<int> vector;
  for (int i = 1; i <= 7; ++i) vector.PushBack(i);
  vector.Resize(5);
  // The slots that held 6 and 7 are used again and must read 0.
  vector.Resize(10);
  EXPECT_EQ(std::vector<int>(vector.begin(), vector.end()), (std::vector<int>{1, 2, 3, 4, 5, 0, 0, 0, 0, 0}));
  vector.Resize(40);
  vector.Resize(5);
  EXPECT_EQ(vector.Capacity(), 64U);
}

TEST(FlexVector, ChecksAccess) {
  FlexVector<int> vector;
  for (int i = 0; i < 3; ++i) vector.PushBack(i);
  EXPECT_EQ(vector.At(2), 2);
  for (const int index : {-1, 3}) {
    try {
      vector.At(index);
      ADD_FAILURE() << index;
    } catch (const std::runtime_error& e) {
      EXPECT_STREQ(e.what(), "Out of bounds access in FlexVector");
    }
  }
}

// Strings find out about elements that are lost, destroyed twice or copied bytewise.
template <std::uint32_t inline_count>
void MoveElementsAbout() {
  using Vector = FlexVector<std::string, inline_count>;
  Vector vector;
  for (int i = 0; i < 20; ++i) vector.PushBack(std::string(i, 'x'));
  // The source lies inside the vector itself: elements 18 and 19 are repeated at 20 and 21.
  vector.Append(vector.Data() + 18, 2);
  vector.PushBack(vector[3]);
  ASSERT_EQ(vector.Size(), 23U);
  EXPECT_EQ(vector[21], std::string(19, 'x'));
  EXPECT_EQ(vector[22], "xxx");

  Vector copy = vector;
  vector.Resize(2);
  // Slot 2 held "xx" before the shrinking; the new element must be an empty string.
  vector.Resize(3);
  EXPECT_EQ(vector[2], "");
  Vector moved = std::move(copy);
  EXPECT_EQ(copy.Size(), 0U);  // NOLINT(bugprone-use-after-move)
  EXPECT_EQ(moved[20], std::string(18, 'x'));
  moved = std::move(vector);
  EXPECT_EQ(moved.Size(), 3U);
  EXPECT_EQ(moved[1], "x");
  // A vector that was moved from must still accept an assignment.
  vector = moved;
  EXPECT_EQ(vector[1], "x");
}

TEST(FlexVector, MovesOwningElements) {
  // With 23 elements, the inline storage is absent, outgrown, or large enough throughout.
  MoveElementsAbout<0>();
  MoveElementsAbout<2>();
  MoveElementsAbout<64>();

  FlexVector<std::unique_ptr<int>> pointers;
  for (int i = 0; i < 40; ++i) pointers.PushBack(std::make_unique<int>(i));
  EXPECT_EQ(*pointers[39], 39);
  FlexVector<FlexVector<int, 2>> nested;
  // PushBack returns the new element, so the number goes into the inner vector.
  for (int i = 0; i < 40; ++i) nested.PushBack({}).PushBack(i);
  EXPECT_EQ(nested[39][0], 39);
}

TEST(FlexVector, CopyGrowsByTheRule) {
  FlexVector<std::uint64_t> vector;
  vector.Resize(3);
  vector.Reserve(100);
  // The copy sizes itself for 3 elements and ignores the 100 reserved in the source.
  EXPECT_EQ(FlexVector<std::uint64_t>(vector).Capacity(), 16U);
}

TEST(FlexVector, RefusesImpossibleSizesHostile) {
  FlexVector<std::uint64_t> vector;
  vector.PushBack(7);
  // At 8 bytes each, the first size needs 2^32 bytes, which is 0 in 32 bits; the second needs 2^64
  // + 8, which is 8 in 64 bits.
  for (const std::uint64_t size : {0x20000000ULL, 0x2000000000000001ULL, ~0ULL}) {
    EXPECT_THROW(vector.Resize(size), Common::BadAllocException) << size;
  }
  EXPECT_EQ(vector.Size(), 1U);
  EXPECT_EQ(vector[0], 7U);
}

}  // namespace
}  // namespace flx
