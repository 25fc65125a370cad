/*
 * Implements a recursive reader-writer lock in two layers. A list of records per thread, searched
 * by the mutex's id, counts the levels that the thread holds. FairSharedMutex settles the order
 * between threads and is called only when a thread's hold begins, ends or turns from writing to
 * reading. The counts need no guard, as a thread reaches only its own records.
 */
#include "Common/RecursiveSharedMutex.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <utility>

#include "Common/Exception.h"

namespace flx::Common {
namespace {

using Clock = std::chrono::steady_clock;
constexpr Clock::time_point s_never = Clock::time_point::max();

constexpr char s_read_lock_held[] =
    "Calling PDFDoc.Lock() is not allowed when owning a read lock obtained by calling PDFDoc.LockRead(). "
    "Possible workarounds are to unlock the read lock before calling this function using PDFDoc.UnlockRead() "
    "or obtain a write lock originally using PDFDoc.Lock().";

// A negative time counts as 0, so the lock is then taken only if it is available at once.
Clock::time_point DeadlineAfter(std::int32_t milliseconds) {
  return Clock::now() + std::chrono::milliseconds(milliseconds < 0 ? 0 : milliseconds);
}

struct Record : ThreadLockCount::Levels {
  std::uint64_t m_id;
  Record* mp_next;
};

// A thread holds very few documents at a time. A plain pointer also serves documents that are destroyed after
// the thread's other variables.
thread_local Record* tp_records = nullptr;

// Returns the link to the record, or the null link at the list's end, so that reset can unlink the
// first record like any other.
Record** FindRecord(std::uint64_t id) {
  Record** link = &tp_records;
  while (*link && (*link)->m_id != id) link = &(*link)->mp_next;
  return link;
}

std::uint64_t NextId() {
  static std::atomic<std::uint64_t> last_id{0};
  return ++last_id;
}

}  // namespace

// Neither readers nor writers can starve the others: a waiting writer stops new readers, and all readers that
// wait when a writer leaves go in before the next one.
class FairSharedMutex {
public:
  bool Lock(Clock::time_point deadline) {
    std::unique_lock guard(m_mutex);
    // A newcomer doesn't overtake writers that already wait, even when the lock is free.
    if (m_waiting_writers == 0 && IsFree()) {
      m_writing = true;
      return true;
    }
    // Counted before the wait, as this number is what makes LockShared hold back new readers.
    ++m_waiting_writers;
    const bool locked = Wait(m_writers_turn, guard, deadline, [this] { return IsFree(); });
    --m_waiting_writers;
    if (locked) {
      m_writing = true;
    } else if (m_waiting_writers == 0 && !m_writing) {
      // The last waiting writer has given up. Readers held back only because of it would otherwise
      // sleep on, since readers that leave don't admit others.
      AdmitReaders();
    }
    return locked;
  }

  bool LockShared(Clock::time_point deadline) {
    std::unique_lock guard(m_mutex);
    if (m_waiting_writers == 0 && !m_writing) {
      ++m_readers;
      return true;
    }
    ++m_waiting_readers;
    // Whoever admits the batch counts its readers, so they hold the lock before they wake.
    const bool admitted =
        Wait(m_readers_turn, guard, deadline, [this, batch = m_batch] { return m_batch != batch; });
    // A reader that gave up must leave the count, or the next batch would include a reader that
    // never unlocks.
    if (!admitted) --m_waiting_readers;
    return admitted;
  }

  void Unlock() {
    const std::lock_guard guard(m_mutex);
    m_writing = false;
    // Waiting readers are admitted first; WakeWriter then finds the lock taken and does nothing
    // unless there were none.
    AdmitReaders();
    WakeWriter();
  }

  // Both changes happen under one hold of m_mutex, so no writer finds the lock free in between. No
  // writer is woken, as at least this reader remains.
  void UnlockAndLockShared() {
    const std::lock_guard guard(m_mutex);
    m_writing = false;
    ++m_readers;
    AdmitReaders();
  }

  void UnlockShared() {
    const std::lock_guard guard(m_mutex);
    --m_readers;
    WakeWriter();
  }

private:
  template <class Condition>
  static bool Wait(std::condition_variable& turn, std::unique_lock<std::mutex>& guard,
                   Clock::time_point deadline, Condition condition) {
    // False means that the time ran out with the condition still unmet.
    if (deadline != s_never) return turn.wait_until(guard, deadline, condition);
    turn.wait(guard, condition);
    return true;
  }

  bool IsFree() const { return !m_writing && m_readers == 0; }

  void AdmitReaders() {
    if (m_waiting_readers == 0) return;
    m_readers += std::exchange(m_waiting_readers, 0);
    ++m_batch;
    m_readers_turn.notify_all();
  }

  void WakeWriter() {
    // One is enough, as only one writer can enter; it checks IsFree again once awake.
    if (m_waiting_writers > 0 && IsFree()) m_writers_turn.notify_one();
  }

  std::mutex m_mutex;  // guards all below
  std::condition_variable m_writers_turn, m_readers_turn;
  bool m_writing = false;
  std::uint32_t m_readers = 0;
  std::uint32_t m_waiting_writers = 0;
  std::uint32_t m_waiting_readers = 0;
  std::uint64_t m_batch = 0;
};

ThreadLockCount::ThreadLockCount() : m_id(NextId()) {}

ThreadLockCount::Levels* ThreadLockCount::get() const { return *FindRecord(m_id); }

// A new record starts with both counts at 0 and goes to the head of the list.
ThreadLockCount::Levels* ThreadLockCount::operator->() const {
  if (Levels* levels = get()) return levels;
  return tp_records = new Record{{}, m_id, tp_records};
}

void ThreadLockCount::reset() const {
  Record** link = FindRecord(m_id);
  if (Record* record = *link) {
    *link = record->mp_next;
    delete record;
  }
}

RecursiveSharedMutex::RecursiveSharedMutex() : mp_mutex(std::make_unique<FairSharedMutex>()) {}

RecursiveSharedMutex::~RecursiveSharedMutex() { m_lock_count.reset(); }

void RecursiveSharedMutex::lock() {
  if (m_lock_count->m_write_count == 0) {
    // Waiting here would never end, as the writer would wait for its own thread's read level.
    FLX_CHECK(m_lock_count->m_read_count==0, s_read_lock_held);
    mp_mutex->Lock(s_never);
  }
  ++m_lock_count->m_write_count;
}

bool RecursiveSharedMutex::timed_lock(std::int32_t milliseconds) {
  if (m_lock_count->m_write_count == 0) {
    FLX_CHECK(m_lock_count->m_read_count==0, s_read_lock_held);
    if (!mp_mutex->Lock(DeadlineAfter(milliseconds))) {
      // The check above made a record if there was none; without a lock it has nothing to count.
      m_lock_count.reset();
      return false;
    }
  }
  ++m_lock_count->m_write_count;
  return true;
}

void RecursiveSharedMutex::lock_shared() {
  // The reference outlasts the wait: each record is allocated on its own, and only its thread
  // deletes it.
  ThreadLockCount::Levels& levels = *m_lock_count.operator->();
  // A thread that already holds a level must not queue again: a waiting writer would hold it back
  // while itself waiting for that level to end.
  if (levels.m_read_count == 0 && levels.m_write_count == 0) mp_mutex->LockShared(s_never);
  ++levels.m_read_count;
}

bool RecursiveSharedMutex::timed_lock_shared(std::int32_t milliseconds) {
  ThreadLockCount::Levels& levels = *m_lock_count.operator->();
  if (levels.m_read_count == 0 && levels.m_write_count == 0 &&
      !mp_mutex->LockShared(DeadlineAfter(milliseconds))) {
    m_lock_count.reset();
    return false;
  }
  ++levels.m_read_count;
  return true;
}

void RecursiveSharedMutex::unlock() {
  // get() comes first because the arrow operator would make a record for a thread that holds
  // nothing.
  FLX_CHECK(m_lock_count.get() && m_lock_count->m_write_count, "This thread does not have an exclusive lock.");
  if (--m_lock_count->m_write_count > 0) return;
  // After lock, lock_shared and unlock, the thread goes on as a reader and keeps its record.
  if (m_lock_count->m_read_count > 0) {
    mp_mutex->UnlockAndLockShared();
  } else {
    m_lock_count.reset();
    mp_mutex->Unlock();
  }
}

void RecursiveSharedMutex::unlock_shared() {
  FLX_CHECK(m_lock_count.get() && m_lock_count->m_read_count, "This thread does not have a read lock.");
  // Read levels taken while writing never reached the shared mutex, so the last of them leaves the
  // exclusive hold in place.
  if (--m_lock_count->m_read_count > 0 || m_lock_count->m_write_count > 0) return;
  m_lock_count.reset();
  mp_mutex->UnlockShared();
}

}  // namespace flx::Common
