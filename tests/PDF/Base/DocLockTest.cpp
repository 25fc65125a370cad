/*
 * Checks the scoped document lock: nesting, early release, cancelled waiting, the listener, and
 * readers running against a writer. DocLock takes the lock in its constructor and gives it back in
 * Unlock or the destructor, whichever comes first. The tests look at the result through the lock
 * count and by trying the lock from a second thread.
 */
#include "PDF/Base/DocLock.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <optional>
#include <set>
#include <thread>
#include <vector>

#include "Filters/Codecs/Flate.h"
#include "Filters/FilterReader.h"
#include "PDF/PDFDoc.h"
#include "SDF/DocImpl.h"

namespace flx::PDF {
namespace {

// Whether another thread could change the document now.
bool IsFree(SDF::SDFDoc& doc) {
  // The attempt needs a thread of its own because the thread that holds the lock can take it
  // again. TryLock(0) doesn't wait, and join comes before the read, so a plain bool is enough.
  bool is_free = false;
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
      // Only exclusive locks show up in the count: two nested ones give 2, shared ones 0.
      EXPECT_EQ(doc.GetImpl().GetLockCount(), exclusive ? 2 : 0);
    }
    EXPECT_FALSE(IsFree(doc));
    outer->Unlock();
    EXPECT_TRUE(IsFree(doc));
    // Destroying a lock that was already released must not release it a second time.
    outer.reset();
    EXPECT_TRUE(IsFree(doc));
    EXPECT_EQ(doc.GetImpl().GetLockCount(), 0);
  }
}

TEST(DocLock, WaitsNoLongerOnceItIsCancelled) {
  SDF::SDFDoc doc;
  std::atomic<bool> cancel = false;
  const DocLock held(&doc, true, &cancel);
  EXPECT_TRUE(held.IsHeld());
  for (const bool exclusive : {false, true}) {
    cancel = false;
    // The main thread holds the lock throughout, so only the flag can end this wait; otherwise
    // join would hang. It makes no difference whether the flag is set before or during the wait.
    std::thread waiter([&] { EXPECT_FALSE(DocLock(&doc, exclusive, &cancel).IsHeld()); });
    cancel = true;
    waiter.join();
  }
  // The flag ends waiting only: the lock already held stays held.
  EXPECT_EQ(doc.GetImpl().GetLockCount(), 1);
}

TEST(DocLock, TellsItsListenerOnce) {
  struct Listener : DocLock::Listener {
    explicit Listener(SDF::SDFDoc& watched) : doc(watched) {}
    void OnUnlock() override {
      ++calls;
      // True only if the lock was given up before the listener was called.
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
    // The destructor has to swallow what the listener throws, while an explicit Unlock passes it
    // on. The throwing Unlock still counts as done, so the destructor doesn't call the listener
    // again.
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

// Gives all pages the same new text.
void SetTexts(PDFDoc& doc, int version) {
  const std::vector<std::uint8_t> text(100, static_cast<std::uint8_t>(version));
  for (PageIterator page = doc.GetPageIterator(); page != doc.PageEnd(); ++page) {
    auto encoder = std::make_unique<Filters::FlateEncode>(nullptr);
    // Each page gets a stream of its own, so between two pages of this loop the document holds two
    // different texts.
    page->GetSDFObj()->Put(SDF::e_Contents, doc.GetSDFDoc().CreateIndirectStream(text, std::move(encoder)));
  }
}

std::size_t CountDifferentTexts(const PDFDoc& doc) {
  std::set<std::vector<std::uint8_t>> texts;
  for (PageIterator page = doc.GetPageIterator(); page != doc.PageEnd(); ++page) {
    const auto data = page->GetSDFObj()->FindObj(SDF::e_Contents)->GetDecodedStream();
    std::vector<std::uint8_t> text;
    Filters::FilterReader(*data).ReadAll(text);
    texts.insert(std::move(text));
  }
  return texts.size();
}

// The writer changes all pages and saves under one exclusive lock, so a reader with a shared lock
// must find a single text on all 20 pages, whatever the way of saving does to the objects.
TEST(DocLock, ReadersSeeWholeEdits) {
  constexpr std::uint32_t page_count = 20;
  PDFDoc new_doc;
  for (std::uint32_t i = 0; i < page_count; ++i) new_doc.PagePushBack(new_doc.PageCreate());
  SetTexts(new_doc, 0);
  const std::span<const std::uint8_t> file = new_doc.GetSDFDoc().Save(0, nullptr, "%PDF-1.7");

  for (const std::uint32_t flags :
       {std::uint32_t{0}, std::uint32_t{SDF::SaveIncremental}, std::uint32_t{SDF::SaveLinearized},
        std::uint32_t{SDF::SaveRemoveUnused}}) {
    PDFDoc doc(file);
    std::atomic<bool> is_done = false;
    std::vector<std::thread> readers(4);
    for (std::thread& reader : readers) {
      reader = std::thread([&] {
        while (!is_done) {
          const DocLock lock(&doc.GetSDFDoc(), false);
          EXPECT_EQ(doc.GetPageCount(), page_count);
          EXPECT_EQ(CountDifferentTexts(doc), 1u);
        }
      });
    }
    for (int version = 1; version <= 10; ++version) {
      const DocLock lock(&doc.GetSDFDoc(), true);
      SetTexts(doc, version);
      doc.GetSDFDoc().Save(flags, nullptr, "%PDF-1.7");
    }
    // Without this the readers would loop forever and join would not return.
    is_done = true;
    for (std::thread& reader : readers) reader.join();
  }
}

}  // namespace
}  // namespace flx::PDF
