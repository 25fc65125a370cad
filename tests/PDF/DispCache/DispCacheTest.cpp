/*
 * Runs the display cache with recorders that write plain text instead of page content, and
 * compares what readers get back. A recorder writes and publishes through Disp on a worker, while
 * readers hold a DispHandle and step through a DispView with a cursor, waiting for bytes that are
 * not there yet. A build that stops early leaves its readers the bytes so far, followed by an
 * exception. The threaded tests control the timing with latches, flags and a recorder that ends
 * only when cancelled.
 */
#include "PDF/DispCache/DispCache.h"

#include <chrono>
#include <csignal>
#include <cstring>
#include <future>
#include <latch>
#include <thread>

#include <gmock/gmock.h>
#include <sys/resource.h>

#include "Common/ScopeExit.h"
#include "PDF/DispCache/CacheException.h"
#include "PDF/DispCache/CachedDoc.h"
#include "PDF/Render/PDFDraw.h"
#include "SDF/Security/StdSecurityHandler.h"

namespace flx::PDF {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr std::size_t KiB = 1024;
const std::string s_failed = "Caching Failed for this DispView, revert to ElementReader";

PagesDoc MakePages(int count) {
  PagesDoc pages;
  for (int i = 0; i < count; ++i) pages.AddPage("");
  return pages;
}

// The position counts the bytes so far.
void Write(Disp& disp, std::string_view text, std::uint64_t end = 0) {
  // Readers see the bytes only after Publish. An end of 0 makes Read skip its check of the
  // position.
  std::memcpy(disp.GetWriteBuffer(text.size()).data(), text.data(), text.size());
  disp.Publish(text.size(), {0, end});
}

// The period of 23 does not divide a KiB, so neighbouring pieces differ: the first KiB starts with
// a, the second with m. Swapped or repeated pieces show up.
std::string MakeText(std::size_t size) {
  std::string text(size, ' ');
  for (std::size_t i = 0; i < size; ++i) text[i] = static_cast<char>('a' + i % 23);
  return text;
}

// Lists that are what the function writes.
Disp::Recorder Recording(const std::function<void(Disp&)>& write) {
  return [write](Disp& disp, DispView& view) { disp.DoParse(view, [&] { write(disp); }); };
}

// Looks for cancellation before each piece of a KiB. A text of 700 KiB + 1 takes 701 writes, the
// last of one byte, ending at 716801.
Disp::Recorder Writing(const std::string& text) {
  return Recording([text](Disp& disp) {
    for (std::size_t done = 0; done < text.size(); done += KiB) {
      if (disp.IsCancelled()) throw InterruptedException();
      Write(disp, std::string_view(text).substr(done, KiB), std::min(done + KiB, text.size()));
    }
  });
}

// Writes "a", and goes on only to be cancelled.
const Disp::Recorder s_endless = Recording([](Disp& disp) {
  Write(disp, "a");
  while (!disp.IsCancelled()) std::this_thread::yield();
  throw InterruptedException();
});

// All bytes, and after a bar the message of what stopped the view.
std::string Read(const DispView& view) {
  std::string text;
  try {
    DispView::Cursor cursor;
    // Without a cancel flag, an empty window is the normal end of a list; one that was cut short
    // throws instead.
    for (DispView::Window window; window = view.Next(cursor, nullptr), !window.bytes.empty();) {
      text.append(window.bytes.begin(), window.bytes.end());
      if (window.end.offset != 0) {
        EXPECT_EQ(window.end.offset, text.size());
      }
    }
  } catch (const std::exception& error) {
    text += std::string("|") + error.what();
  }
  return text;
}

struct Pages : CachedDoc {
  explicit Pages(int count, const DispCache::Settings& settings = {})
      : CachedDoc(MakePages(count), settings) {}

  DispHandle Get(unsigned page, const Disp::Recorder& record) {
    return GetCache().GetDispView(GetPage(page), record);
  }
  // Returns once its first bytes are there.
  DispHandle StartEndless(unsigned page) {
    DispHandle handle = Get(page, s_endless);
    DispView::Cursor cursor;
    handle->GetPageView().Next(cursor, nullptr);
    return handle;
  }
  // The build is idle afterwards.
  std::string Visit(unsigned page, const Disp::Recorder& record) {
    // The handle is a temporary and is gone by the end of this statement, so after the wait the
    // build has neither reader nor worker.
    std::string text = Read(Get(page, record)->GetPageView());
    GetCache().WaitForWorkers();
    return text;
  }
  std::string ListCached() {
    std::string list;
    // Page numbers are joined without a separator, so the list is clear only up to page 9.
    for (unsigned page = 1; page <= doc->GetPageCount(); ++page)
      list += GetCache().IsCached(GetPage(page)) ? std::to_string(page) : "";
    return list;
  }
  // Any change to the content object puts the cached view out of date; the key itself has no
  // meaning.
  void Edit(unsigned page) { GetPage(page)->FindObj("Contents")->PutNumber("Edited", 1); }
};

TEST(DispCacheThreads, BytesOfOneWorkerReachAllReaders) {
  const std::string text = MakeText(700 * KiB + 1);
  for (const bool use_disk : {true, false}) {
    Pages pages(1, {.use_disk = use_disk, .chunk_size = 32 * KiB});
    std::latch all_there(4);
    std::atomic<int> build_count = 0;
    const Disp::Recorder record = [&](Disp& disp, DispView& view) {
      ++build_count;
      // The worker holds back until all four readers have their handles, so they share a build
      // that is still running. Get must therefore return before the build is done.
      all_there.wait();
      Writing(text)(disp, view);
    };
    {
      std::vector<std::jthread> readers;
      for (int i = 0; i < 4; ++i) {
        readers.emplace_back([&] {
          const DispHandle handle = pages.Get(1, record);
          all_there.count_down();
          EXPECT_TRUE(Read(handle->GetPageView()) == text);
        });
      }
    }
    pages.GetCache().WaitForWorkers();
    EXPECT_TRUE(pages.Visit(1, record) == text);
    EXPECT_EQ(build_count, 1);
    EXPECT_EQ(pages.ListFiles().size(), use_disk ? 1U : 0U);
  }
}

// Page objects serve as forms here. A child's bytes go to its own view, so the page reads ae.
// Drawing form 2 inside itself or a second time adds nothing to its bd. The failure in form 3 ends
// that view alone. Form 4 was requested but not parsed, so its view ends as failed; form 5 was not
// requested and has none.
TEST(DispCache, GivesNestedContentViewsOfItsOwn) {
  Pages pages(5);
  const auto record = Recording([&](Disp& disp) {
    const auto draw = [&](unsigned form, const std::function<void()>& write) {
      disp.DoParse(disp.RequestChildView(pages.GetPage(form)), write);
    };
    Write(disp, "a");
    draw(2, [&] {
      Write(disp, "b");
      draw(2, [&] { Write(disp, "itself"); });
      draw(3, [&] {
        Write(disp, "c");
        FLX_CHECK(false, "damaged");
      });
      Write(disp, "d");
    });
    draw(2, [&] { Write(disp, "again"); });
    disp.RequestChildView(pages.GetPage(4));
    Write(disp, "e");
  });
  const DispHandle handle = pages.Get(1, record);
  EXPECT_EQ(Read(handle->GetPageView()), "ae");
  EXPECT_EQ(Read(*handle->FindDispView(pages.GetPage(2))), "bd");
  EXPECT_EQ(Read(*handle->FindDispView(pages.GetPage(3))), "c|damaged");
  EXPECT_EQ(Read(*handle->FindDispView(pages.GetPage(4))), "|" + s_failed);
  EXPECT_EQ(handle->FindDispView(pages.GetPage(5)), nullptr);
}

// A failure in the nested view closes the page's view too, so no reader is left waiting. Only the
// list that asked for too much stays cached; after a cancel, lack of memory or an unknown
// exception the build is dropped, and the page can be tried afresh.
TEST(DispCache, NoFailureLeavesAViewOpen) {
  const struct {
    std::function<void(Disp&)> fail;
    std::string form_text;
    bool is_kept;
  } cases[] = {
      {[](Disp& disp) { disp.GetWriteBuffer(1 << 30); }, "b|" + s_failed, true},
      {[](Disp&) { throw InterruptedException(); }, "b|" + s_failed, false},
      {[](Disp&) { throw std::bad_alloc(); }, "b|std::bad_alloc", false},
      {[](Disp&) { throw 1; }, "b|" + s_failed, false},
  };
  for (const auto& c : cases) {
    Pages pages(2);
    SDF::Obj* const form = pages.GetPage(2);
    const DispHandle handle = pages.Get(1, Recording([&](Disp& disp) {
                                          Write(disp, "a");
                                          disp.DoParse(disp.RequestChildView(form), [&] {
                                            Write(disp, "b");
                                            c.fail(disp);
                                          });
                                        }));
    EXPECT_EQ(Read(handle->GetPageView()), "a|" + s_failed);
    EXPECT_EQ(Read(*handle->FindDispView(form)), c.form_text);
    EXPECT_EQ(pages.ListCached(), c.is_kept ? "1" : "") << c.form_text;
  }
}

TEST(DispCacheThreads, KeptObjectsStayWhereTheyAre) {
  constexpr std::uint32_t count = 3000;
  Pages pages(1);
  const DispHandle handle =
      pages.Get(1, Recording([](Disp& disp) {
                  // Object i is kept before byte i is published, so a reader with n bytes can
                  // fetch objects 0 to n - 1 while the worker goes on adding. The 100 is counted
                  // in the cache's size.
                  for (std::uint32_t i = 0; i < count; ++i) {
                    EXPECT_EQ(disp.KeepAlive(SDF::OwnedValue(new SDF::Number(i)), 100), i);
                    Write(disp, "k");
                  }
                }));
  DispView::Cursor cursor;
  for (std::uint32_t index = 0; index < count;) {
    for (std::size_t left = handle->GetPageView().Next(cursor, nullptr).bytes.size(); left > 0;
         --left, ++index)
      ASSERT_EQ(handle->GetKept(index)->GetNumber(), index);
  }
  pages.GetCache().WaitForWorkers();
  EXPECT_EQ(handle->GetKept(count), nullptr);
  EXPECT_GT(pages.GetCache().GetSize(), count * 100);
}

// Of a limit of 400 KiB one list may take 300, which is 75%. The sums 300 + 100 and 200 + 200 just
// fit, and one KiB more is refused. Page 2 is next to page 1 and is not evicted to make room.
TEST(DispCache, RefusesWhatExceedsItsLimit) {
  const struct {
    std::size_t first, second, of_other_page;
    const char* message;
  } cases[] = {
      {300, 100, 0, ""},
      {301, 0, 0, "This cache file exceeds 75% of total cache limit, not worth it"},
      {300, 101, 0, "Exceeded limit, could not resize cache"},
      {200, 0, 200, ""},
      {201, 0, 200, "Exceeded limit, could not create cache"},
  };
  for (const auto& c : cases) {
    Pages pages(2, {.max_size = 400 * KiB, .chunk_size = 4 * KiB});
    pages.Visit(2, Writing(MakeText(c.of_other_page * KiB)));
    std::string message;
    pages.Visit(1, Recording([&](Disp& disp) {
                  try {
                    for (const std::size_t size : {c.first, c.second})
                      if (size > 0) Write(disp, MakeText(size * KiB));
                  } catch (const CacheException& error) {
                    message = error.what();
                  }
                }));
    EXPECT_EQ(message, c.message);
    EXPECT_LE(pages.GetCache().GetSize(), 400 * KiB);
    pages.GetCache().RemoveDispView(pages.GetPage(1));
    EXPECT_EQ(pages.GetCache().GetSize(), c.of_other_page * KiB);
  }
}

// Pages go by their distance from page 4. Its 200 KiB beside three lists of 100 cost page 9, and
// 300 cost page 1 as well. Page 5 is next to it and stays even when page 4 cannot be finished. Of
// 2 and 6, equally far, the earlier goes. A page in use is passed over, so holding 9 costs page 1
// instead.
TEST(DispCache, EvictsTheFarthestPagesFirst) {
  const struct {
    std::vector<unsigned> idle;
    unsigned in_use;
    std::size_t size_of_page_4;
    const char* left;
  } cases[] = {
      {{1, 5, 9}, 0, 100, "1459"}, {{1, 5, 9}, 0, 200, "145"}, {{1, 5, 9}, 0, 300, "45"},
      {{1, 5, 9}, 0, 400, "45"},   {{2, 6}, 0, 300, "46"},     {{1, 5, 9}, 9, 200, "459"},
  };
  for (const auto& c : cases) {
    Pages pages(9, {.max_size = 400 * KiB, .chunk_size = 4 * KiB});
    for (const unsigned page : c.idle) pages.Visit(page, Writing(MakeText(100 * KiB)));
    const DispHandle held = c.in_use ? pages.Get(c.in_use, nullptr) : DispHandle();
    pages.Visit(4, Writing(MakeText(c.size_of_page_4 * KiB)));
    EXPECT_EQ(pages.ListCached(), c.left);
    EXPECT_EQ(pages.ListFiles().size(), std::strlen(c.left));
  }
}

TEST(DispCache, IdleBuildsAreFewAndHoldNoDescriptorOrThread) {
  const auto count = [](const char* folder) { return std::distance(fs::directory_iterator(folder), {}); };
  Pages pages(600, {.chunk_size = 64 * KiB});
  pages.Visit(1, Writing(MakeText(65 * KiB)));
  // Counted after one build with a file, so that whatever the process opens just once is in the
  // baseline.
  const auto descriptors = count("/proc/self/fd"), threads = count("/proc/self/task");
  for (unsigned page = 2; page <= 600; ++page) pages.Visit(page, Writing(MakeText(page % 20 ? 1 : 65 * KiB)));
  EXPECT_EQ(count("/proc/self/fd"), descriptors);
  // On a busy machine the last ones take a while to end.
  for (int i = 0; i < 500 && count("/proc/self/task") >= threads + 100; ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  EXPECT_LT(count("/proc/self/task"), threads + 100);
  // Pages 100 to 600 stay and those before them go, so the number of idle builds is bounded.
  EXPECT_FALSE(pages.GetCache().IsCached(pages.GetPage(99)));
  EXPECT_TRUE(pages.GetCache().IsCached(pages.GetPage(100)));
}

// The edit outdates page 1 only. The old handle goes on reading the old list, so three builds
// exist at once. They take equal space although their texts differ in length, and releasing the
// handle frees the outdated third.
TEST(DispCache, AnEditStartsANewBuildBesideTheOldOne) {
  Pages pages(2);
  pages.Visit(1, Writing("old"));
  pages.Visit(2, Writing("other"));
  DispHandle old = pages.Get(1, nullptr);
  pages.Edit(1);
  EXPECT_EQ(pages.Visit(1, Writing("new")), "new");
  EXPECT_EQ(pages.Visit(2, Writing("new")), "other");
  EXPECT_EQ(Read(old->GetPageView()), "old");
  const std::uint64_t size_of_three = pages.GetCache().GetSize();
  old.Release();
  EXPECT_EQ(pages.GetCache().GetSize(), size_of_three / 3 * 2);
}

// This thread holds the write lock while it waits for the worker, so a worker waiting for the lock
// would hang both. It gives up instead, and that failure is not kept: the next visit builds the
// page.
TEST(DispCache, AWorkerNeverWaitsForAWriter) {
  Pages pages(1);
  DocLock lock(pages.GetSDFDoc(), true);
  EXPECT_EQ(pages.Visit(1, Writing("a")), "|" + s_failed);
  lock.Unlock();
  EXPECT_EQ(pages.Visit(1, Writing("a")), "a");
}

TEST(DispCacheThreads, CancellingStopsOnlyUnfinishedBuilds) {
  Pages pages(2);
  pages.Visit(1, Writing("done"));
  const DispHandle handle = pages.StartEndless(2);
  auto reading = std::async(std::launch::async, [&] { return Read(handle->GetPageView()); });
  // The lock comes back held once, hence the count of 1. The reader waiting on page 2 is released
  // with an error, while the finished page 1 stays.
  const DocLock lock = DispCache::CancelPendingViews(pages.GetSDFDoc());
  EXPECT_EQ(pages.GetSDFDoc()->GetImpl().GetLockCount(), 1);
  EXPECT_EQ(reading.get(), "a|" + s_failed);
  EXPECT_EQ(pages.ListCached(), "1");
  DispCache::CancelPendingViews(nullptr);
}

TEST(DispCacheThreads, AReaderStopsWaitingWhenItsFlagIsSet) {
  Pages pages(1);
  const DispHandle handle = pages.StartEndless(1);
  std::atomic<bool> cancel = false;
  DispView::Cursor cursor;
  handle->GetPageView().Next(cursor, &cancel);
  auto reading = std::async(std::launch::async, [&] { return handle->GetPageView().Next(cursor, &cancel); });
  // The flag must be set before the wake-up, or the reader could wake, find it unset and sleep on.
  // Only the reader stops; the build stays cached.
  cancel = true;
  pages.GetCache().WakeDispView(pages.GetPage(1));
  EXPECT_THAT(reading.get().bytes, IsEmpty());
  EXPECT_EQ(pages.ListCached(), "1");
}

// Page 1's build has no competitor when it is abandoned, so it stays. Page 2's competes with it,
// yet lasts as long as the second handle is in use and goes when that is abandoned too.
TEST(DispCacheThreads, AbandonsOnlyABuildThatNobodyNeedsAndThatHoldsUpOthers) {
  Pages pages(2);
  pages.StartEndless(1).Abandon();
  EXPECT_EQ(pages.ListCached(), "1");
  DispHandle first = pages.StartEndless(2), second = pages.StartEndless(2);
  first.Abandon();
  EXPECT_EQ(pages.ListCached(), "12");
  second.Abandon();
  EXPECT_EQ(pages.ListCached(), "1");
}

// The flag is set just before the handle goes, so the remover finds it true only if it waited for
// this thread. For page 2 the removing thread itself holds the handle; waiting for that would
// never end, so it does not count.
TEST(DispCacheThreads, RemovingWaitsForTheReadersOfOtherThreads) {
  Pages pages(2);
  SDF::Obj* const page = pages.GetPage(1);
  pages.GetCache().RemoveDispView(page);
  DispHandle handle = pages.StartEndless(1);
  std::atomic<bool> has_left = false;
  std::jthread remover([&] {
    pages.GetCache().RemoveDispView(page);
    EXPECT_TRUE(has_left);
  });
  EXPECT_EQ(Read(handle->GetPageView()), "a|" + s_failed);
  has_left = true;
  handle.Release();

  const DispHandle own = pages.StartEndless(2);
  pages.GetCache().RemoveDispView(pages.GetPage(2));
  EXPECT_EQ(pages.ListCached(), "");
}

// Eight lists of 80 KiB come to 640 and the limit is 500, so they cannot all stay cached.
TEST(DispCacheThreads, ReadersGetTheirPageBesideEditsEvictionAndCancelling) {
  constexpr unsigned page_count = 8;
  constexpr std::uint64_t limit = 500 * KiB;
  Pages pages(page_count, {.max_size = limit, .chunk_size = 16 * KiB});
  // Guarded by the document's lock.
  std::vector<std::string> texts(page_count, MakeText(80 * KiB));
  std::vector<std::jthread> threads;
  for (unsigned reader = 0; reader < 4; ++reader) {
    threads.emplace_back([&, reader] {
      for (unsigned i = 0; i < 100; ++i) {
        const DocLock lock(pages.GetSDFDoc(), false);
        // A reader stays on a page for about two turns, and the readers drift apart: at i = 16
        // reader 0 is at index 0 and reader 3 at index 3.
        const unsigned index = (i / 2 + reader * i / 16) % page_count;
        DispHandle handle = pages.Get(index + 1, Writing(texts[index]));
        if (i % 5 == reader) {
          handle.Abandon();
          continue;
        }
        const std::string text = Read(handle->GetPageView());
        // Either the whole list arrives or a correct beginning of it with the failure message. The
        // texts hold only letters and digits, so the bar can come only from Read.
        EXPECT_TRUE(text == texts[index] || text == texts[index].substr(0, text.find('|')) + "|" + s_failed);
        EXPECT_LE(pages.GetCache().GetSize(), limit);
      }
    });
  }
  for (unsigned i = 0; i < 60; ++i) {
    const unsigned index = i % page_count;
    DocLock lock = DispCache::CancelPendingViews(pages.GetSDFDoc());
    SDF::Obj* const page = pages.GetPage(index + 1);
    // Page and expected text change under one lock, so a reader never sees just one of them
    // changed. The number runs from 100 to 159, and its three digits keep the length.
    pages.Edit(index + 1);
    texts[index].replace(0, 3, std::to_string(100 + i));
    lock.Unlock();
    if (i % 3 == 0) pages.GetCache().RemoveDispView(page);
  }
  threads.clear();
  pages.GetCache().WaitForWorkers();
  for (unsigned page = 1; page <= page_count; ++page) pages.GetCache().RemoveDispView(pages.GetPage(page));
  EXPECT_EQ(pages.GetCache().GetSize(), 0U);
}

// The document may go before a handle does. Closing it has to stop the endless build and clear the
// folder, and the later Release must still work.
TEST(DispCacheThreads, GoesWithItsDocumentWhileBuildsRun) {
  Pages pages(2);
  pages.Visit(1, Writing(MakeText(100 * KiB)));
  DispHandle handle = pages.StartEndless(2);
  pages.doc.reset();
  handle.Release();
  EXPECT_THAT(pages.temp.Names(), IsEmpty());
}

// A list of exactly 64 KiB stays in memory, and one byte more brings a folder and a file, which
// are open to their owner only.
TEST(DispCache, MakesPrivateFilesOnlyForLongLists) {
  Pages pages(2);
  pages.Visit(1, Writing(MakeText(64 * KiB)));
  EXPECT_THAT(pages.temp.Names(), IsEmpty());
  pages.Visit(2, Writing(MakeText(64 * KiB + 1)));
  EXPECT_THAT(pages.temp.Names(), ElementsAre(testing::MatchesRegex("Folivex-[0-9]+-[0-9]+-[-0-9a-f]{36}")));
  EXPECT_THAT(pages.ListFiles(), ElementsAre("DispCache-ContentStreams#12_1.flx"));
  for (const auto& entry : fs::recursive_directory_iterator(pages.temp.Path("")))
    EXPECT_EQ(entry.status().permissions(), fs::perms(entry.is_directory() ? 0700 : 0600));
}

TEST(DispCache, UsesMemoryWhereThereIsNoFolder) {
  const std::string text = MakeText(100 * KiB);
  for (const char* const folder : {"", "/nowhere/at/all"}) {
    Pages pages(1);
    // This has to follow the constructor, which points the path at the scratch folder.
    Lumora::SetTempPath({folder, UString::e_utf8});
    EXPECT_TRUE(pages.Visit(1, Writing(text)) == text);
  }
}

// What is idle would add up there.
TEST(DispCache, KeepsLessWithoutAFolder) {
  // Each list takes 20 MiB. With a folder all four stay; without one only the last two do, 40 MiB
  // together.
  const std::string text = MakeText(20 * KiB * KiB);
  const Disp::Recorder record = Recording([&](Disp& disp) { Write(disp, text); });
  for (const bool has_folder : {true, false}) {
    Pages pages(4);
    if (!has_folder) Lumora::SetTempPath({});
    for (unsigned page = 1; page <= 4; ++page) pages.Visit(page, record);
    EXPECT_EQ(pages.ListCached(), has_folder ? "1234" : "34");
  }
}

TEST(DispCache, KeepsNothingOfAProtectedDocumentInFiles) {
  const std::string text = MakeText(100 * KiB);
  Pages pages(2);
  pages.Visit(1, Writing(text));
  // The handler drops page 1's view along with its file. Page 2 has the same length, which went to
  // a file before, but now stays in memory.
  pages.doc->SetSecurityHandler(std::make_unique<SDF::StdSecurityHandler>(128, 2, "Standard"));
  EXPECT_TRUE(pages.Visit(2, Writing(text)) == text);
  EXPECT_EQ(pages.ListCached(), "2");
  EXPECT_THAT(pages.ListFiles(), IsEmpty());
}

TEST(DispCacheHostile, AFullDiskCostsOnlyTheRestOfTheList) {
  const std::string text = MakeText(1000 * KiB);
  Pages pages(1);
  std::string read;
  {
    rlimit usual;
    getrlimit(RLIMIT_FSIZE, &usual);
    // With the signal ignored, a write past the limit returns an error instead of ending the
    // process. Both settings are process-wide, so they are restored before the checks run.
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    const Common::ScopeExit restore([&] {
      setrlimit(RLIMIT_FSIZE, &usual);
      std::signal(SIGXFSZ, handler);
    });
    const rlimit small = {300 * KiB, usual.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    read = pages.Visit(1, Writing(text));
  }
  // The first 64 KiB stay in memory and the file grows by 64 at a time: 256 fit under the limit of
  // 300, 320 would not. That gives readers 64 + 256 = 320.
  EXPECT_TRUE(read == text.substr(0, 320 * KiB) + "|" + s_failed);
  EXPECT_EQ(pages.GetCache().GetSize(), 320 * KiB);
}

TEST(DispCacheHostile, AFileThatWasCutOrRemovedIsNotMapped) {
  const std::string text = MakeText(100 * KiB);
  for (const bool removes : {false, true}) {
    Pages pages(1);
    pages.Visit(1, Writing(text));
    const std::string path = pages.temp.Path(pages.temp.Names().at(0)) + "/" + pages.ListFiles().at(0);
    // The first 64 KiB come from memory, the rest from a mapping. Touching a mapping past the end
    // of a shortened file kills the process, so the change must be noticed before the file is
    // mapped.
    removes ? void(fs::remove(path)) : fs::resize_file(path, 10);
    EXPECT_TRUE(pages.Visit(1, nullptr) == text.substr(0, 64 * KiB) + "|Failed to create read mapping");
  }
}

// Without the setting, drawing does not even create a cache; with it, the cache learns the number
// of the page drawn.
TEST(DispCache, IsToldWhichPageIsDrawn) {
  Pages pages(3);
  PDFDraw draw(1);
  draw.GetBitmap(pages.doc->GetPage(3), PDFDraw::e_rgb);
  EXPECT_EQ(pages.GetSDFDoc()->GetImpl().GetCacheSet().GetDispCache(), nullptr);
  draw.SetRecordCurrentPage(true);
  draw.GetBitmap(pages.doc->GetPage(2), PDFDraw::e_rgb);
  EXPECT_EQ(pages.GetCache().GetCurrentPage(), 2);
}

}  // namespace
}  // namespace flx::PDF
