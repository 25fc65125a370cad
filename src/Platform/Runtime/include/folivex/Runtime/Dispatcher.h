#pragma once
#include <chrono>
#include <functional>
#include <optional>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/Event.h>

namespace folivex {

// The queue of a thread, which makes it a UI thread: events and completed handlers arrive there. A dispatcher
// belongs to the thread that made it, for as long as a Ref leads to it.
class Dispatcher : public virtual Object {
public:
  using Clock = std::chrono::steady_clock;
  enum class Priority { e_normal, e_high };
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Dispatcher";
    virtual Ref<Dispatcher> New() = 0;
    virtual Ref<Dispatcher> GetForCurrentThread() = 0;
  };
  // The one that the thread has already, or a new one.
  static Ref<Dispatcher> New() { return Factory<Statics>().New(); }
  // Null for other threads than UI threads.
  static Ref<Dispatcher> GetForCurrentThread() { return Factory<Statics>().GetForCurrentThread(); }

  // From any thread. High functions run first, all others in order.
  virtual void RunAsync(Priority priority, std::function<void()> function) = 0;
  virtual bool HasThreadAccess() = 0;

  // The time of timers and of the UI layer: the steady clock, unless a test sets another.
  virtual Clock::time_point Now() = 0;
  virtual void SetClock(std::function<Clock::time_point()> clock) = 0;

  // For a window's or an app's own loop. Runs what was queued before the call, and the timers that are due;
  // answers the time until the next timer. What a function throws ends the call, and the next one goes on.
  virtual std::optional<std::chrono::milliseconds> ProcessEvents() = 0;
  // Called from any thread when ProcessEvents has something to do.
  virtual void SetWakeHandler(std::function<void()> handler) = 0;
  // A loop for those without one, which lasts until Quit. Quit may be called from any thread.
  virtual void Run() = 0;
  virtual void Quit() = 0;
};

// Raises its event again and again, on the UI thread that made it. Once no Ref leads to it, it stops.
class DispatcherTimer : public virtual Object {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.DispatcherTimer";
    virtual Ref<DispatcherTimer> New() = 0;
  };
  // Fails on a thread without a dispatcher.
  static Ref<DispatcherTimer> New() { return Factory<Statics>().New(); }

  // A running timer starts anew.
  virtual void SetInterval(std::chrono::milliseconds interval) = 0;
  // The first tick comes after one interval. A running timer starts anew.
  virtual void Start() = 0;
  virtual void Stop() = 0;
  virtual bool IsEnabled() = 0;

  Event<> Tick;
};

}  // namespace folivex
