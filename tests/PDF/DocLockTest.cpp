/*
 * Checks how DocLock nests and gives up a document's lock and when it calls its listener, with
 * IsFree asking from a second thread.
 */
#include "PDF/DocLock.h"

#include <gtest/gtest.h>

#include <optional>
#include <thread>

#include "SDF/DocImpl.h"

namespace flx::PDF {
namespace {

// Whether another thread could change the document now.
bool IsFree(SDF::SDFDoc& doc) {
  bool is_free = false;
  // A thread that holds the exclusive lock can take it again, so asking from the same thread would
  // tell nothing.
  std::thread([&] {
    is_free = doc.TryLock(0);
    if (is_free) doc.Unlock();
  }).join();
  return is_free;
}

TEST(DocLock, LocksAScope) {
  SDF::SDFDoc doc;
  for (const bool exclusive : {false, true}) {
    std::optional<DocLock> outer(std::in_place, &doc, exclusive);
    {
      const DocLock inner(&doc, exclusive);
      // Two nested exclusive locks count as 2, while shared ones leave the count at 0.
      EXPECT_EQ(doc.GetImpl().GetLockCount(), exclusive ? 2 : 0);
    }
    EXPECT_FALSE(IsFree(doc));
    outer->Unlock();
    EXPECT_TRUE(IsFree(doc));
    // Destroying a lock that was already given up must not unlock a second time.
    outer.reset();
    EXPECT_TRUE(IsFree(doc));
    EXPECT_EQ(doc.GetImpl().GetLockCount(), 0);
  }
}

// The listener runs after the lock is gone. Its exception does not leave the destructor but does
// leave Unlock, and the destructor that follows such an Unlock makes no further call, so the count
// goes from 1 to 2.
TEST(DocLock, TellsItsListenerOnce) {
  struct Listener : DocLock::Listener {
    explicit Listener(SDF::SDFDoc& watched) : doc(watched) {}
    void OnUnlock() override {
      ++calls;
      was_free = IsFree(doc);
      throw 1;
    }
    SDF::SDFDoc& doc;
    int calls = 0;
    bool was_free = false;
  };
  SDF::SDFDoc doc;
  Listener listener(doc);
  {
    DocLock lock(&doc, true);
    lock.SetListener(&listener);
  }
  EXPECT_EQ(listener.calls, 1);
  EXPECT_TRUE(listener.was_free);
  {
    DocLock lock(&doc, true);
    lock.SetListener(&listener);
    EXPECT_THROW(lock.Unlock(), int);
  }
  EXPECT_EQ(listener.calls, 2);
  {
    DocLock nothing(nullptr, true);
    nothing.SetListener(&listener);
  }
  EXPECT_EQ(listener.calls, 2);
}

}  // namespace
}  // namespace flx::PDF
