/*
 * Checks a thumbnail cache that several views, threads and processes share through one LMDB store
 * on disk. A View couples a document with its own cache object, puts noise that depends on the
 * page number and later recognizes it, so a picture of the wrong page or document fails the test.
 * The store belongs to the process and outlives the views, which lets tests read and change its
 * records directly. Work that must start without an open store, or that may crash, runs in child
 * processes. The hostile tests damage records or files and expect that at most the contents are
 * lost.
 */
#include "PDF/ThumbCache/ThumbDiskCache.h"

#include <csignal>
#include <thread>

#include <gmock/gmock.h>
#include <sys/resource.h>

#include "PDF/Base/DocLock.h"
#include "PDF/Content/PagesDoc.h"
#include "PDF/ThumbCache/CacheTest.h"
#include "SDF/DocCacheSet.h"
#include "SDF/DocImpl.h"
#include "SDF/Security/StdSecurityHandler.h"

namespace flx::Common {
namespace {

namespace fs = std::filesystem;
using PDF::PDFDoc;
using testing::ElementsAre;

// A view of a file. The thumbnail of page n is MakeThumb(n).
struct View {
  explicit View(const std::string& path, std::uint64_t max_bytes = 16 << 20, std::uint64_t thumb_size = 250)
      : doc(Utf8(path)) {
    cache.Configure(true, max_bytes, 1.0 / 3, thumb_size);
  }
  // The documents are released here, while doc still exists.
  ~View() { cache.ReleaseDocuments(); }

  SDF::Obj* GetPage(unsigned page) const { return doc.GetPage(page).GetSDFObj(); }
  void Put(unsigned page, std::uint32_t side = 8) { cache.PutThumb(GetPage(page), MakeThumb(page, side)); }
  void PutAll(std::uint32_t side = 8) {
    for (unsigned page = 1; page <= doc.GetPageCount(); ++page) Put(page, side);
  }
  // Fails the test when there is a wrong picture.
  bool Has(unsigned page) {
    const CachedBitmap thumb = cache.GetThumb(GetPage(page));
    if (!thumb.pixels) return false;
    // Thumbnails are put as squares, so the width that was found is enough to make the expected
    // noise again, whatever side was put.
    const CachedBitmap expected = MakeThumb(page, thumb.width);
    EXPECT_TRUE(std::equal(thumb.pixels, thumb.pixels + thumb.byte_size, expected.pixels,
                           expected.pixels + expected.byte_size))
        << page;
    return true;
  }
  // With page 2 missing from three, this gives "13". Each lookup also counts as a use, which
  // changes the order of removal.
  std::string ListFound() {
    std::string found;
    for (unsigned page = 1; page <= doc.GetPageCount(); ++page)
      found += Has(page) ? std::to_string(page) : "";
    return found;
  }
  // The page's own dictionary stays as it is. The cache has to notice a change in the stream that
  // the page refers to.
  void Edit(unsigned page) const { GetPage(page)->FindObj("Contents")->PutNumber("Edited", 1); }

  PDFDoc doc;
  ThumbDiskCache cache;
};

// An instance must exist, so a View has to have been configured in this process before. A key that
// isn't stored gives an empty string.
std::string ReadRecord(const std::string& key) {
  const auto store = BackingStore::FindInstance();
  return store->Get(store->Begin(), key);
}

void WriteRecord(const std::string& key, const std::string& value) {
  const auto store = BackingStore::FindInstance();
  auto transaction = store->Begin();
  store->Put(transaction, key, value);
  transaction.Commit();
}

class Thumbnails : public CacheTest {
protected:
  // The store is closed before the base class resets the cache path and the scratch folder goes,
  // and the next test opens one of its own.
  ~Thumbnails() override {
    if (BackingStore::FindInstance()) BackingStore::DestroyInstance();
  }

  // The pages are objects 10, 12 and so on, and inherit object 9000.
  std::string WriteFile(const char* name, int page_count, const char* content = "") const {
    PDF::PagesDoc pages;
    for (int i = 0; i < page_count; ++i) pages.AddPage(content);
    return scratch.Write(
        name, pages.AddForm(9000, "").Finish("/Resources << /XObject << /F 9000 0 R >> >>").Text());
  }
  void Fill() const {
    // The child takes its open store with it, so whatever the test finds afterwards has come from
    // disk.
    InProcess([&] { View(path).PutAll(); });
  }

  const std::string path = WriteFile("a.pdf", 3);
  const std::string directory = scratch.Path("flx_thumb_cache");
};
using ThumbnailsHostile = Thumbnails;

TEST_F(Thumbnails, AreFoundByASecondProcess) {
  Fill();
  View view(path);
  EXPECT_EQ(view.ListFound(), "123");
  EXPECT_FALSE(view.cache.IsNearlyFull());
  // Pages 1, 2 and 3 are objects 10, 12 and 14. Using page 1 again after all three moves it to the
  // end, so the list reads [12][14][10], the least recently used first.
  view.Has(1);
  view.cache.ReleaseDocuments();
  EXPECT_EQ(ReadRecord("LRU"), "[12][14][10]");
  EXPECT_THAT(ReadRecord("10_data"), testing::StartsWith("\x02\x21\x4C\x18"));
  EXPECT_EQ(ReadRecord("Settings"), "16777216\n0.333333\n16777216\n250");
  EXPECT_THAT(ReadRecord("DocList"), testing::MatchesRegex("0\n([0-9]+,){3}[0-9]+\n2\n0\n[0-9]+\n[0-9]+\n"));
  EXPECT_EQ(fs::status(directory).permissions(), fs::perms(0700));
  for (const auto& file : fs::directory_iterator(directory))
    EXPECT_EQ(file.status().permissions(), fs::perms(0600));
}

TEST_F(Thumbnails, AreNotKeptWhileTheCacheIsOff) {
  View view(path);
  view.PutAll();
  view.cache.Configure(false, 0, 0, 0);
  EXPECT_EQ(view.ListFound(), "");
  EXPECT_TRUE(view.cache.IsNearlyFull());
  EXPECT_EQ(view.cache.GetDocSlot(view.doc.GetSDFDoc()), -1);
  // Switching off concerns only that one cache object. The store keeps its pictures, and another
  // view still finds them until Reset deletes the file.
  EXPECT_EQ(View(path).ListFound(), "123");
  view.cache.Reset();
  EXPECT_FALSE(fs::exists(directory + "/data.mdb"));
}

TEST_F(Thumbnails, GoWithTheirSettings) {
  View old(path);
  old.PutAll();
  // A thumbnail size of 100 instead of 250 is enough to empty the store.
  EXPECT_EQ(View(path, 16 << 20, 100).ListFound(), "");
  // Its size of thumbnails doesn't belong into the new store.
  old.PutAll();
  EXPECT_EQ(ReadRecord("LRU"), "");
}

TEST_F(Thumbnails, FollowEditsAndSaves) {
  const std::string copy = scratch.Path("b.pdf");
  for (const std::uint32_t flags : {SDF::SaveIncremental, SDF::SaveLinearized}) {
    {
      View view(path);
      view.PutAll();
      view.Edit(2);
      EXPECT_EQ(view.ListFound(), "13");
      // It may have been drawn with what was read before the edit.
      view.Put(2);
      EXPECT_EQ(view.ListFound(), "123");
      // The picture put after the edit serves this view only. The saved copy gets pages 1 and 3,
      // whose content is the same in the file as when they were drawn.
      view.doc.GetSDFDoc().Save(Utf8(copy), flags, nullptr, "%PDF-1.7");
      view.ListFound();
    }
    // Linearizing gives the pages other numbers.
    EXPECT_EQ(View(copy).ListFound(), flags == SDF::SaveIncremental ? "13" : "");
  }
}

TEST_F(Thumbnails, DependOnWhatPagesInherit) {
  View view(path);
  view.PutAll();
  // Count says nothing about how a page looks, so a change to object 2, the parent of the pages,
  // must not cost the pictures by itself. Rotate in the same object does, because pages inherit
  // it.
  view.doc.GetSDFDoc().GetObj(2)->PutNumber("Count", 3);
  EXPECT_EQ(view.ListFound(), "123");
  view.doc.GetSDFDoc().GetObj(9000)->PutNumber("Edited", 1);
  EXPECT_EQ(view.ListFound(), "");
  // The step before has dropped all pictures. Without a new one, the next check would pass for the
  // wrong reason.
  view.Put(1);
  view.doc.GetSDFDoc().GetObj(2)->PutNumber("Rotate", 90);
  EXPECT_FALSE(view.Has(1));
  view.Put(1);
  view.doc.GetSDFDoc().GetRoot()->PutDict("Outlines");
  EXPECT_TRUE(view.Has(1));
  // The default configuration of optional content decides which layers are visible, so it can
  // change every page, unlike the outlines above.
  view.doc.GetSDFDoc().GetRoot()->PutDict("OCProperties")->PutDict("D")->PutName("BaseState", "OFF");
  EXPECT_FALSE(view.Has(1));
}

TEST_F(Thumbnails, NeverShowAnotherDocument) {
  {
    View edited_first(path), clean(path);
    clean.PutAll();
    // This view is edited before its first lookup, so it finds nothing, not even the unedited
    // pages. The later view looks first and loses only what it edits.
    edited_first.Edit(1);
    EXPECT_EQ(edited_first.ListFound(), "");

    // Both write under the same numbers from here on.
    View edited_later(path);
    EXPECT_EQ(edited_later.ListFound(), "123");
    edited_later.Edit(1);
    // Noise from seed 99 goes under the number that page 1 has in both views. The clean view must
    // miss page 1; getting this picture would fail in Has.
    edited_later.cache.PutThumb(edited_later.GetPage(1), MakeThumb(99));
    EXPECT_EQ(clean.ListFound(), "23");
  }
  // This one gets the slot that they left.
  const std::string other = WriteFile("b.pdf", 3, "q");
  View(other).Put(3);
  EXPECT_EQ(View(other).ListFound(), "3");

  const auto time = fs::last_write_time(other);
  // The name, the length and the time all stay the same, and only the content differs by one
  // letter. That must be enough to make it another document.
  fs::last_write_time(WriteFile("b.pdf", 3, "Q"), time);
  EXPECT_EQ(View(other).ListFound(), "");
}

TEST_F(Thumbnails, OfTheOldestDocumentGoWhenAllSlotsAreTaken) {
  View(path).PutAll();
  // Each content makes another document of the same file name. With a.pdf that is 257 documents,
  // and a.pdf is the oldest. These files have a single page, object 10, so a record for object 12
  // could only be left from a.pdf.
  for (int i = 0; i < 256; ++i) View(WriteFile("b.pdf", 1, std::to_string(i).c_str())).Put(1);
  EXPECT_EQ(View(scratch.Path("b.pdf")).ListFound(), "1");
  EXPECT_EQ(ReadRecord("12_data"), "");
}

TEST_F(Thumbnails, OfProtectedDocumentsAreNotStored) {
  const std::string encrypted = scratch.Path("encrypted.pdf");
  {
    View view(path);
    view.PutAll();
    view.doc.SetSecurityHandler(std::make_unique<SDF::StdSecurityHandler>(128, 2, "Standard"));
    view.doc.GetSDFDoc().Save(Utf8(encrypted), 0, nullptr, "%PDF-1.7");
  }
  View view(encrypted);
  ASSERT_TRUE(view.doc.InitSecurityHandler());
  // Taking the handler away again doesn't make the document storable, because the file it came
  // from is encrypted.
  view.doc.SetSecurityHandler(nullptr);
  view.PutAll();
  EXPECT_EQ(view.ListFound(), "");
  EXPECT_EQ(view.cache.GetDocSlot(view.doc.GetSDFDoc()), -1);
  // The pictures that the first view stored before its document got a handler must be gone as
  // well.
  EXPECT_EQ(ReadRecord("LRU") + ReadRecord("DocList") + ReadRecord("10_data"), "");
}

TEST_F(Thumbnails, LeaveNothingBehindOfWhatBecameSecret) {
  // The first entry changes nothing and shows that the search below does find stored bytes. The
  // other two must leave none.
  const std::function<void(PDFDoc&)> changes[] = {
      [](PDFDoc&) {},
      [](PDFDoc& doc) { doc.GetSDFDoc().GetImpl().GetCacheSet().NotePurge(); },
      [](PDFDoc& doc) {
        doc.SetSecurityHandler(std::make_unique<SDF::StdSecurityHandler>(128, 2, "Standard"));
      },
  };
  for (const auto& change : changes) {
    InProcess([&] {
      std::string stored;
      {
        View view(path);
        view.PutAll();
        stored = ReadRecord("12_data");
        change(view.doc);
        // By then nothing tells any more what has happened.
        view.doc.GetSDFDoc().Save(Utf8(scratch.Path("b.pdf")), 0, nullptr, "%PDF-1.7");
      }
      // The raw file is searched because LMDB doesn't wipe the pages it frees. A record that was
      // merely deleted could still be read there.
      const bool is_left = scratch.Read("flx_thumb_cache/data.mdb").find(stored) != std::string::npos;
      EXPECT_EQ(is_left, &change == changes);
    });
  }
}

TEST_F(Thumbnails, MakeRoomForNewerOnes) {
  constexpr unsigned page_count = 400;
  View view(WriteFile("long.pdf", page_count), 2 << 20);
  unsigned stored = 0;
  for (unsigned page = 1; page <= page_count; ++page) {
    // The sides run from 20 to 79 pixels, so the thumbnails take 1,600 to 24,964 bytes. All 400
    // together are well over the limit of 2 MiB, and older ones have to go. Looking up page 1 in
    // each round keeps it recent, while page 2 isn't used again and is removed.
    view.Put(page, 20 + page * 7 % 60);
    stored += view.Has(page);
    ASSERT_TRUE(view.Has(1)) << page;
  }
  EXPECT_GT(stored, page_count * 9 / 10);
  EXPECT_FALSE(view.Has(2));
  EXPECT_TRUE(view.cache.IsNearlyFull());
  // It can never fit.
  view.Put(2, 800);
  // 800 * 800 * 4 = 2,560,000 bytes exceed the limit of 2,097,152. The failed attempt must not
  // keep the small picture after it from being stored.
  EXPECT_FALSE(view.Has(2));
  view.Put(2);
  EXPECT_TRUE(view.Has(2));
  EXPECT_LE(fs::file_size(directory + "/data.mdb"), 2u << 20);
}

TEST_F(Thumbnails, AreSharedByProcessesThatRunTogether) {
  std::vector<std::string> paths;
  std::vector<pid_t> processes;
  // Gives the store its settings.
  Fill();
  for (const char* name : {"1", "2", "3", "4"}) {
    paths.push_back(WriteFile(name, 9, name));
    // The fork gives each child its own copy of the list, so paths.back() stays its own file while
    // the parent adds more. The parent has no store open yet, as an LMDB environment must not be
    // used across a fork.
    processes.push_back(StartProcess([&] {
      for (int round = 0; round < 20; ++round) View(paths.back()).PutAll(30);
    }));
  }
  for (const pid_t process : processes) EXPECT_TRUE(Succeeds(process));
  for (const std::string& file : paths) EXPECT_EQ(View(file).ListFound(), "123456789");
}

TEST_F(Thumbnails, FollowAMapThatAnotherProcessEnlarged) {
  InProcess([&] {
    View view(path, 1 << 20);
    view.PutAll();
    InProcess([&] {
      // The record of 2 MiB makes the file outgrow the 1 MiB that the waiting view was configured
      // with. The view must still read its pictures afterwards.
      BackingStore larger(16 << 20, 1);
      auto transaction = larger.Begin();
      larger.PutEntry(transaction, 1, std::string(2 << 20, 'x'), "x");
      transaction.Commit();
    });
    EXPECT_EQ(view.ListFound(), "123");
  });
}

TEST_F(Thumbnails, AvoidADirectoryThatOthersCanUse) {
  InProcess([&] {
    // The cache must leave the open directory empty and work in a folder of its own under this
    // temporary path, which Reset then removes.
    const Scratch temporary;
    Lumora::SetTempPath(Utf8(temporary.Path("")));
    fs::create_directory(directory);
    fs::permissions(directory, fs::perms::all);
    View view(path);
    view.PutAll();
    EXPECT_EQ(view.ListFound(), "123");
    EXPECT_TRUE(fs::is_empty(directory));
    EXPECT_THAT(temporary.Names(), ElementsAre(testing::StartsWith("Flx-")));
    view.cache.Reset();
    EXPECT_THAT(temporary.Names(), ElementsAre());
  });
}

TEST_F(Thumbnails, ThreadsShareACacheBesideEdits) {
  View view(path);
  // Declared after the view, so the threads are joined before the view is destroyed.
  std::vector<std::jthread> threads;
  for (unsigned page = 1; page <= 3; ++page) {
    threads.emplace_back([&, page] {
      for (int i = 0; i < 200; ++i) {
        const PDF::DocLock lock(&view.doc.GetSDFDoc(), false);
        if (!view.Has(page)) view.Put(page);
      }
    });
  }
  for (unsigned i = 0; i < 50; ++i) {
    view.cache.IsNearlyFull();
    // One lock covers the edit and the lookup. If a thread could put the page again in between,
    // the lookup would find it.
    const PDF::DocLock lock(&view.doc.GetSDFDoc(), true);
    view.Edit(i % 3 + 1);
    EXPECT_FALSE(view.Has(i % 3 + 1));
  }
}

TEST_F(ThumbnailsHostile, DamagedEntriesAreRemoved) {
  // These cover a wrong length, changed fields, one flipped bit and missing data. The replacement
  // text needs its explicit length of 12 because it starts with a zero byte, where a C string
  // would end.
  const std::function<void(std::string&, std::string&)> damages[] = {
      [](std::string& metadata, std::string&) { metadata.pop_back(); },
      [](std::string& metadata, std::string&) { metadata[12] = 9; },
      [](std::string& metadata, std::string&) { metadata.replace(8, 12, "\0\0\1\0\0\0\1\0\0\0\4\0", 12); },
      [](std::string& metadata, std::string&) { metadata[32] = 0; },
      [](std::string&, std::string& data) { data[50] ^= 1; },
      [](std::string&, std::string& data) { data.clear(); },
  };
  View view(path);
  for (const auto& damage : damages) {
    // Restores page 2, object 12, which the round before has lost. The lookup must remove the
    // damaged entry and leave pages 1 and 3 alone.
    view.PutAll();
    std::string metadata = ReadRecord("12_metadata"), data = ReadRecord("12_data");
    damage(metadata, data);
    WriteRecord("12_metadata", metadata);
    WriteRecord("12_data", data);
    EXPECT_EQ(view.ListFound(), "13") << &damage - damages;
    EXPECT_EQ(ReadRecord("12_metadata"), "");
  }
}

TEST_F(ThumbnailsHostile, DamagedRecordsEmptyTheStore) {
  const std::pair<const char*, const char*> records[] = {
      {"LRU", "[10][12"},
      {"LRU", "[x]"},
      {"DocList", "0\na\n3\n0\n0\n0\n"},
      {"DocList", "256\na\n2\n0\n0\n0\n"},
      {"Settings", "1"},
      {"flx_thumb_cache_version", "\3"},
  };
  for (const auto& record : records) {
    InProcess([&] {
      View(path).PutAll();
      WriteRecord(record.first, record.second);
    });
    // A new process has to read the damaged record when it opens the store. It starts empty and
    // must be able to store again.
    InProcess([&] {
      View view(path);
      EXPECT_EQ(view.ListFound(), "") << record.second;
      view.PutAll();
      EXPECT_EQ(view.ListFound(), "123") << record.second;
    });
  }
}

// Damage that the inspection misses may end one process, but never the next one too.
TEST_F(ThumbnailsHostile, DamagedFilesCostOnlyTheContents) {
  Fill();
  const std::string sound = scratch.Read("flx_thumb_cache/data.mdb");
  const auto use = [&] {
    View view(path);
    view.ListFound();
    view.PutAll();
  };
  std::mt19937 random(1);
  int crashes = 0;
  for (int round = 0; round < 60; ++round) {
    std::string damaged = sound;
    // The first ten rounds cut the file to 0, 10 and so on up to 90 percent of its length.
    if (round < 10) {
      damaged.resize(sound.size() * round / 10);
    } else {
      // Pages have their tables at the start and their records at the end.
      const std::size_t page_start = random() % sound.size() / 4096 * 4096;
      // Odd rounds overwrite 8 bytes from offset 0 to 39 of a page, even ones from 3,689 to 4,088,
      // so the last byte is at most 4,095 and stays in the page. Without std::ref the generator
      // would be copied and not advance.
      std::generate_n(&damaged[page_start + (round % 2 ? random() % 40 : 4088 - random() % 400)], 8,
                      std::ref(random));
    }
    scratch.Write("flx_thumb_cache/data.mdb", damaged);
    crashes += !Succeeds(StartProcess(use));
    InProcess(use);
  }
  EXPECT_LE(crashes, 2);
}

TEST_F(ThumbnailsHostile, AKilledWriterCostsOnlyTheContents) {
  const auto die_writing = [] {
    BackingStore store(16 << 20, 1);
    // The kill comes while the write transaction is open, and no destructor runs to end it.
    const auto transaction = store.Begin();
    std::raise(SIGKILL);
  };
  Fill();
  EXPECT_FALSE(Succeeds(StartProcess(die_writing)));
  View view(path);
  EXPECT_EQ(view.ListFound(), "");
  view.PutAll();
  EXPECT_EQ(view.ListFound(), "123");

  // This time the writer dies while this process has the store open, so the view has to recover
  // without being opened again.
  EXPECT_FALSE(Succeeds(StartProcess(die_writing)));
  EXPECT_EQ(view.ListFound(), "");
  view.PutAll();
  EXPECT_EQ(view.ListFound(), "123");
}

TEST_F(ThumbnailsHostile, FilesThatCannotGrowCostOnlyTheContents) {
  for (const rlim_t size : {0, 4096, 8192, 100000}) {
    InProcess([&] {
      // Writing past the limit raises SIGXFSZ, which would end the process. Ignored, it turns into
      // a failed write that the cache has to handle.
      std::signal(SIGXFSZ, SIG_IGN);
      const rlimit limit = {size, size};
      setrlimit(RLIMIT_FSIZE, &limit);
      View view(path);
      // Three pictures of 100 * 100 * 4 = 40,000 bytes need more than even the largest limit of
      // 100,000.
      view.PutAll(100);
      EXPECT_EQ(view.ListFound(), "");
    });
  }
  Fill();
  EXPECT_EQ(View(path).ListFound(), "123");
}

}  // namespace
}  // namespace flx::Common
