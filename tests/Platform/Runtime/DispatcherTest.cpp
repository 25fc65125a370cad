/*
 * Checks the order in which a Dispatcher runs queued functions and timers, and when its loop is
 * woken. Most tests call ProcessEvents by hand: it runs what is due and returns the time until it
 * is needed again, zero if more is waiting, or nothing if there is no work. The fixture replaces
 * the clock by a variable, so time passes only when a test moves it. The last test uses Run and a
 * second thread instead.
 */
#include <folivex/Runtime/Dispatcher.h>

#include <gtest/gtest.h>

#include <string>
#include <thread>

namespace folivex {
namespace {

using std::chrono::milliseconds;

struct DispatcherTest : testing::Test {
  DispatcherTest() {
    dispatcher->SetClock([this] { return now; });
  }
  void Post(const char* name, Dispatcher::Priority priority = Dispatcher::Priority::e_normal) {
    dispatcher->RunAsync(priority, [=, this] { log += name; });
  }

  const Ref<Dispatcher> dispatcher = Dispatcher::New();
  Dispatcher::Clock::time_point now{};
  std::string log;
};

TEST_F(DispatcherTest, BelongsToItsThread) {
  EXPECT_EQ(Dispatcher::GetForCurrentThread(), dispatcher);
  // A thread has one dispatcher, and New returns the one that exists.
  EXPECT_EQ(Dispatcher::New(), dispatcher);
  EXPECT_TRUE(dispatcher->HasThreadAccess());
  std::thread([&] {
    EXPECT_EQ(Dispatcher::GetForCurrentThread(), nullptr);
    EXPECT_FALSE(dispatcher->HasThreadAccess());
    EXPECT_THROW(DispatcherTimer::New(), Exception);
  }).join();
}

TEST_F(DispatcherTest, RunsWhatWasQueuedBefore) {
  Post("a");
  // The first pass runs h, a, this function and b. What it queues waits for the second pass, even
  // H with its high priority, so work that queues more work can't hold up the loop.
  dispatcher->RunAsync(Dispatcher::Priority::e_normal, [&] {
    Post("H", Dispatcher::Priority::e_high);
    Post("n");
  });
  Post("b");
  Post("h", Dispatcher::Priority::e_high);
  EXPECT_EQ(dispatcher->ProcessEvents(), milliseconds(0));
  EXPECT_EQ(log, "hab");
  EXPECT_EQ(dispatcher->ProcessEvents(), std::nullopt);
  EXPECT_EQ(log, "habHn");
}

TEST_F(DispatcherTest, GoesOnAfterAFailure) {
  int wake_count = 0;
  dispatcher->RunAsync(Dispatcher::Priority::e_normal, [] { throw 1; });
  Post("a");
  // Set after the queueing, so that it counts only the call caused by the failure. Without that
  // call a sleeping loop would leave "a" waiting.
  dispatcher->SetWakeHandler([&] { ++wake_count; });
  EXPECT_THROW(dispatcher->ProcessEvents(), int);
  EXPECT_EQ(wake_count, 1);
  dispatcher->ProcessEvents();
  EXPECT_EQ(log, "a");
}

TEST_F(DispatcherTest, TimersTick) {
  Ref<DispatcherTimer> slow = DispatcherTimer::New(), quick = DispatcherTimer::New();
  slow->SetInterval(milliseconds(50));
  slow->Tick.Add([&] { log += "s"; });
  quick->SetInterval(milliseconds(20));
  quick->Tick.Add([&] {
    log += "q";
    // Stops the timer from within its own tick, so only the slow one decides the rest from then
    // on.
    if (log == "qq") quick->Stop();
  });
  slow->Start();
  quick->Start();
  // The rest is the time to the nearest tick. At 40 ms the quick timer stops, and the slow one is
  // due in 10. The last step goes from 50 to 120 ms: the tick due at 100 comes late, once, and the
  // next is counted from 120, so the rest is 50 and not 30.
  const struct {
    int advance;
    const char* log;
    std::optional<milliseconds> rest;
  } steps[] = {
      {0, "", milliseconds(20)},    {19, "", milliseconds(1)},     {1, "q", milliseconds(20)},
      {20, "qq", milliseconds(10)}, {10, "qqs", milliseconds(50)}, {70, "qqss", milliseconds(50)},
  };
  for (const auto& step : steps) {
    now += milliseconds(step.advance);
    EXPECT_EQ(dispatcher->ProcessEvents(), step.rest) << step.log;
    EXPECT_EQ(log, step.log);
  }
  // Once nobody keeps it, it stops.
  slow = nullptr;
  now += milliseconds(500);
  EXPECT_EQ(dispatcher->ProcessEvents(), std::nullopt);
  EXPECT_EQ(log, "qqss");
}

// A loop that sleeps until a timer is due must hear when that comes sooner.
TEST_F(DispatcherTest, ShorterIntervalsWakeTheLoop) {
  int wake_count = 0;
  dispatcher->SetWakeHandler([&] { ++wake_count; });
  const Ref<DispatcherTimer> timer = DispatcherTimer::New();
  timer->SetInterval(milliseconds(1000));
  timer->Start();
  EXPECT_EQ(wake_count, 1);
  timer->SetInterval(milliseconds(2000));
  // A later tick needs no wake, as the loop gets up in time anyway.
  EXPECT_EQ(wake_count, 1);
  timer->SetInterval(milliseconds(10));
  EXPECT_EQ(wake_count, 2);
  EXPECT_EQ(dispatcher->ProcessEvents(), milliseconds(10));
}

TEST_F(DispatcherTest, TimersMayGoWhileTheyTick) {
  Ref<DispatcherTimer> timer = DispatcherTimer::New();
  timer->Tick.Add([&] {
    log += "t";
    // Drops the last reference to the timer while its handler runs, so the dispatcher has to keep
    // it alive until the handler returns.
    timer = nullptr;
  });
  timer->Start();
  dispatcher->ProcessEvents();
  dispatcher->ProcessEvents();
  EXPECT_EQ(log, "t");
}

TEST(DispatcherThreads, RunLastsUntilQuit) {
  const Ref<Dispatcher> dispatcher = Dispatcher::New();
  int count = 0;
  std::thread other([&] {
    for (int i = 0; i < 1000; ++i) dispatcher->RunAsync(Dispatcher::Priority::e_normal, [&] { ++count; });
    // Queued last with the same priority, so all 1000 functions run before it. They change count
    // on the dispatcher's thread only, which is why it needs no lock.
    dispatcher->RunAsync(Dispatcher::Priority::e_normal, [&] { dispatcher->Quit(); });
  });
  dispatcher->Run();
  other.join();
  EXPECT_EQ(count, 1000);
}

}  // namespace
}  // namespace folivex
