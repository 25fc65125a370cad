#include "Platform/Random.h"

#include <set>
#include <vector>

#include <gtest/gtest.h>

namespace flx::Platform {
namespace {

TEST(Random, FillsAllBytesAnewEachTime) {
  // More than one system call delivers, and long enough that no byte value is missing by chance.
  std::vector<std::uint8_t> first(1 << 20), second(1 << 20);
  FillRandom(first);
  FillRandom(second);
  EXPECT_NE(first, second);
  EXPECT_EQ(std::set<std::uint8_t>(first.end() - 65536, first.end()).size(), 256u);
  FillRandom({});
}

}  // namespace
}  // namespace flx::Platform
