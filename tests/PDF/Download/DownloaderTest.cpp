/*
 * Runs Downloader against a ServedFile, which holds back answers until Release lets their chunks
 * go and keeps a list of the requests. The tests read through the downloader or an input iterator
 * and compare the bytes and the requested chunks with what is expected. Fetching goes on in other
 * threads, so AwaitRequests gives the tests a known point to go on from.
 */
#include "PDF/Download/Downloader.h"

#include <gmock/gmock.h>

#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "PDF/Download/ServedFile.h"
#include "PDF/Lumora.h"
#include "Platform/Scratch.h"

namespace flx::PDF::Download {
namespace {

using Filters::Filter;
using testing::StrEq;
using testing::ThrowsMessage;
using testing::UnorderedElementsAre;

// With the default length this reads from offset to the end.
std::string Read(Filter& input, std::uint64_t offset = 0, std::uint64_t length = UINT64_MAX) {
  input.Seek(static_cast<std::int64_t>(offset), Filter::e_begin);
  input.SetStreamLength(length);
  std::vector<std::uint8_t> bytes;
  Filters::FilterReader(input).ReadAll(bytes);
  return {bytes.begin(), bytes.end()};
}

// Fetches only what is asked for.
std::unique_ptr<Downloader> Download(ServedFile& file, const std::string& cache_path = "") {
  return std::make_unique<Downloader>(file.GetBytes().size(), file.MakeFetcher(), cache_path,
                                      DownloadContext::Observer{[](std::uint64_t) {}, nullptr});
}

TEST(DownloaderThreads, ReadsFromMemoryAndFromDisk) {
  const Scratch scratch;
  for (const std::string& folder : {scratch.Path(""), std::string()}) {
    // The empty path comes last, so the setting left behind names no folder of this test.
    Lumora::SetTempPath(UString(folder, UString::e_utf8));
    for (const std::uint64_t size : {std::uint64_t{1}, 2 * s_chunk, 12 * s_chunk + 45200}) {
      ServedFile file(MakeNoise(size));
      Downloader downloader(size, file.MakeFetcher(), "");
      const std::unique_ptr<Filter> iterator = downloader.CreateInputIterator();
      EXPECT_EQ(iterator->Size(), 0U);
      EXPECT_EQ(Read(*iterator, size / 2, 7), file.GetBytes().substr(size / 2, 7));
      EXPECT_TRUE(Read(downloader) == file.GetBytes());
      // Rounded up, so 1 byte takes 1 request and 2 chunks take 2. The middle was read twice but
      // fetched once.
      EXPECT_EQ(file.AwaitRequests().size(), (size + s_chunk - 1) / s_chunk);
      iterator->Seek(0, Filter::e_end);
      EXPECT_THAT([&] { iterator->Seek(1, Filter::e_end); },
                  ThrowsMessage<Common::Exception>(StrEq("File seek failed.")));
    }
  }
}

TEST(DownloaderThreads, FetchesFiveChunksAtATime) {
  ServedFile file(MakeNoise(10 * s_chunk));
  file.Release([](std::uint64_t) { return false; });
  const auto downloader = Download(file);
  DownloadContext& context = downloader->GetContext();
  // Chunks 3 to 9 are wanted, but five requests run at a time, so 8 and 9 have to wait. The second
  // span lies within the first and adds no request.
  context.RequestSpan(3 * s_chunk, UINT64_MAX);
  context.RequestSpan(3 * s_chunk, 3 * s_chunk);
  EXPECT_THAT(file.AwaitRequests(5), UnorderedElementsAre(3, 4, 5, 6, 7));
  // Drops the waiting chunks 8 and 9. When chunk 4 arrives and frees a place, the sixth request is
  // therefore for chunk 0.
  context.CancelPending();
  context.RequestSpan(0, 0);
  file.Release([](std::uint64_t chunk) { return chunk == 4; });
  EXPECT_EQ(file.AwaitRequests(6).back(), 0U);
}

TEST(DownloaderThreads, NeverReadsWhatDidNotArrive) {
  ServedFile file(MakeNoise(3 * s_chunk));
  file.Release([](std::uint64_t chunk) { return chunk == 0; });
  auto downloader = Download(file);
  const std::unique_ptr<Filter> iterator = downloader->CreateInputIterator();
  Read(*iterator, 0, 1);
  std::thread reader([&] {
    EXPECT_THAT([&] { Read(*iterator); },
                ThrowsMessage<Common::Exception>(StrEq(IRangeFetcher::s_missing_bytes)));
  });
  // The second request shows that the reader has come to chunk 1, which is held back. Destroying
  // the downloader must then end its wait with an exception, while chunk 0 stays readable through
  // the iterator.
  file.AwaitRequests(2);
  downloader.reset();
  reader.join();
  EXPECT_EQ(Read(*iterator, 5, 5), file.GetBytes().substr(5, 5));
}

TEST(DownloaderThreads, ReusesOnlyTheCacheOfTheSameFile) {
  const Scratch scratch;
  const std::string path = scratch.Path("cache");
  const auto count_requests = [&](std::size_t size, std::uint32_t seed) {
    ServedFile file(MakeNoise(size, seed));
    const auto downloader = Download(file, path);
    downloader->GetContext().VerifyCache();
    EXPECT_TRUE(Read(*downloader) == file.GetBytes());
    // The cache file is taken, so this one must leave it alone.
    ServedFile other(MakeNoise(5));
    EXPECT_EQ(Read(*Download(other, path)), other.GetBytes());
    return file.AwaitRequests().size();
  };
  EXPECT_EQ(count_requests(9 * s_chunk, 1), 9U);
  // Behind the file's bytes stands one bit for each chunk, high bit first, so nine chunks give FF
  // and 80.
  EXPECT_TRUE(scratch.Read("cache") == MakeNoise(9 * s_chunk) + "\xFF\x80");
  // The same file takes 2 requests instead of 9. Another file of that length takes one more than
  // its 9 chunks, and a file of another length just its own 4.
  EXPECT_EQ(count_requests(9 * s_chunk, 1), 2U);
  EXPECT_EQ(count_requests(9 * s_chunk, 2), 10U);
  EXPECT_EQ(count_requests(4 * s_chunk, 2), 4U);
}

TEST(DownloaderHostile, RefusesLengthsThatFitNowhere) {
  const Scratch scratch;
  for (const std::string& path : {scratch.Path("cache"), std::string()}) {
    for (const std::uint64_t length : {std::uint64_t{0}, std::uint64_t{1} << 60, UINT64_MAX})
      EXPECT_THROW(Downloader(length, nullptr, path), Common::Exception) << length;
  }
}

}  // namespace
}  // namespace flx::PDF::Download
