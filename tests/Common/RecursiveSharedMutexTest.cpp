/*
 * Checks a shared mutex that one thread may take repeatedly, with separate counts of write and
 * read levels per thread and mutex. The first tests follow the levels step by step and ask through
 * a second thread what is still free. The later ones run many threads, to show that neither side
 * starves, that a writer who gives up blocks nobody, and that writes stay whole.
 */
#include "Common/RecursiveSharedMutex.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>
#include <new>
#include <shared_mutex>
#include <string>
#include <thread>
#include <vector>

#include "Common/Exception.h"

namespace flx::Common {
namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

constexpr char s_refused[] =
    "Calling PDFDoc.Lock() is not allowed when owning a read lock obtained by calling PDFDoc.LockRead(). "
    "Possible workarounds are to unlock the read lock before calling this function using PDFDoc.UnlockRead() "
    "or obtain a write lock originally using PDFDoc.Lock().";

template <class Call>
void ExpectFailure(Call call, const char* condition, const char* function, const char* message) {
  try {
    call();
    ADD_FAILURE() << "no exception: " << message;
  } catch (const Exception& e) {
    EXPECT_EQ(e.GetCondition(), condition);
    // The name is built from the class and the method, so a failure in timed_lock must not report
    // itself as lock.
    EXPECT_EQ(e.GetFunction(), std::string("flx::Common::RecursiveSharedMutex::") + function);
    EXPECT_EQ(e.GetMessage(), message);
    EXPECT_EQ(e.GetCode(), 0U);
  }
}

// What another thread could take right now: "write", "read" or "nothing".
std::string FreeFor(RecursiveSharedMutex& mutex) {
  std::string free_for = "nothing";
  // It has to be a new thread: the caller's own levels would let it in again or make it throw.
  // Writing is tried first, as a mutex that is free for writing is free for reading too. Whatever
  // is taken is given back, so the probe changes nothing.
  std::thread([&] {
    if (mutex.timed_lock(0)) {
      mutex.unlock();
      free_for = "write";
    } else if (mutex.timed_lock_shared(0)) {
      mutex.unlock_shared();
      free_for = "read";
    }
  }).join();
  return free_for;
}

void ExpectNoLevels(RecursiveSharedMutex& mutex) {
  // Unlocking without a level throws, which shows that the calling thread holds none.
  ExpectFailure([&] { mutex.unlock(); }, "m_lock_count.get() && m_lock_count->m_write_count", "unlock",
                "This thread does not have an exclusive lock.");
  ExpectFailure([&] { mutex.unlock_shared(); }, "m_lock_count.get() && m_lock_count->m_read_count",
                "unlock_shared", "This thread does not have a read lock.");
}

TEST(RecursiveSharedMutex, CountsTheLevelsOfAThread) {
  RecursiveSharedMutex mutex;
  mutex.lock();
  EXPECT_TRUE(mutex.timed_lock(0));
  mutex.unlock();
  EXPECT_EQ(FreeFor(mutex), "nothing");
  mutex.unlock();
  EXPECT_EQ(FreeFor(mutex), "write");
  ExpectNoLevels(mutex);

  mutex.lock_shared();
  // The thread already reads, so a deadline in the past does not matter.
  EXPECT_TRUE(mutex.timed_lock_shared(-5));
  mutex.unlock_shared();
  EXPECT_EQ(FreeFor(mutex), "read");
  mutex.unlock_shared();
  EXPECT_EQ(FreeFor(mutex), "write");
  ExpectNoLevels(mutex);
}

TEST(RecursiveSharedMutex, WritingGivesWayToReading) {
  RecursiveSharedMutex mutex;
  mutex.lock();
  mutex.lock_shared();
  EXPECT_EQ(FreeFor(mutex), "nothing");
  // Dropping the write level first leaves the read level, so other readers may enter but no writer
  // can slip in between.
  mutex.unlock();
  EXPECT_EQ(FreeFor(mutex), "read");
  mutex.unlock_shared();
  EXPECT_EQ(FreeFor(mutex), "write");

  mutex.lock();
  mutex.lock_shared();
  // In the opposite order the write level still keeps everybody out.
  mutex.unlock_shared();
  EXPECT_EQ(FreeFor(mutex), "nothing");
  mutex.unlock();
  EXPECT_EQ(FreeFor(mutex), "write");
}

TEST(RecursiveSharedMutex, RefusesToWriteWhileReading) {
  RecursiveSharedMutex mutex;
  mutex.lock_shared();
  // Waiting would never end, since the thread would wait for its own read level. The refusal must
  // leave that level in place.
  ExpectFailure([&] { mutex.lock(); }, "m_lock_count->m_read_count==0", "lock", s_refused);
  ExpectFailure([&] { mutex.timed_lock(5); }, "m_lock_count->m_read_count==0", "timed_lock", s_refused);
  EXPECT_EQ(FreeFor(mutex), "read");
  mutex.unlock_shared();
  EXPECT_EQ(FreeFor(mutex), "write");
}

TEST(RecursiveSharedMutex, GivesUpAtTheDeadline) {
  RecursiveSharedMutex mutex;
  mutex.lock();
  std::thread([&] {
    const auto start = steady_clock::now();
    EXPECT_FALSE(mutex.timed_lock(20));
    EXPECT_FALSE(mutex.timed_lock_shared(20));
    // Both waits must last their full 20 milliseconds, one after the other.
    EXPECT_GE(steady_clock::now() - start, milliseconds(40));
    // An attempt that timed out must not leave a level behind.
    ExpectNoLevels(mutex);
  }).join();
  mutex.unlock();
}

TEST(RecursiveSharedMutex, DocumentsKeepTheirOwnCounts) {
  alignas(RecursiveSharedMutex) unsigned char place[sizeof(RecursiveSharedMutex)];
  RecursiveSharedMutex other;
  auto* first = new (place) RecursiveSharedMutex;
  first->lock();
  other.lock_shared();
  // The write level belongs to the first mutex; the read level held here does not count for
  // unlock.
  ExpectFailure([&] { other.unlock(); }, "m_lock_count.get() && m_lock_count->m_write_count", "unlock",
                "This thread does not have an exclusive lock.");
  other.unlock_shared();
  first->~RecursiveSharedMutex();

  // Same address as the first, which was destroyed while locked. Counts found by address alone
  // would reappear here.
  auto* second = new (place) RecursiveSharedMutex;
  ExpectNoLevels(*second);
  second->~RecursiveSharedMutex();
}

TEST(RecursiveSharedMutex, WriterGetsInBesideBusyReaders) {
  RecursiveSharedMutex mutex;
  std::atomic<bool> stop{false};
  std::vector<std::thread> readers(8);
  for (std::thread& reader : readers) {
    reader = std::thread([&] {
      while (!stop) {
        // Eight readers overlap, so the mutex is hardly ever without one; a writer gets in only if
        // new readers wait for it.
        const std::shared_lock guard(mutex);
        std::this_thread::sleep_for(std::chrono::microseconds(200));
      }
    });
  }
  std::this_thread::sleep_for(milliseconds(5));
  for (int i = 0; i < 10; ++i) {
    // Takes a few milliseconds; the rest is room for a busy machine.
    const bool locked = mutex.timed_lock(5000);
    EXPECT_TRUE(locked);
    // Unlocking after a timeout would throw and leave the reader threads running.
    if (locked) mutex.unlock();
  }
  stop = true;
  for (std::thread& reader : readers) reader.join();
}

TEST(RecursiveSharedMutex, ReadersGetInBesideBusyWriters) {
  RecursiveSharedMutex mutex;
  std::atomic<bool> stop{false};
  std::vector<std::thread> writers(4);
  for (std::thread& writer : writers) {
    writer = std::thread([&] {
      while (!stop) {
        const std::lock_guard guard(mutex);
        std::this_thread::sleep_for(std::chrono::microseconds(200));
      }
    });
  }
  for (int i = 0; i < 10; ++i) {
    // The same in reverse: four writers queue up constantly, and a reader must still get its turn.
    const bool locked = mutex.timed_lock_shared(5000);
    EXPECT_TRUE(locked);
    if (locked) mutex.unlock_shared();
  }
  stop = true;
  for (std::thread& writer : writers) writer.join();
}

TEST(RecursiveSharedMutex, WriterThatGivesUpLetsReadersIn) {
  RecursiveSharedMutex mutex;
  mutex.lock_shared();
  std::thread writer([&] { EXPECT_FALSE(mutex.timed_lock(200)); });
  // Gives the writer time to start waiting before the reader arrives.
  std::this_thread::sleep_for(milliseconds(50));
  std::thread reader([&] {
    // This thread keeps its read level until both others are done, so the reader depends on the
    // writer's departure at the latest. If the writer left its claim behind, the reader would wait
    // in vain for 10 seconds.
    const bool locked = mutex.timed_lock_shared(10000);
    EXPECT_TRUE(locked);
    if (locked) mutex.unlock_shared();
  });
  writer.join();
  reader.join();
  mutex.unlock_shared();
}

TEST(RecursiveSharedMutex, KeepsWritersApart) {
  RecursiveSharedMutex mutex;
  int value = 0;  // odd while somebody writes
  std::atomic<int> torn{0};
  std::vector<std::thread> threads(6);
  for (std::size_t i = 0; i < threads.size(); ++i) {
    threads[i] = std::thread([&, i] {
      for (int round = 0; round < 500; ++round) {
        // Shifting by i makes the threads write in different rounds.
        if ((i + round) % 3 == 0) {
          mutex.lock();
          ++value;
          // Reading is taken while still writing, so after the unlock no other writer can get in
          // before the check. A changed value there means that the protection had a gap.
          mutex.lock_shared();
          const int written = ++value;
          mutex.unlock();
          if (value != written) ++torn;
          mutex.unlock_shared();
        } else if (mutex.timed_lock_shared(round % 2)) {
          if (value % 2 != 0) ++torn;
          mutex.unlock_shared();
        }
        // No level is held here, otherwise timed_lock would throw. Adding 2 keeps the value even.
        if (round % 7 == 0 && mutex.timed_lock(1)) {
          value += 2;
          mutex.unlock();
        }
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(torn, 0);
  // After all the rounds no level or waiting claim may be left over.
  EXPECT_EQ(FreeFor(mutex), "write");
}

}  // namespace
}  // namespace flx::Common
