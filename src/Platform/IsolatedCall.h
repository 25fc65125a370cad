#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <span>

// For libraries that damaged data can crash: they run in a process of their own, which can do nothing but
// compute.
namespace flx::Platform {

// Zeros that a call can write to. Pages never touched take no memory. Null when there is none.
std::shared_ptr<std::uint8_t[]> AllocateShared(std::uint64_t size);

// Returns what the call does; false when it crashes, throws or takes more processor time than given. It works
// on a copy of all other memory, and must not wait for other threads.
bool RunIsolated(const std::function<bool()>& call, unsigned seconds);
// The same for a call that has to open files: its process keeps the rights of this one.
bool RunInChildProcess(const std::function<bool()>& call, unsigned seconds);

// One such process for many small tasks, since it can take longer to start one than to do a task. It starts
// with the first task, and ends with the worker. One thread at a time.
//
// A task can do harm to those after it. So there are none after one that failed: whoever gets false runs the
// task in a process of its own.
class IsolatedWorker {
public:
  // Code and libraries must be loaded before the first one runs. The output holds zeros.
  using Task = bool (*)(std::span<const std::uint8_t> input, std::span<std::uint8_t> output);

  IsolatedWorker() = default;
  IsolatedWorker(const IsolatedWorker&) = delete;
  IsolatedWorker& operator=(const IsolatedWorker&) = delete;
  ~IsolatedWorker() { Stop(); }

  // False also for a task that is too large to be worth it.
  bool Run(Task task, std::span<const std::uint8_t> input, std::span<std::uint8_t> output);

private:
  struct Desk;

  bool Start();
  void Stop();
  bool HasEnded();

  // Shared with the process.
  std::shared_ptr<std::uint8_t[]> mp_memory;
  int m_process = 0;
  bool m_has_failed = false;
};

}  // namespace flx::Platform
