#pragma once
#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "PDF/Download/ChunkStore.h"
#include "PDF/Download/RangeFetcher.h"

namespace flx::PDF::Download {

// What a downloader shares with its readers: the bytes, which of them are there, and the threads that fetch
// the others, five chunks at a time and in the order they were asked for. Safe to call from any thread.
class DownloadContext {
public:
  // Called on the fetching threads, which must not be made to wait.
  struct Observer {
    // RequestNext stands in for a missing one.
    std::function<void(std::uint64_t chunk)> data_arrived;
    // At most once.
    std::function<void(const std::string& message)> range_failed;
  };

  // Asks for nothing yet. The observer is called until Close.
  DownloadContext(std::uint64_t file_length, std::unique_ptr<IRangeFetcher> fetcher,
                  const std::string& cache_path, Observer observer);
  ~DownloadContext() { Close(); }

  const ChunkStore& GetStore() const { return m_store; }
  bool IsPresent(std::uint64_t chunk) const { return m_chunks[chunk] == e_present; }
  bool IsComplete() const { return m_present_count == m_chunks.size(); }
  bool IsHalted() const { return m_halt.stop_requested(); }
  // Whether a chunk that is asked for now needn't wait for others.
  bool HasFreeSlot() const;

  // Before the first request: fetches the first and the last chunk to see whether the cache file holds this
  // very file, and forgets its chunks otherwise. Throws what the fetcher throws.
  void VerifyCache();
  // Asks for the missing chunks between these bytes, as far as they lie in the file.
  void RequestSpan(std::uint64_t first, std::uint64_t last);
  // Fills the free slots with missing chunks, in the order of the file.
  void RequestNext();
  // Drops the requests that wait for a slot. Waiting readers repeat theirs.
  void CancelPending();
  // Asks for the chunk of this byte and the next four. Throws when the download halts without it. False when
  // the flag, if any, is set first.
  bool WaitForChunk(std::uint64_t offset, const std::atomic<bool>* cancel = nullptr);
  // The same for the whole file.
  bool WaitForFile(const std::atomic<bool>* cancel);

  // Ends all fetching and waiting. What is present stays readable.
  void Halt();
  // Also waits for the threads, and completes the cache file.
  void Close();

private:
  enum ChunkState : std::uint8_t { e_missing, e_requested, e_present };
  static constexpr std::size_t s_slot_count = 5;

  void RunWorker();
  std::string Fetch(std::uint64_t chunk);
  void FetchAndStore(std::uint64_t chunk);
  // False when the download had halted before.
  bool HaltWith(const std::string& reason);
  // Callers of these hold the mutex.
  std::size_t CountOutstanding() const { return m_busy_workers + m_queue.size(); }
  void RequestRange(std::uint64_t chunk);
  void RequestChunks(std::uint64_t first_byte, std::uint64_t last_byte);

  ChunkStore m_store;
  // Null after Close.
  std::unique_ptr<IRangeFetcher> mp_fetcher;
  const Observer m_observer;
  std::once_flag m_closed;

  // Guards all changes to what follows. The atomics and the halt may be read without it.
  mutable std::mutex m_mutex;
  std::condition_variable m_wake_workers;
  std::condition_variable m_wake_readers;
  std::vector<std::atomic<ChunkState>> m_chunks;
  std::atomic<std::uint64_t> m_present_count = 0;
  std::stop_source m_halt;
  std::string m_halt_reason;
  std::deque<std::uint64_t> m_queue;
  // All chunks before it are present or requested.
  std::uint64_t m_scan_cursor = 0;
  std::vector<std::thread> m_workers;
  std::size_t m_busy_workers = 0;
};

}  // namespace flx::PDF::Download
