#include <pthread.h>

#include <atomic>
#include <condition_variable>
#include <cstdlib>
#include <exception>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>

#include <folivex/Runtime/Async.h>
#include <folivex/Runtime/Dispatcher.h>

#include "Platform/Runtime/Registration.h"

namespace folivex::Internal {

namespace {

thread_local bool is_pool_thread = false;
// The job of this thread has.
thread_local bool has_failed = false;

// Starts a thread whenever none is idle, since jobs wait for locks and for each other. Idle ones end soon.
class Pool {
public:
  static Pool& Get() {
    Pool* pool = s_pool;
    if (pool) return *pool;
    auto new_pool = std::make_unique<Pool>();
    // Another thread may have been faster.
    if (s_pool.compare_exchange_strong(pool, new_pool.get())) pool = new_pool.release();
    return *pool;
  }
  // In a forked child, which has none of the threads, and perhaps a mutex that one of them held.
  static void Forget() {
    s_pool = nullptr;
    is_pool_thread = false;
  }

  void Run(std::function<void()> job) {
    JoinEnded();
    const std::lock_guard lock(m_mutex);
    m_jobs.push_back(std::move(job));
    if (m_jobs.size() <= m_idle_count) return m_job_added.notify_one();
    try {
      m_threads.emplace_back();
      m_threads.back() = std::thread([this, self = std::prev(m_threads.end())] { Work(self); });
    } catch (const std::exception& failure) {
      m_threads.pop_back();
      m_jobs.pop_back();
      throw Exception(E_FAIL, failure.what());
    }
  }

  // Until no job runs. A job that ends the process doesn't wait for itself.
  void Wait() {
    if (is_pool_thread) return;
    {
      std::unique_lock lock(m_mutex);
      m_is_ending = true;
      m_job_added.notify_all();
      m_thread_ended.wait(lock, [this] { return m_threads.empty(); });
      m_is_ending = false;
    }
    JoinEnded();
  }

private:
  void JoinEnded() {
    std::list<std::thread> ended;
    {
      const std::lock_guard lock(m_mutex);
      ended.swap(m_ended);
    }
    for (std::thread& thread : ended) thread.join();
  }

  void Work(std::list<std::thread>::iterator self) {
    constexpr std::chrono::seconds patience(5);
    is_pool_thread = true;
    std::unique_lock lock(m_mutex);
    while (true) {
      ++m_idle_count;
      m_job_added.wait_for(lock, patience, [this] { return !m_jobs.empty() || m_is_ending; });
      --m_idle_count;
      if (m_jobs.empty()) break;
      std::function<void()> job = std::move(m_jobs.front());
      m_jobs.pop_front();
      lock.unlock();
      job();
      job = nullptr;
      lock.lock();
      // The end of the thread releases what the job still held, such as the lock of a document.
      if (has_failed) break;
    }
    m_ended.splice(m_ended.end(), m_threads, self);
    m_thread_ended.notify_all();
  }

  // Never destroyed: jobs may also start while the process ends.
  static constinit inline std::atomic<Pool*> s_pool = nullptr;

  std::mutex m_mutex;
  std::condition_variable m_job_added, m_thread_ended;
  std::list<std::function<void()>> m_jobs;
  std::list<std::thread> m_threads, m_ended;
  std::size_t m_idle_count = 0;
  bool m_is_ending = false;
};

constinit std::atomic<bool> s_has_pool = false;

// No LiveObject: its thread may keep it a moment longer than whoever waits for it.
class PoolAction final : public IAsyncAction {
public:
  explicit PoolAction(std::function<void()> on_wait) : m_on_wait(std::move(on_wait)) {}

  void Start(std::function<void()> job) {
    Pool::Get().Run([self = RefTo(this), job = std::move(job)]() mutable {
      std::exception_ptr failure;
      try {
        job();
      } catch (...) {
        failure = std::current_exception();
        has_failed = true;
      }
      // What the job held is free when the action counts as complete.
      job = nullptr;
      self->Complete(std::move(failure));
    });
  }

  void Wait() override {
    if (m_on_wait && GetStatus() == AsyncStatus::e_started) m_on_wait();
    std::unique_lock lock(m_mutex);
    m_completed.wait(lock, [this] { return m_status != AsyncStatus::e_started; });
    if (m_failure) std::rethrow_exception(m_failure);
  }

  AsyncStatus GetStatus() override {
    const std::lock_guard lock(m_mutex);
    return m_status;
  }

  void SetCompleted(std::function<void()> handler) override {
    Ref<Dispatcher> dispatcher = Dispatcher::GetForCurrentThread();
    std::unique_lock lock(m_mutex);
    std::swap(m_handler, handler);
    std::swap(m_dispatcher, dispatcher);
    if (m_status == AsyncStatus::e_started) return;
    const bool is_on_worker = !m_dispatcher;
    lock.unlock();
    if (is_on_worker) {
      Pool::Get().Run([self = RefTo(this)] { self->CallHandler(); });
    } else {
      CallHandler();
    }
  }

private:
  void Complete(std::exception_ptr failure) {
    {
      const std::lock_guard lock(m_mutex);
      m_status = failure ? AsyncStatus::e_error : AsyncStatus::e_completed;
      m_failure = std::move(failure);
      m_completed.notify_all();
    }
    CallHandler();
  }

  void CallHandler() {
    std::unique_lock lock(m_mutex);
    std::function<void()> handler = std::exchange(m_handler, nullptr);
    const Ref<Dispatcher> dispatcher = std::exchange(m_dispatcher, nullptr);
    lock.unlock();
    if (!handler) return;
    if (dispatcher) {
      dispatcher->RunAsync(Dispatcher::Priority::e_normal, std::move(handler));
    } else {
      handler();
    }
  }

  const std::function<void()> m_on_wait;
  std::mutex m_mutex;
  std::condition_variable m_completed;
  AsyncStatus m_status = AsyncStatus::e_started;
  std::exception_ptr m_failure;
  std::function<void()> m_handler;
  Ref<Dispatcher> m_dispatcher;
};

void WaitForPool(void*) { Pool::Get().Wait(); }

struct ThreadPoolStatics final : ThreadPool::Statics {
  Ref<IAsyncAction> Run(std::function<void()> job, std::function<void()> on_wait) override {
    if (!s_has_pool.exchange(true)) {
      std::atexit([] { WaitForPool(nullptr); });
      pthread_atfork(nullptr, nullptr, &Pool::Forget);
    }
    auto action = Make<PoolAction>(std::move(on_wait));
    action->Start(std::move(job));
    return action;
  }
};
Registration<ThreadPoolStatics> thread_pool_registration;

}  // namespace

}  // namespace folivex::Internal

// At the end of the process, jobs finish before anything goes that they may use. Since the last that was
// registered comes first, each static object of the library that is made later than the pool, mostly by a
// job, brings another wait along. The linker leads the library's own calls here.
// NOLINTBEGIN(bugprone-reserved-identifier,readability-identifier-naming)
extern "C" int __real___cxa_atexit(void (*destroy)(void*), void* object, void* library);
extern "C" int __wrap___cxa_atexit(void (*destroy)(void*), void* object, void* library) {
  const int result = __real___cxa_atexit(destroy, object, library);
  if (folivex::Internal::s_has_pool) __real___cxa_atexit(folivex::Internal::WaitForPool, nullptr, library);
  return result;
}
// NOLINTEND(bugprone-reserved-identifier,readability-identifier-naming)
