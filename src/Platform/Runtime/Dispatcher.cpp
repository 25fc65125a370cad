/*
 * Runs queued functions and timers on the thread that made the dispatcher. RunAsync adds a
 * numbered item under the mutex and wakes the loop. ProcessEvents runs what was queued before it
 * began, then the timers that are due, and returns how long the caller may sleep. Run repeats this
 * and waits in between; a foreign loop can call ProcessEvents itself and learn of new work from
 * the wake handler. Timers hold their dispatcher strongly, while it knows them weakly.
 */
#include <algorithm>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include <folivex/Runtime/Dispatcher.h>

#include "Platform/Runtime/Registration.h"

namespace folivex::Internal {

namespace {

class TimerImpl;

class DispatcherImpl final : public Dispatcher, private LiveObject {
public:
  void RunAsync(Priority priority, std::function<void()> function) override {
    {
      // Both queues share one counter, so a single number can separate old items from new ones in
      // either. The lock ends before Wake, which takes the same mutex.
      const std::lock_guard lock(m_mutex);
      (priority == Priority::e_high ? m_high : m_others).push_back({m_next_number++, std::move(function)});
    }
    Wake();
  }
  bool HasThreadAccess() override { return std::this_thread::get_id() == m_thread; }

  Clock::time_point Now() override {
    // Works on a shared copy, so the clock runs without the lock and may be replaced during the
    // call.
    const auto clock = Get(mp_clock);
    return clock && *clock ? (*clock)() : Clock::now();
  }
  void SetClock(std::function<Clock::time_point()> clock) override { Set(mp_clock, std::move(clock)); }
  void SetWakeHandler(std::function<void()> handler) override { Set(mp_wake_handler, std::move(handler)); }

  std::optional<std::chrono::milliseconds> ProcessEvents() override;
  void Run() override;
  void Quit() override {
    {
      const std::lock_guard lock(m_mutex);
      m_is_quitting = true;
    }
    Wake();
  }

  void AddTimer(const Ref<TimerImpl>& timer);

private:
  struct Item {
    std::uint64_t number;
    std::function<void()> function;
  };

  template <class F>
  std::shared_ptr<F> Get(const std::shared_ptr<F>& place) {
    const std::lock_guard lock(m_mutex);
    return place;
  }
  template <class F>
  void Set(std::shared_ptr<F>& place, F function) {
    auto value = std::make_shared<F>(std::move(function));
    const std::lock_guard lock(m_mutex);
    // The old one goes after the lock.
    place.swap(value);
  }

  void Wake() {
    {
      const std::lock_guard lock(m_mutex);
      // Remembered as a flag, since a notification alone would be lost while the loop is still
      // working and not yet waiting.
      m_is_awake = true;
    }
    m_woken.notify_all();
    // Called without the lock, on the thread that brought the work, which need not be the
    // dispatcher's.
    if (const auto handler = Get(mp_wake_handler); handler && *handler) (*handler)();
  }
  // False when nothing was queued before that number.
  bool RunNext(std::uint64_t end);
  void RunTimers();
  std::optional<std::chrono::milliseconds> GetTimeToNext();

  const std::thread::id m_thread = std::this_thread::get_id();
  std::mutex m_mutex;
  std::condition_variable m_woken;
  std::deque<Item> m_high, m_others;
  std::uint64_t m_next_number = 0;
  bool m_is_awake = false;
  bool m_is_quitting = false;
  std::shared_ptr<std::function<Clock::time_point()>> mp_clock;
  std::shared_ptr<std::function<void()>> mp_wake_handler;
  // Those that were started. Only for the dispatcher's thread.
  std::vector<std::weak_ptr<TimerImpl>> m_timers;
};

class TimerImpl final : public DispatcherTimer, private LiveObject {
public:
  explicit TimerImpl(Ref<DispatcherImpl> dispatcher) : m_dispatcher(std::move(dispatcher)) {}

  void SetInterval(std::chrono::milliseconds interval) override {
    m_interval = std::max(interval, std::chrono::milliseconds(0));
    // A running timer begins its whole interval anew.
    if (m_is_running) Start();
  }
  void Start() override {
    // A loop asleep until 1000 must be woken when the timer is now due at 300. When the due time
    // moves back, it wakes at the old time, finds nothing due and sleeps again.
    const auto old_due = std::exchange(m_due, m_dispatcher->Now() + m_interval);
    // The loop may be asleep until the time that it had.
    const bool is_late = m_due < old_due;
    if (!std::exchange(m_is_running, true) || is_late) m_dispatcher->AddTimer(RefTo(this));
  }
  void Stop() override { m_is_running = false; }
  bool IsEnabled() override { return m_is_running; }

  Dispatcher::Clock::time_point GetDue() const { return m_due; }
  void RaiseIfDue(Dispatcher::Clock::time_point now) {
    if (!m_is_running || m_due > now) return;
    // Counts from now, so missed ticks are dropped: with an interval of 100 and a due time of
    // 1000, a call at 1350 ticks once and the next is due at 1450. It is set before the handlers
    // run, so that their own Start or SetInterval stands.
    m_due = now + m_interval;
    Tick.Raise();
  }

private:
  const Ref<DispatcherImpl> m_dispatcher;
  std::chrono::milliseconds m_interval{0};
  Dispatcher::Clock::time_point m_due;
  bool m_is_running = false;
};

void DispatcherImpl::AddTimer(const Ref<TimerImpl>& timer) {
  // A timer that starts again moves to the end rather than being listed twice, which would let it
  // tick twice in a pass with interval 0.
  std::erase_if(m_timers, [&](const auto& known) { return known.lock() == timer; });
  m_timers.emplace_back(timer);
  Wake();
}

bool DispatcherImpl::RunNext(std::uint64_t end) {
  std::function<void()> function;
  {
    const std::lock_guard lock(m_mutex);
    // High priority goes first, but just for items before the end. Numbers rise within a queue, so
    // its front tells enough.
    std::deque<Item>& queue = !m_high.empty() && m_high.front().number < end ? m_high : m_others;
    if (queue.empty() || queue.front().number >= end) return false;
    function = std::move(queue.front().function);
    // Taken out before it runs, so a function that throws isn't run again.
    queue.pop_front();
  }
  // Without the lock, as the function may call RunAsync or Quit.
  function();
  return true;
}

void DispatcherImpl::RunTimers() {
  // Handlers start and stop timers, also this one.
  std::vector<Ref<TimerImpl>> timers;
  for (const auto& timer : m_timers)
    if (Ref<TimerImpl> alive = timer.lock()) timers.push_back(std::move(alive));
  const Clock::time_point now = Now();
  // The earliest due ticks first, and equal ones in the order of the list. RaiseIfDue checks each
  // again, because a handler before it may have stopped or restarted it.
  std::stable_sort(timers.begin(), timers.end(),
                   [](const auto& left, const auto& right) { return left->GetDue() < right->GetDue(); });
  for (const Ref<TimerImpl>& timer : timers) timer->RaiseIfDue(now);
}

std::optional<std::chrono::milliseconds> DispatcherImpl::GetTimeToNext() {
  {
    const std::lock_guard lock(m_mutex);
    if (!m_high.empty() || !m_others.empty()) return std::chrono::milliseconds(0);
  }
  std::erase_if(m_timers, [](const auto& timer) {
    const Ref<TimerImpl> alive = timer.lock();
    return !alive || !alive->IsEnabled();
  });
  std::optional<std::chrono::milliseconds> time;
  const Clock::time_point now = Now();
  for (const auto& timer : m_timers) {
    const Ref<TimerImpl> alive = timer.lock();
    // Rounded up: 0.4 ms left gives 1, where 0 would keep the loop spinning until the time has
    // come.
    const auto rest = std::chrono::ceil<std::chrono::milliseconds>(alive->GetDue() - now);
    // Keeps the smallest so far as the upper bound: rests of 30, 12 and -5 give 30, 12 and 0.
    // Without running timers the result stays empty, and Run waits for a wake.
    time = std::clamp(rest, std::chrono::milliseconds(0), time.value_or(std::chrono::milliseconds::max()));
  }
  return time;
}

std::optional<std::chrono::milliseconds> DispatcherImpl::ProcessEvents() {
  std::uint64_t end;
  {
    const std::lock_guard lock(m_mutex);
    // Cleared before the work, so a wake that comes during it still counts.
    m_is_awake = false;
    // What the functions queue themselves gets this number or a higher one and waits for the next
    // pass, so it can't hold up the timers for ever.
    end = m_next_number;
  }
  try {
    while (RunNext(end)) {
    }
    RunTimers();
  } catch (...) {
    // For what is left.
    Wake();
    throw;
  }
  return GetTimeToNext();
}

void DispatcherImpl::Run() {
  while (true) {
    const std::optional<std::chrono::milliseconds> time = ProcessEvents();
    std::unique_lock lock(m_mutex);
    const auto has_work = [this] { return m_is_awake || m_is_quitting; };
    if (time) {
      // A very long time could overflow when added to the clock. After an hour the loop just works
      // out the rest again.
      m_woken.wait_for(lock, std::min<std::chrono::milliseconds>(*time, std::chrono::hours(1)), has_work);
    } else {
      m_woken.wait(lock, has_work);
    }
    // Reset for another Run. A Quit that came before Run lets one pass happen first.
    if (std::exchange(m_is_quitting, false)) return;
  }
}

// Weak, so the thread doesn't keep its dispatcher alive. New gives the same one as long as
// somebody holds it.
thread_local std::weak_ptr<DispatcherImpl> current_dispatcher;

struct DispatcherStatics final : Dispatcher::Statics {
  Ref<Dispatcher> New() override {
    Ref<DispatcherImpl> dispatcher = current_dispatcher.lock();
    if (!dispatcher) current_dispatcher = dispatcher = Make<DispatcherImpl>();
    return dispatcher;
  }
  Ref<Dispatcher> GetForCurrentThread() override { return Ref<Dispatcher>(current_dispatcher.lock()); }
};
Registration<DispatcherStatics> dispatcher_registration;

struct TimerStatics final : DispatcherTimer::Statics {
  Ref<DispatcherTimer> New() override {
    Ref<DispatcherImpl> dispatcher = current_dispatcher.lock();
    if (!dispatcher) throw Exception(E_FAIL, "A timer needs a thread with a dispatcher");
    return Make<TimerImpl>(std::move(dispatcher));
  }
};
Registration<TimerStatics> timer_registration;

}  // namespace

}  // namespace folivex::Internal
