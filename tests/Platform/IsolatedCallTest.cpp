/*
 * Runs code in separate processes and checks what comes back from them. RunIsolated makes one
 * call, and an IsolatedWorker does a series of tasks in the same process. Changes to ordinary
 * memory stay in that process; results come back through AllocateShared or the worker's output. A
 * call that doesn't return true, however it ends, gives false.
 */
#include "Platform/IsolatedCall.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstdlib>
#include <stdexcept>
#include <vector>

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
        // This changes the copy in the other process, though the variable is captured by
        // reference.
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
        // The loop has to be ended from outside. Without the atomic, C++ would let the compiler
        // assume that it ends.
        for (std::atomic<unsigned> i = 0;;) ++i;
        return true;
      },
      1));
  // It can't reach files.
  EXPECT_FALSE(RunIsolated([] { return open("/dev/null", O_RDONLY) >= 0; }, 1));
}

TEST(IsolatedCall, WorksWhereTheAppIgnoresItsChildren) {
  // The system then discards the exit status of children, so waiting for one can't tell how it
  // ended.
  const auto old_handler = std::signal(SIGCHLD, SIG_IGN);
  EXPECT_TRUE(RunIsolated([] { return true; }, 1));
  std::signal(SIGCHLD, old_handler);
}

bool Reverse(std::span<const std::uint8_t> input, std::span<std::uint8_t> output) {
  static int call_count = 0;
  std::reverse_copy(input.begin(), input.end(), output.begin());
  // The count grows only if the process stays the same between tasks.
  output.back() = static_cast<std::uint8_t>(++call_count);
  return true;
}

TEST(IsolatedWorker, DoesAllTasksInOneProcess) {
  IsolatedWorker worker;
  for (std::uint8_t i = 1; i <= 3; ++i) {
    const std::uint8_t input[] = {i, 2, 3};
    std::vector<std::uint8_t> output(5, 9);
    ASSERT_TRUE(worker.Run(Reverse, input, output));
    // For i = 2 the input 2, 3, 2 reversed gives 3, 2, 2, and the last byte is the second call.
    // The fourth is 0 rather than 9, as the old contents of the output don't reach the task.
    EXPECT_EQ(output, (std::vector<std::uint8_t>{3, 2, i, 0, i}));
  }
}

TEST(IsolatedWorkerHostile, GivesUpAfterAFailure) {
  const struct {
    const char* name;
    IsolatedWorker::Task task;
  } cases[] = {
      {"says so", [](auto, auto) { return false; }},
      {"throws", [](auto, auto) -> bool { throw std::runtime_error(""); }},
      {"crashes", [](auto, auto) -> bool { __builtin_trap(); }},
      {"ends its process", [](auto, auto) -> bool { _exit(0); }},
      {"reaches files", [](auto, auto) { return open("/dev/null", O_RDONLY) >= 0 || write(1, "", 0) == 0; }},
  };
  for (const auto& c : cases) {
    IsolatedWorker worker;
    std::uint8_t bytes[5] = {};
    EXPECT_TRUE(worker.Run(Reverse, {}, bytes)) << c.name;
    EXPECT_FALSE(worker.Run(c.task, {}, bytes)) << c.name;
    // The same task worked before the failure, but the worker isn't started anew.
    EXPECT_FALSE(worker.Run(Reverse, {}, bytes)) << c.name;
  }
}

}  // namespace
}  // namespace flx::Platform
