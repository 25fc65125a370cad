/*
 * Checks a cache on disk that keeps one PNG per document key and a list of them in record.flx.
 * Tests fill the folder through one cache object, let it close, then open another on the same
 * folder and compare the file names left there. Saving and redacting get no cache object handed to
 * them, so those tests create the singleton with GetInstance first. They do so in a child process,
 * and its state ends with that process.
 */
#include <cmath>

#include <gmock/gmock.h>
#include <png.h>

#include "Common/Exception.h"
#include "PDF/Content/PagesDoc.h"
#include "PDF/Edit/Redact/Redactor.h"
#include "PDF/ThumbCache/CacheTest.h"
#include "PDF/ThumbCache/RecentlyUsedCacheImpl.h"
#include "SDF/DocImpl.h"
#include "SDF/Security/StdSecurityHandler.h"

namespace flx::Common {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

class RecentlyUsed : public CacheTest {
protected:
  // Pictures are on disk once the cache has closed.
  static void Store(const std::vector<std::string>& keys) {
    RecentlyUsedCacheImpl cache;
    for (const std::string& key : keys) {
      // The touch comes first because a picture added for an untouched key is not written. The
      // noise is 32 * 32 * 4 = 4,096 bytes, which sets a lower bound for the file size.
      cache.TouchEntry(Utf8(key));
      cache.AddBitmap(Utf8(key), MakeThumb(1, 32));
    }
  }
  std::vector<std::string> ListFiles() const {
    std::vector<std::string> names;
    for (const auto& file : fs::directory_iterator(scratch.Path("recently_used_cache")))
      if (file.path().extension() != ".flx") names.push_back(file.path().filename());
    return names;
  }
  std::string ReadList() const { return scratch.Read("recently_used_cache/record.flx"); }
};
using RecentlyUsedHostile = RecentlyUsed;

TEST_F(RecentlyUsed, WritesPicturesOfTouchedDocumentsOnAThread) {
  {
    RecentlyUsedCacheImpl cache;
    std::uint8_t bgra[] = {1, 2, 3, 4, 5, 6, 7, 8};
    const CachedBitmap borrowed = {bgra, 2, 1, 8, 4, 8, false, nullptr, 0};
    cache.AddBitmap(Utf8("untouched"), borrowed);
    for (const char* key : {"removed", "/zoë/a b.pdf"}) {
      cache.TouchEntry(Utf8(key));
      cache.AddBitmap(Utf8(key), borrowed);
    }
    // The bitmap has no owner, so the cache must have copied its pixels by now. Had it not, the
    // blue of 1 expected below would be 0.
    bgra[0] = 0;
    cache.RemoveEntry(Utf8("removed"));
    cache.TouchEntry(Utf8("removed"));
  }
  RecentlyUsedCacheImpl cache;
  const std::string path = cache.GetBitmapPath(Utf8("/zoë/a b.pdf")).ConvertToUtf8();
  // Slash, space and dot each become an underscore. The two UTF-8 bytes of ë, C3 and AB, are taken
  // as one character each, which gives Ã and «.
  EXPECT_THAT(ListFiles(), ElementsAre("_zoÃ«_a_b_pdf.png"));
  EXPECT_EQ(ReadList(),
            "DT_50\r\n0.2\r\n" + std::to_string(fs::file_size(path)) + "\r\n_zoÃ«_a_b_pdf 0 0 0 0\r\n");
  EXPECT_EQ(fs::status(fs::path(path).parent_path()).permissions(), fs::perms(0700));

  png_image image = {};
  image.version = PNG_IMAGE_VERSION;
  ASSERT_TRUE(png_image_begin_read_from_file(&image, path.c_str()));
  std::vector<std::uint8_t> rgba(PNG_IMAGE_SIZE(image));
  png_image_finish_read(&image, nullptr, rgba.data(), 0, nullptr);
  EXPECT_THAT(rgba, ElementsAre(3, 2, 1, 4, 7, 6, 5, 8));
}

TEST_F(RecentlyUsed, KeepsItsLimits) {
  Store({"a", "b", "c", "d"});
  RecentlyUsedCacheImpl cache;
  cache.TouchEntry(Utf8("a"));
  cache.SetMaxEntries(3);
  EXPECT_THAT(ListFiles(), UnorderedElementsAre("a.png", "c.png", "d.png"));
  // Each takes over 4,000 bytes.
  cache.SetMaxSize(10000, 2);
  // Two pictures of a little over 4,096 bytes fit into 10,000 and three don't. The picture of a
  // was touched last and stays, and its copy takes the second place. The copy of d leaves no file.
  cache.CopyEntries(Utf8("d"), Utf8("not in hand"));
  cache.CopyEntries(Utf8("a"), Utf8("copy"));
  EXPECT_THAT(ListFiles(), UnorderedElementsAre("a.png", "copy.png"));
  cache.SetMaxSize(10000, NAN);
  EXPECT_THAT(ListFiles(), ElementsAre());
}

TEST_F(RecentlyUsed, KeepsASecondProcessWaiting) {
  Store({"a"});
  const pid_t second = StartProcess([&] {
    while (!fs::exists(scratch.Path("locked"))) usleep(1000);
    // The constructor has to block until the first process has closed its cache. That one writes
    // "ending" just before it closes, so returning too early finds no such file. The pause of 50
    // ms gives this process time to get here.
    RecentlyUsedCacheImpl cache;
    EXPECT_TRUE(fs::exists(scratch.Path("ending")));
  });
  {
    RecentlyUsedCacheImpl cache;
    cache.Clear();
    EXPECT_THAT(ListFiles(), ElementsAre());
    scratch.Write("locked", "");
    usleep(50000);
    scratch.Write("ending", "");
  }
  EXPECT_TRUE(Succeeds(second));
}

TEST_F(RecentlyUsed, FollowsSavesUnlessTheyEncrypt) {
  const std::string path = scratch.Write("a.pdf", PDF::PagesDoc().AddPage("").Finish().Text());
  const UString copy = Utf8(scratch.Path("b.pdf")), encrypted = Utf8(scratch.Path("c.pdf"));
  Store({path});
  EXPECT_TRUE(RecentlyUsedCache::GetBitmapPath(Utf8(path)).IsEmpty());
  InProcess([&] {
    SDF::DocImpl::SetDiskCachingEnabledByDefault(false);
    EXPECT_THAT(RecentlyUsedCacheImpl::GetInstance,
                testing::ThrowsMessage<Exception>(
                    "Unable to create RecentlyUsedCache Singleton: \nUser disabled Disk Caching in Lumora"));
    SDF::DocImpl::SetDiskCachingEnabledByDefault(true);
    RecentlyUsedCacheImpl::GetInstance();

    SDF::SDFDoc doc(Utf8(path));
    doc.Save(copy, 0, nullptr, "%PDF-1.7");
    EXPECT_FALSE(RecentlyUsedCache::GetBitmapPath(copy).IsEmpty());
    doc.SetSecurityHandler(std::make_unique<SDF::StdSecurityHandler>(128, 2, "Standard"));
    // The copy already has a picture from the plain save above, so its encrypted save must also
    // remove one, while the other target never had any.
    for (const UString& target : {encrypted, copy}) {
      doc.Save(target, 0, nullptr, "%PDF-1.7");
      EXPECT_TRUE(RecentlyUsedCache::GetBitmapPath(target).IsEmpty());
    }
  });
}

TEST_F(RecentlyUsed, ForgetsARedactedDocument) {
  const std::string path = scratch.Write("a.pdf", PDF::PagesDoc().AddPage("").Finish().Text());
  Store({path});
  InProcess([&] {
    RecentlyUsedCacheImpl::GetInstance();
    EXPECT_EQ(ListFiles().size(), 1u);
    PDF::PDFDoc doc(Utf8(path));
    const PDF::Redactor::Redaction redaction(1, PDF::Rect(0, 0, 10, 10), false, UString());
    PDF::Redactor::Redact(doc, {&redaction, 1}, {}, false, true);
    EXPECT_THAT(ListFiles(), ElementsAre());
  });
}

TEST_F(RecentlyUsedHostile, StartsFromAnyRecordFile) {
  // Repeated and missing entries are passed over, and the last line needs no line break. A key
  // that isn't UTF-8 ends the list: a before it stays, b after it goes. A path out of the folder,
  // another second line or an empty file leave nothing.
  const struct {
    const char* list;
    std::vector<std::string> files;
  } cases[] = {
      {"DT_50\n0.2\n7\nb 1 2 3 4\nb 0 0 0 0\nmissing 0 0 0 0\na 0 0 0 0", {"a.png", "b.png"}},
      {"DT_50\n0.2\n7\na 0 0 0 0\n\xFF 0 0 0 0\nb 0 0 0 0\n", {"a.png"}},
      {"DT_50\n0.2\n7\n../victim 0 0 0 0\n", {}},
      {"DT_50\n0.1\n7\na 0 0 0 0\n", {}},
      {"", {}},
  };
  const std::string victim = scratch.Write("victim.png", "x");
  for (const auto& c : cases) {
    Store({"a", "b"});
    scratch.Write("recently_used_cache/a.png_tmp", "x");
    scratch.Write("recently_used_cache/record.flx", c.list);
    RecentlyUsedCacheImpl cache;
    EXPECT_THAT(ListFiles(), testing::UnorderedElementsAreArray(c.files)) << c.list;
    // This drops every entry still listed. Had "../victim" been taken as a key, its picture would
    // be the victim.png beside the cache folder, and it would be deleted here.
    cache.SetMaxEntries(0);
    EXPECT_TRUE(fs::exists(victim));
  }
}

}  // namespace
}  // namespace flx::Common
