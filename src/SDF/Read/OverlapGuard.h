#pragma once
#include <atomic>
#include <cstdint>
#include <mutex>
#include <set>

namespace flx::SDF {

// A string or stream without an end runs over the objects behind it. In a file that is made of such, each
// would cost as much as the whole file. This notices them. Safe to call from any thread.
class OverlapGuard {
public:
  // Notes the bytes that were read for one object.
  void Add(std::uint64_t begin, std::uint64_t end);
  // How far to look for the end of a string or stream: without limit, unless the file proved to be one of
  // those.
  std::uint64_t GetReadLimit() const { return m_read_limit; }

private:
  std::mutex m_mutex;
  // An object counts once, however often it is read.
  std::set<std::uint64_t> m_begins;
  std::uint64_t m_total_size = 0;
  std::uint64_t m_last_end = 0;
  std::atomic<std::uint64_t> m_read_limit = UINT64_MAX;
};

}  // namespace flx::SDF
