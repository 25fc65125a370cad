/*
 * Runs file-backed filters against real files in a scratch folder. One parameterized fixture puts
 * a plain file, a mapped file and a thread-safe wrapper around a plain file through the same
 * reading, seeking, length-limit and threading tests, so the three must behave alike. The rest
 * covers what differs: the open modes of StdFile, whole-file helpers, failures and lifetimes.
 * Where a StdFile writes, it lives in an inner block and the result is read after it, because
 * closing the filter writes the last bytes.
 */
#include <filesystem>
#include <thread>

#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "Filters/Bytes.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/IO/MappedFile.h"
#include "Filters/IO/MemoryFilter.h"
#include "Filters/IO/StdFile.h"
#include "Filters/IO/ThreadSafeFilter.h"
#include "Platform/Scratch.h"

namespace flx::Filters {

namespace {

UString Path(const std::string& utf8) { return UString(utf8, UString::e_utf8); }

// Long enough for several blocks, and every four bytes tell where they stand.
std::string LongText(std::size_t size) {
  // Each entry is six digits and a space, so entry i starts at offset 7 * i: offset 70 begins
  // "100010 ". The last entry is cut to the wanted size.
  std::string text;
  for (int i = 0; text.size() < size; ++i) text += std::to_string(100000 + i) + ' ';
  return text.substr(0, size);
}

void Write(Filter& filter, std::string_view text) {
  FilterWriter writer(filter);
  writer.WriteString(text);
  // Hands the buffered text on before the writer goes, so that write errors surface here.
  writer.Flush();
}

template <class Action>
std::string Failure(Action action) {
  try {
    action();
  } catch (const Common::Exception& e) {
    return e.GetMessage() + " [" + e.GetCondition() + "]";
  }
  return "none";
}

using Make = std::unique_ptr<Filter> (*)(const std::string& path);

struct Source {
  const char* name;
  Make make;
};

// Lets googletest print a failing parameter by its name.
std::ostream& operator<<(std::ostream& stream, const Source& source) { return stream << source.name; }

class SharedSource : public testing::TestWithParam<Source> {
protected:
  std::unique_ptr<Filter> Open(std::string_view contents) {
    return GetParam().make(m_scratch.Write("file", contents));
  }

  Scratch m_scratch;
};

}  // namespace

TEST_P(SharedSource, ReadsAndSeeks) {
  const std::string text = LongText(300000);
  const std::unique_ptr<Filter> filter = Open(text);
  EXPECT_EQ(ReadText(*filter), text);
  EXPECT_EQ(filter->Tell(), text.size());
  EXPECT_EQ(filter->Size(), 0u);

  FilterReader reader(*filter);
  // Visits the last byte and the start, steps one byte back, crosses from 4095 to 4096 and jumps
  // far back and forth. Count starts again at each Seek and so is 1 after one Get.
  for (const std::int64_t offset : {299999, 0, 5000, 4999, 4095, 4096, 70000, 66000, 200000}) {
    reader.Seek(offset, Filter::e_begin);
    EXPECT_EQ(reader.Get(), text[offset]) << offset;
    EXPECT_EQ(reader.Count(), 1u);
    EXPECT_EQ(reader.Tell(), static_cast<std::uint64_t>(offset + 1));
  }
  // The loop ended at 200001, so going back 201 bytes leads to 199800.
  reader.Seek(-201, Filter::e_cur);
  EXPECT_EQ(reader.Get(), text[199800]);
  reader.Seek(-1, Filter::e_end);
  EXPECT_EQ(reader.Get(), text.back());
  EXPECT_EQ(reader.Get(), -1);
  reader.Seek(0, Filter::e_end);
  EXPECT_EQ(reader.Get(), -1);
  EXPECT_EQ(reader.TotalFilterSize(), text.size());
  // Only the beginning is compared, which leaves the condition in brackets free to differ between
  // the sources.
  EXPECT_TRUE(Failure([&] { filter->Seek(-1, Filter::e_begin); }).starts_with("File seek failed ["));
}

TEST_P(SharedSource, DeliversTheStreamLengthFromHere) {
  const std::unique_ptr<Filter> filter = Open(LongText(100000));
  for (const std::uint64_t length : {0, 1, 3000, 5000, 90000}) {
    filter->Seek(100, Filter::e_begin);
    // Lifts the limit the previous round used up, or Get would find nothing.
    filter->SetStreamLength(UINT64_MAX);
    FilterReader reader(*filter);
    reader.Get();
    // Gives the rest of the window back, so the filter itself stands at 101 and the new limit
    // counts from there: with length 3 the bytes 101 to 103 come out.
    reader.ConsumeWindow();
    filter->SetStreamLength(length);
    EXPECT_EQ(ReadText(*filter), LongText(100000).substr(101, length)) << length;
    filter->Seek(0, Filter::e_begin);
    EXPECT_EQ(filter->Size(), 0u);  // The limit is used up until a new one is set.
  }
}

TEST_P(SharedSource, EachThreadHasItsOwnPlace) {
  const std::string text = LongText(1000000);
  const std::unique_ptr<Filter> filter = Open(text);
  std::vector<std::thread> threads;
  std::vector<int> wrong(8);
  for (std::size_t i = 0; i < wrong.size(); ++i) {
    // The index is copied, since the loop changes it while threads run. Each thread works on its
    // own iterator and its own element of wrong, so the test needs no lock.
    threads.emplace_back([&, i] {
      const std::unique_ptr<Filter> iterator = filter->CreateInputIterator();
      FilterReader reader(*iterator);
      std::uint8_t buffer[200];
      for (std::size_t step = 0; step < 2000; ++step) {
        // The modulus keeps all 200 bytes inside the text; step 1 of thread 1 reads at 7919 +
        // 104729 = 112648.
        const std::size_t offset = (step * 7919 + i * 104729) % (text.size() - sizeof buffer);
        reader.Seek(static_cast<std::int64_t>(offset), Filter::e_begin);
        reader.Read(buffer);
        wrong[i] += !std::equal(buffer, buffer + sizeof buffer, text.begin() + offset);
      }
    });
  }
  // The counts may be read, and the shared filter destroyed, only once no thread uses them.
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(wrong, std::vector<int>(8));
}

TEST_P(SharedSource, EmptyAndShortenedFilesJustEnd) {
  EXPECT_EQ(Open("")->Size(), 0u);
  const std::unique_ptr<Filter> filter = Open(LongText(100000));
  // Fetches a first window before the file shrinks to 10 bytes. What was fetched may still come
  // out, hence the bound of 4096 instead of 10, but the end must come without an error.
  filter->Size();
  std::filesystem::resize_file(m_scratch.Path("file"), 10);
  EXPECT_LE(ReadText(*filter).size(), 4096u);
}

INSTANTIATE_TEST_SUITE_P(
    All, SharedSource,
    testing::Values(Source{"StdFile",
                           [](const std::string& path) -> std::unique_ptr<Filter> {
                             return std::make_unique<StdFile>(Path(path), StdFile::e_read_mode);
                           }},
                    Source{"MappedFile",
                           [](const std::string& path) -> std::unique_ptr<Filter> {
                             return std::make_unique<MappedFile>(Path(path));
                           }},
                    Source{"ThreadSafeFilter", [](const std::string& path) -> std::unique_ptr<Filter> {
                             return std::make_unique<ThreadSafeFilter>(
                                 std::make_unique<StdFile>(Path(path), StdFile::e_read_mode));
                           }}));

TEST(StdFile, Writes) {
  const Scratch scratch;
  const std::string name = "Übung \U0001F4C4.pdf";
  {
    StdFile file(Path(scratch.Path(name)), StdFile::e_write_mode);
    FilterWriter writer(file);
    writer.WriteString(LongText(50000));
    writer.Seek(4, Filter::e_begin);  // Writes what is buffered first.
    writer.WriteString("####");
    EXPECT_EQ(writer.Tell(), 8u);
    // The end is that of the 50000 bytes, so this stands at 49998 and "$$" replaces the last two.
    writer.Seek(-2, Filter::e_end);
    writer.WriteString("$$");
    writer.ConsumeWindow();  // The destructor writes the rest.
  }
  std::string expected = LongText(50000);
  expected.replace(4, 4, "####").replace(49998, 2, "$$");
  EXPECT_EQ(scratch.Read(name), expected);
}

TEST(StdFile, AppendsAndUpdates) {
  const Scratch scratch;
  const UString path = Path(scratch.Write("file", "0123456789"));
  {
    StdFile file(path, StdFile::e_append_mode);
    EXPECT_EQ(file.Tell(), 10u);
    EXPECT_EQ(file.Count(), 10u);
    Write(file, "ab");
    // Seeking has no effect on where append mode writes: "cd" still lands behind "ab".
    file.Seek(0, Filter::e_begin);
    Write(file, "cd");
  }
  EXPECT_EQ(scratch.Read("file"), "0123456789abcd");
  {
    StdFile file(path, StdFile::e_update_mode);
    // Update mode starts at offset 0 and keeps what it doesn't overwrite.
    Write(file, "xy");
    EXPECT_EQ(Failure([&] { file.CreateInputIterator(); }),
              "CreateInputIterator is not supported by this filter [CanSeek() && IsInputFilter()]");
  }
  EXPECT_EQ(scratch.Read("file"), "xy23456789abcd");
}

TEST(StdFile, AFullDiskIsAFailure) {
  // On Linux this device opens normally and fails each write for lack of space. The later Flush
  // must fail too instead of passing for success.
  StdFile file(Path("/dev/full"), StdFile::e_update_mode);
  const std::string failure = "Error writing to the file [count_bytes == bytes_to_write]";
  EXPECT_EQ(Failure([&] { Write(file, "abc"); }), failure);
  EXPECT_EQ(Failure([&] { file.Flush(); }), failure);
}

TEST(StdFile, AReadErrorIsNotTheEnd) {
  // Nothing is mapped where the memory of a process starts.
  StdFile file(Path("/proc/self/mem"), StdFile::e_read_mode);
  // Size has to fetch data first; returning 0 here would look like an ordinary end of file.
  EXPECT_EQ(Failure([&] { file.Size(); }), "Error reading from the file [count >= 0]");
}

TEST(StdFile, RefusesWhatItCannotOpen) {
  const Scratch scratch;
  const std::string failure = "Unable to open the file [m_stream != NULL]";
  const auto open = [&](const std::string& path, StdFile::Mode mode) {
    return Failure([&] { StdFile(Path(path), mode); });
  };
  // Reading and updating need an existing file. Write mode would create one, but not the folder
  // above it.
  EXPECT_EQ(open(scratch.Path("missing"), StdFile::e_read_mode), failure);
  EXPECT_EQ(open(scratch.Path("missing"), StdFile::e_update_mode), failure);
  EXPECT_EQ(open(scratch.Path("missing/file"), StdFile::e_write_mode), failure);
  EXPECT_EQ(open(scratch.Path(""), StdFile::e_read_mode), failure);
  EXPECT_EQ(Failure([&] { MappedFile(Path(scratch.Path(""))); }),
            "File does not exist. [fs::exists(some_path) && !fs::is_directory(some_path)]");
}

TEST(StdFile, ReadsWholeFiles) {
  const Scratch scratch;
  // A missing file leaves the buffer untouched, whereas an empty file, or the path with an empty
  // name, clears it.
  const struct {
    std::string path, result;
  } cases[] = {
      {scratch.Write("file", LongText(20000)), LongText(20000)},
      {scratch.Write("empty", ""), ""},
      {scratch.Path("missing"), "old"},
      {scratch.Path(""), ""},
  };
  for (const auto& c : cases) {
    std::vector<std::uint8_t> bytes = Bytes("old");
    StdFile::FileIntoBuffer(c.path, bytes);
    EXPECT_EQ(bytes, Bytes(c.result)) << c.path;
  }
  scratch.Write("huge", "");
  // Sets the length to 4294967296 bytes, one more than 32 bits can express, without writing them;
  // such a file leaves an empty buffer.
  std::filesystem::resize_file(scratch.Path("huge"), 1ull << 32);
  std::vector<std::uint8_t> bytes = Bytes("old");
  StdFile::FileIntoBuffer(scratch.Path("huge"), bytes);
  EXPECT_TRUE(bytes.empty());
}

// Identity counts, not contents: both files are empty and still differ. Two empty paths are
// equivalent although they name no file.
TEST(StdFile, KnowsEquivalentPaths) {
  const Scratch scratch;
  const UString file = Path(scratch.Write("file", "")), other = Path(scratch.Write("other", ""));
  EXPECT_TRUE(StdFile::Equivalent(file, Path(scratch.Path("./file"))));
  EXPECT_FALSE(StdFile::Equivalent(file, other));
  EXPECT_FALSE(StdFile::Equivalent(file, UString()));
  EXPECT_TRUE(StdFile::Equivalent(UString(), UString()));
}

TEST(Filter, WritesToAFile) {
  const Scratch scratch;
  const UString path = Path(scratch.Write("file", "0123456789"));
  const std::vector<std::uint8_t> bytes = Bytes("abc");
  ExtBufInputFilter(bytes).WriteToFile(path, true);
  EXPECT_EQ(scratch.Read("file"), "0123456789abc");

  StdFile same_file(path, StdFile::e_read_mode);
  same_file.Seek(10, Filter::e_begin);
  // Source and target are the same file here: just the three bytes from offset 10 on are appended,
  // and the copy must not go on into its own output.
  same_file.WriteToFile(path, true);
  EXPECT_EQ(scratch.Read("file"), "0123456789abcabc");
  StdFile again(path, StdFile::e_read_mode);
  again.Seek(8, Filter::e_begin);
  // Replacing the file must not destroy the tail that is still to be read from it.
  again.WriteToFile(path, false);
  EXPECT_EQ(scratch.Read("file"), "89abcabc");

  ExtBufInputFilter(bytes).WriteToFile(path, false);
  EXPECT_EQ(scratch.Read("file"), "abc");
  EXPECT_EQ(Failure([&] { MemoryFilter(0, false).WriteToFile(path, false); }),
            "Cannot write output filter to file. [this->IsInputFilter()]");
  // No temporary file is left behind.
  EXPECT_EQ(scratch.Names().size(), 1u);
}

TEST(MappedFile, ClosesWithItsOrigin) {
  const Scratch scratch;
  auto file = std::make_unique<MappedFile>(Path(scratch.Write("file", "abc")));
  const std::unique_ptr<Filter> iterator = file->CreateInputIterator();
  file.reset();
  // An iterator doesn't keep the file open; it has to notice that its origin is gone instead of
  // reading unmapped memory.
  EXPECT_EQ(Failure([&] { iterator->Size(); }), "File is closed, cannot access data [m_is_open]");
}

TEST(ThreadSafeFilter, NeedsASeekableInput) {
  const std::string failure =
      "Provided filter is not a seekable input filter [m_base_filter->CanSeek() && "
      "m_base_filter->IsInputFilter()]";
  EXPECT_EQ(Failure([] { ThreadSafeFilter(std::make_unique<MemoryFilter>(0, false)); }), failure);
  auto memory = std::make_unique<MemoryFilter>(5000, true);
  const ThreadSafeFilter filter(std::move(memory));
  EXPECT_STREQ(filter.GetName(), "ThreadSafeFilter: MemoryFilter");
  EXPECT_EQ(filter.GetBaseSize(), 5000u);
}

}  // namespace flx::Filters
