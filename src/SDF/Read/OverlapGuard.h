#pragma once
#include <atomic>
#include <cstdint>
#include <mutex>
#include <set>
#include <utility>

namespace flx::SDF {

// A string, comment or stream without an end runs over the objects behind it, and a table can lead any number
// of entries to the same bytes. In a file that is made of such, each would cost as much as the whole file.
// This notices them. Safe to call from any thread.
class OverlapGuard {
public:
  // Notes the bytes that were read for one object.
  void Add(std::uint32_t obj_num, std::uint64_t begin, std::uint64_t end);
  // Whether the file proved to be one of those.
  bool HasTripped() const { return m_has_tripped; }
  // How far to look for the end of a stream.
  std::uint64_t GetReadLimit() const { return m_has_tripped ? 128 : UINT64_MAX; }

private:
  std::mutex m_mutex;
  // An object counts once, however often it is read.
  std::set<std::pair<std::uint32_t, std::uint64_t>> m_begins;
  std::uint64_t m_total_size = 0;
  std::uint64_t m_last_end = 0;
  std::atomic<bool> m_has_tripped = false;
};

}  // namespace flx::SDF
