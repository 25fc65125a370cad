#pragma once
#include <cstdint>
#include <memory>

namespace flx::Common {
class FairSharedMutex;

// NOLINTBEGIN(readability-identifier-naming): the standard lock guards expect these names.

// The levels of one mutex that the calling thread holds.
class ThreadLockCount {
public:
  struct Levels {
    std::uint32_t m_read_count = 0;
    std::uint32_t m_write_count = 0;
  };

  ThreadLockCount();
  // Null when the thread has no record.
  Levels* get() const;
  // Makes a record when there is none.
  Levels* operator->() const;
  // Drops the record.
  void reset() const;

private:
  // Never used again. An address would be, and a new document inherit the levels of an old one.
  const std::uint64_t m_id;
};

// The lock of a document: many readers or one writer. A thread may take it several times and must release
// each level. It may read while it writes. To write while it reads is refused, as two threads that try so
// would wait for each other for ever.
//
// A waiting writer holds back threads that start to read, so don't wait, while reading, for another thread
// that has yet to take its first level.
class RecursiveSharedMutex {
public:
  RecursiveSharedMutex();
  ~RecursiveSharedMutex();
  RecursiveSharedMutex(const RecursiveSharedMutex&) = delete;
  RecursiveSharedMutex& operator=(const RecursiveSharedMutex&) = delete;

  void lock();
  void lock_shared();
  // False when the time runs out.
  bool timed_lock(std::int32_t milliseconds);
  bool timed_lock_shared(std::int32_t milliseconds);

  // The last write level gives way to the read levels that remain; no other writer can slip in.
  void unlock();
  void unlock_shared();

private:
  std::unique_ptr<FairSharedMutex> mp_mutex;
  ThreadLockCount m_lock_count;
};

// NOLINTEND(readability-identifier-naming)

}  // namespace flx::Common
