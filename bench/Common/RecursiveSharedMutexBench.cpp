/*
 * Times the shared mutex in three situations: a first read lock, a read lock inside one already
 * held, and a write lock that competes with readers. The read benchmarks share one mutex across
 * their threads, while the writer test owns its mutex and its reader threads.
 */
#include "Common/RecursiveSharedMutex.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

namespace {

flx::Common::RecursiveSharedMutex& SharedMutex() {
  static flx::Common::RecursiveSharedMutex mutex;
  return mutex;
}

void ReadLocks(benchmark::State& state) {
  for (auto _ : state) {
    SharedMutex().lock_shared();
    SharedMutex().unlock_shared();
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(ReadLocks)->Threads(1)->Threads(8)->UseRealTime();

// The outer lock is held for the whole run, so each timed lock is a nested one on the same thread.
void InnerReadLocks(benchmark::State& state) {
  SharedMutex().lock_shared();
  ReadLocks(state);
  SharedMutex().unlock_shared();
}
BENCHMARK(InnerReadLocks)->Threads(1)->Threads(8)->UseRealTime();

// An edit beside eight threads that render.
void WriterBesideReaders(benchmark::State& state) {
  flx::Common::RecursiveSharedMutex mutex;
  std::atomic<bool> stop{false};
  std::vector<std::thread> readers(8);
  for (std::thread& reader : readers) {
    reader = std::thread([&] {
      while (!stop) {
        mutex.lock_shared();
        std::this_thread::sleep_for(std::chrono::microseconds(200));
        mutex.unlock_shared();
      }
    });
  }
  double longest = 0;
  for (auto _ : state) {
    const auto start = std::chrono::steady_clock::now();
    mutex.lock();
    // The duration is in seconds, and only the wait for the lock counts, as the clock is read
    // before the unlock.
    longest =
        std::max(longest, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    mutex.unlock();
  }
  state.counters["longest_wait"] = longest;
  // Must come before the joins, or the readers would loop for ever.
  stop = true;
  for (std::thread& reader : readers) reader.join();
}
BENCHMARK(WriterBesideReaders)->UseRealTime();

}  // namespace
