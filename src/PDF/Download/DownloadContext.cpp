/*
 * Fetches the chunks of a file on up to five threads while readers wait for those they need. A
 * request marks a missing chunk and queues it; a worker fetches and stores it, marks it present
 * and wakes the readers. Then the observer, or RequestNext without one, decides what to ask for
 * next. The first failure or a Halt ends this for good, and Close joins the threads before the
 * cache file gets its bits.
 */
#include "PDF/Download/DownloadContext.h"

#include <algorithm>
#include <chrono>

#include "Common/Exception.h"

namespace flx::PDF::Download {

namespace {

constexpr std::uint64_t s_read_ahead = 4 * ChunkStore::s_chunk_size;
// Whoever sets a cancel flag wakes nobody.
constexpr std::chrono::milliseconds s_cancel_interval(50);

}  // namespace

DownloadContext::DownloadContext(std::uint64_t file_length, std::unique_ptr<IRangeFetcher> fetcher,
                                 const std::string& cache_path, Observer observer)
    : m_store(file_length, cache_path),
      mp_fetcher(std::move(fetcher)),
      m_observer(std::move(observer)),
      m_chunks(m_store.GetChunkCount()),
      m_present_count(m_store.GetCachedChunks().size()) {
  for (const std::uint64_t chunk : m_store.GetCachedChunks()) m_chunks[chunk] = e_present;
}

void DownloadContext::VerifyCache() {
  const std::uint64_t last = m_chunks.size() - 1;
  const auto is_same = [&](std::uint64_t chunk) { return Fetch(chunk) == m_store.GetChunk(chunk); };
  // Nothing is fetched unless both ends are present, and a file of one chunk is compared once.
  // These fetches run on the calling thread, past the queue.
  if (IsPresent(0) && IsPresent(last) && is_same(0) && (last == 0 || is_same(last))) return;
  const std::lock_guard lock(m_mutex);
  std::fill(m_chunks.begin(), m_chunks.end(), e_missing);
  m_present_count = 0;
}

// --- Requests

bool DownloadContext::HasFreeSlot() const {
  const std::lock_guard lock(m_mutex);
  return !IsHalted() && CountOutstanding() < s_slot_count;
}

void DownloadContext::RequestRange(std::uint64_t chunk) {
  if (m_chunks[chunk] != e_missing || IsHalted()) return;
  // Idle threads are reused: with two threads and one chunk outstanding none is started, with two
  // outstanding a third is. It has to wait for the mutex, so it finds the chunk in the queue.
  if (m_workers.size() <= CountOutstanding() && m_workers.size() < s_slot_count)
    m_workers.emplace_back([this] { RunWorker(); });
  m_queue.push_back(chunk);
  m_chunks[chunk] = e_requested;
  m_wake_workers.notify_one();
}

void DownloadContext::RequestChunks(std::uint64_t first_byte, std::uint64_t last_byte) {
  last_byte = std::min(last_byte, m_store.GetLength() - 1);
  if (first_byte > last_byte) return;
  for (std::uint64_t chunk = first_byte / ChunkStore::s_chunk_size;
       chunk <= last_byte / ChunkStore::s_chunk_size; ++chunk)
    RequestRange(chunk);
}

void DownloadContext::RequestSpan(std::uint64_t first, std::uint64_t last) {
  if (IsComplete()) return;
  const std::lock_guard lock(m_mutex);
  RequestChunks(first, last);
}

void DownloadContext::RequestNext() {
  const std::lock_guard lock(m_mutex);
  while (m_scan_cursor < m_chunks.size() && CountOutstanding() < s_slot_count) RequestRange(m_scan_cursor++);
}

void DownloadContext::CancelPending() {
  const std::lock_guard lock(m_mutex);
  // Five may stay outstanding, queued ones included: with 2 being fetched and 4 queued, the newest
  // is dropped. The cursor moves back to it, or RequestNext would pass it over.
  for (; CountOutstanding() > s_slot_count; m_queue.pop_back()) {
    m_chunks[m_queue.back()] = e_missing;
    m_scan_cursor = std::min(m_scan_cursor, m_queue.back());
  }
  m_wake_readers.notify_all();
}

bool DownloadContext::WaitForChunk(std::uint64_t offset, const std::atomic<bool>* cancel) {
  const std::uint64_t chunk = offset / ChunkStore::s_chunk_size;
  if (IsPresent(chunk)) return true;
  std::unique_lock lock(m_mutex);
  while (!IsPresent(chunk)) {
    if (cancel && *cancel) return false;
    FLX_CHECK(!IsHalted(), m_halt_reason);
    // Repeated at each turn, since CancelPending may have dropped the chunk. Byte 250000 lies in
    // chunk 2, and the last byte asked for is 659600, in chunk 6.
    RequestChunks(offset, offset + s_read_ahead);
    if (cancel) {
      m_wake_readers.wait_for(lock, s_cancel_interval);
    } else {
      m_wake_readers.wait(lock);
    }
  }
  return true;
}

bool DownloadContext::WaitForFile(const std::atomic<bool>* cancel) {
  for (std::uint64_t offset = 0; offset < m_store.GetLength(); offset += ChunkStore::s_chunk_size)
    if (!WaitForChunk(offset, cancel)) return false;
  return true;
}

// --- Fetching

void DownloadContext::RunWorker() {
  for (;;) {
    std::unique_lock lock(m_mutex);
    m_wake_workers.wait(lock, [&] { return IsHalted() || !m_queue.empty(); });
    if (IsHalted()) return;
    const std::uint64_t chunk = m_queue.front();
    m_queue.pop_front();
    // Under the same lock as the pop, so the chunk stays counted as outstanding.
    ++m_busy_workers;
    lock.unlock();

    std::string failure = "HTTPDownloadThread: unknown error occurred.";
    try {
      FetchAndStore(chunk);
      continue;
    } catch (const std::exception& e) {
      failure = e.what();
    } catch (...) {
    }
    if (HaltWith(failure) && m_observer.range_failed) m_observer.range_failed(failure);
  }
}

std::string DownloadContext::Fetch(std::uint64_t chunk) {
  // The last chunk may be shorter: in a file of 250000 bytes, chunk 2 has 45200.
  const std::uint64_t length = m_store.GetChunk(chunk).size();
  std::string bytes = mp_fetcher->Fetch({chunk * ChunkStore::s_chunk_size, length}, m_halt.get_token());
  FLX_CHECK(bytes.size() == length, IRangeFetcher::s_missing_bytes);
  return bytes;
}

void DownloadContext::FetchAndStore(std::uint64_t chunk) {
  // The bytes go in before the state changes, because readers check IsPresent without the mutex.
  m_store.Write(chunk, Fetch(chunk));
  {
    const std::lock_guard lock(m_mutex);
    m_chunks[chunk] = e_present;
    ++m_present_count;
    --m_busy_workers;
    m_wake_readers.notify_all();
  }
  // Runs without the mutex, which RequestNext takes itself.
  if (!m_observer.data_arrived) return RequestNext();
  m_observer.data_arrived(chunk);
}

// --- The end

bool DownloadContext::HaltWith(const std::string& reason) {
  const std::lock_guard lock(m_mutex);
  // True for the first caller alone, so the first reason stands, and range_failed isn't called
  // after a Halt.
  if (!m_halt.request_stop()) return false;
  m_halt_reason = reason;
  m_wake_workers.notify_all();
  m_wake_readers.notify_all();
  return true;
}

void DownloadContext::Halt() { HaltWith(IRangeFetcher::s_missing_bytes); }

void DownloadContext::Close() {
  std::call_once(m_closed, [&] {
    Halt();
    // No thread is added once halted. The workers must be done before the fetcher goes and the
    // present chunks are noted. A thread can't join itself, so the observer must not call Close.
    for (std::thread& worker : m_workers) worker.join();
    // Its connections must not stay open for as long as the document lives.
    mp_fetcher.reset();
    std::vector<std::uint64_t> present;
    for (std::uint64_t chunk = 0; chunk < m_chunks.size(); ++chunk)
      if (IsPresent(chunk)) present.push_back(chunk);
    m_store.KeepChunks(present);
  });
}

}  // namespace flx::PDF::Download
