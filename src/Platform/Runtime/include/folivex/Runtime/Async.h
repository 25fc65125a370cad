#pragma once
#include <functional>
#include <optional>
#include <type_traits>
#include <utility>

#include <folivex/Runtime/Activation.h>

namespace folivex {

enum class AsyncStatus { e_started = 0, e_completed = 1, e_error = 3 };

// Work that goes on in another thread, also if nobody keeps this object.
class IAsyncAction : public virtual Object {
public:
  // Waits, on any thread, and throws the failure.
  void Get() { Wait(); }
  virtual void Wait() = 0;
  virtual AsyncStatus GetStatus() = 0;
  // Called once, also after a failure or if the work is over already: through the dispatcher of the thread
  // that sets it, if it has one, else on some other thread, where it must not throw. A second call of this
  // function replaces a handler that wasn't called yet.
  virtual void SetCompleted(std::function<void()> handler) = 0;
};

// The same with a result.
template <class T>
class IAsyncOperation : public IAsyncAction {
public:
  T Get() {
    Wait();
    return GetResult();
  }

protected:
  // Only called once the work has succeeded.
  virtual T GetResult() = 0;
};

// The threads that do asynchronous work. There is always one more when all wait.
class ThreadPool {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.ThreadPool";
    virtual Ref<IAsyncAction> Run(std::function<void()> job, std::function<void()> on_wait = {}) = 0;
  };
  // Each thread that begins to wait for the action calls `on_wait` first.
  static Ref<IAsyncAction> Run(std::function<void()> job, std::function<void()> on_wait = {}) {
    return Factory<Statics>().Run(std::move(job), std::move(on_wait));
  }
};

// An action of the pool, and the place where its job leaves the result.
template <class T>
class PoolOperation final : public IAsyncOperation<T> {
public:
  PoolOperation(Ref<IAsyncAction> action, std::shared_ptr<std::optional<T>> result)
      : m_action(std::move(action)), mp_result(std::move(result)) {}

  void Wait() override { m_action->Wait(); }
  AsyncStatus GetStatus() override { return m_action->GetStatus(); }
  void SetCompleted(std::function<void()> handler) override { m_action->SetCompleted(std::move(handler)); }

private:
  T GetResult() override { return **mp_result; }

  Ref<IAsyncAction> m_action;
  std::shared_ptr<std::optional<T>> mp_result;
};

// Calls the function on a thread of the pool. Gives an IAsyncAction, or an IAsyncOperation of its result.
template <class F>
auto RunAsync(F function, std::function<void()> on_wait) {
  using T = std::invoke_result_t<F&>;
  if constexpr (std::is_void_v<T>) {
    return ThreadPool::Run(std::move(function), std::move(on_wait));
  } else {
    auto result = std::make_shared<std::optional<T>>();
    Ref<IAsyncAction> action =
        ThreadPool::Run([result, function = std::move(function)]() mutable { result->emplace(function()); },
                        std::move(on_wait));
    return Ref<IAsyncOperation<T>>(Make<PoolOperation<T>>(std::move(action), std::move(result)));
  }
}
template <class F>
auto RunAsync(F function) {
  return RunAsync(std::move(function), {});
}

}  // namespace folivex
