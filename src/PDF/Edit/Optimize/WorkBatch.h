#pragma once
#include <cstdint>
#include <functional>
#include <vector>

namespace flx::PDF::optimizer {

// Spreads the decoding and encoding of streams over the processors. The document rests meanwhile: it is
// changed only between the batches, on the caller's thread and in the order of the tasks, so results repeat.
class WorkBatch {
public:
  // A task that fails with one of the kit's exceptions is dropped.
  struct Task {
    // About the bytes that it needs while it works, and from then until it is applied.
    std::uint64_t working_size, result_size;
    // On any thread.
    std::function<void()> work;
    std::function<void()> apply;
  };

  // Runs the batch once it is full.
  void Add(Task task);
  void Run();

private:
  std::size_t CountThreads() const;

  std::vector<Task> m_tasks;
  std::uint64_t m_result_size = 0;
};

}  // namespace flx::PDF::optimizer
