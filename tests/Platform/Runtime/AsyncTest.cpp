/*
 * Runs jobs with RunAsync and checks how their results, failures and completion reach the caller.
 * Get waits for the job and returns its result or throws its exception, while SetCompleted has a
 * handler called instead. Jobs run on a pool of threads, but a handler set on a thread with a
 * Dispatcher is run by that dispatcher.
 */
#include <folivex/Runtime/Async.h>

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <thread>

#include <folivex/Runtime/Dispatcher.h>

namespace folivex {
namespace {

TEST(Async, DeliversResultsAndFailures) {
  const Ref<IAsyncOperation<int>> answer = RunAsync([] { return 42; });
  EXPECT_EQ(answer->Get(), 42);
  EXPECT_EQ(answer->Get(), 42);
  EXPECT_EQ(answer->GetStatus(), AsyncStatus::e_completed);

  const Ref<IAsyncAction> failing = RunAsync([] { throw Exception(E_INVALIDARG, "Odd"); });
  // The failure is kept and thrown anew at each Get.
  for (int i = 0; i < 2; ++i) {
    try {
      failing->Get();
      FAIL();
    } catch (const Exception& failure) {
      EXPECT_EQ(failure.GetHResult(), E_INVALIDARG);
      EXPECT_STREQ(failure.what(), "Odd");
    }
  }
  EXPECT_EQ(failing->GetStatus(), AsyncStatus::e_error);
}

TEST(Async, FreesTheJobBeforeItCompletes) {
  for (int i = 0; i < 100; ++i) {
    auto held = std::make_shared<int>();
    const std::weak_ptr<int> watched = held;
    RunAsync([held = std::move(held)] {})->Get();
    // Fails if a thread still holds the job when Get returns. That depends on timing, hence the
    // many rounds.
    EXPECT_TRUE(watched.expired());
  }
}

// It has none of its parent's threads.
TEST(Async, WorksInAForkedChild) {
  // Starts the pool before the fork, so that the child inherits its state but not its threads.
  RunAsync([] {})->Get();
  // Otherwise the child would write the buffered output a second time when it exits.
  std::fflush(nullptr);
  const pid_t child = fork();
  if (child == 0) {
    // Ends a child that hangs, which the parent then sees as a signal.
    alarm(20);
    const int answer = RunAsync([] { return 42; })->Get();
    // Waits for the pool.
    std::exit(answer);
  }
  int status = 0;
  ASSERT_EQ(waitpid(child, &status, 0), child);
  EXPECT_TRUE(WIFEXITED(status)) << "signal " << WTERMSIG(status);
  EXPECT_EQ(WEXITSTATUS(status), 42);
}

// No job ends before all 40 have started, so a pool that stops at fewer threads would hang here.
TEST(AsyncThreads, JobsMayWaitForLaterOnes) {
  constexpr int job_count = 40;
  std::atomic<int> arrived = 0;
  std::vector<Ref<IAsyncAction>> actions;
  for (int i = 0; i < job_count; ++i) {
    actions.push_back(RunAsync([&] {
      ++arrived;
      while (arrived < job_count) std::this_thread::yield();
    }));
  }
  for (const Ref<IAsyncAction>& action : actions) action->Get();
}

TEST(AsyncThreads, CallsTheHandlerOnce) {
  for (int i = 0; i < 200; ++i) {
    std::atomic<int> call_count = 0;
    const Ref<IAsyncAction> action = RunAsync([] {});
    // In odd rounds the job is done before the handler is set; in even ones either may come first.
    if (i % 2 != 0) action->Get();
    action->SetCompleted([&] { ++call_count; });
    while (call_count == 0) std::this_thread::yield();
    std::this_thread::yield();
    EXPECT_EQ(call_count, 1);
  }
}

TEST(AsyncThreads, HandlersOfUIThreadsRunThere) {
  const Ref<Dispatcher> dispatcher = Dispatcher::New();
  std::thread::id thread;
  const Ref<IAsyncAction> action = RunAsync([] {});
  action->SetCompleted([&] {
    thread = std::this_thread::get_id();
    dispatcher->Quit();
  });
  // Returns only because the handler calls Quit, which it can do only if it was queued here.
  dispatcher->Run();
  EXPECT_EQ(thread, std::this_thread::get_id());
}

}  // namespace
}  // namespace folivex
