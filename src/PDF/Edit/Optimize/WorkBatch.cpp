/*
 * Collects tasks and runs them in batches bounded by memory and number. Workers draw tasks from a
 * shared counter, and once all have finished, the calling thread applies the results in order.
 */
#include "PDF/Edit/Optimize/WorkBatch.h"

#include <algorithm>
#include <atomic>
#include <future>
#include <thread>

#include "Common/Exception.h"

namespace flx::PDF::optimizer {

namespace {

constexpr std::uint64_t s_working_budget = 192 << 20, s_result_budget = 64 << 20;
// Each holds an open stream.
constexpr std::size_t s_max_tasks = 128;

bool Succeeds(const std::function<void()>& step) {
  try {
    step();
    return true;
  } catch (const Common::Exception&) {
    return false;
  }
}

}  // namespace

void WorkBatch::Add(Task task) {
  // The cap keeps one huge task from overflowing the sum, which is below the budget before each
  // addition.
  m_result_size += std::min(task.result_size, s_result_budget);
  m_tasks.push_back(std::move(task));
  if (m_result_size >= s_result_budget || m_tasks.size() == s_max_tasks) Run();
}

std::size_t WorkBatch::CountThreads() const {
  std::uint64_t largest = 1;
  for (const Task& task : m_tasks) largest = std::max(largest, task.working_size);
  // If the largest task needs 48 MiB, at most four threads run. The result can be 0, and then the
  // caller works alone.
  return std::min<std::uint64_t>(
      {m_tasks.size(), std::thread::hardware_concurrency(), s_working_budget / largest});
}

void WorkBatch::Run() {
  std::atomic<std::size_t> next = 0;
  const auto work = [&] {
    for (std::size_t i = next++; i < m_tasks.size(); i = next++) {
      // Clearing the step marks the failure. Each index goes to one worker, so no two touch the
      // same task.
      if (!Succeeds(m_tasks[i].work)) m_tasks[i].apply = nullptr;
    }
  };
  std::vector<std::future<void>> helpers;
  // Where no thread can be started, the helper is deferred and finds nothing left to do.
  for (std::size_t count = CountThreads(); count > 1; --count)
    helpers.push_back(std::async(std::launch::async | std::launch::deferred, work));
  work();
  // Waits for the helper, and passes on exceptions that Succeeds doesn't catch.
  for (std::future<void>& helper : helpers) helper.get();

  for (const Task& task : m_tasks) {
    if (task.apply) Succeeds(task.apply);
  }
  m_tasks.clear();
  m_result_size = 0;
}

}  // namespace flx::PDF::optimizer
