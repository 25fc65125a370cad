#include "Platform/IsolatedCall.h"

#include <gtest/gtest.h>

#include <atomic>
#include <csignal>
#include <cstdlib>
#include <stdexcept>

#include <fcntl.h>
#include <unistd.h>

namespace flx::Platform {
namespace {

TEST(IsolatedCall, ReturnsResultsThroughSharedMemory) {
  const auto shared = AllocateShared(10000);
  int own = 1;
  EXPECT_TRUE(RunIsolated(
      [&] {
        shared[9999] = 7;
        own = 2;
        return true;
      },
      1));
  EXPECT_EQ(shared[9999], 7);
  EXPECT_EQ(own, 1);
  EXPECT_FALSE(RunIsolated([] { return false; }, 1));
  EXPECT_FALSE(RunIsolated([]() -> bool { throw std::runtime_error(""); }, 1));
}

TEST(IsolatedCallHostile, SurvivesWhatTheCallDoes) {
  EXPECT_FALSE(RunIsolated([]() -> bool { std::abort(); }, 1));
  EXPECT_FALSE(RunIsolated([]() -> bool { __builtin_trap(); }, 1));
  EXPECT_FALSE(RunIsolated(
      [] {
        for (std::atomic<unsigned> i = 0;;) ++i;
        return true;
      },
      1));
  // It can't reach files.
  EXPECT_FALSE(RunIsolated([] { return open("/dev/null", O_RDONLY) >= 0; }, 1));
}

TEST(IsolatedCall, WorksWhereTheAppIgnoresItsChildren) {
  const auto old_handler = std::signal(SIGCHLD, SIG_IGN);
  EXPECT_TRUE(RunIsolated([] { return true; }, 1));
  std::signal(SIGCHLD, old_handler);
}

}  // namespace
}  // namespace flx::Platform
