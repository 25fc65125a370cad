/*
 * Writes archives into memory with ZIPEncode and checks them from the reader's side. TestArchive
 * keeps the writer and the buffer together: entries go in through Add, and Finish must come before
 * the bytes are read. Most tests then open the bytes with ZipFile, while the one for passwords
 * deciphers them at their place in the archive.
 */
#include "ZIP/ZIPEncode.h"

#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "Filters/CodecTestTools.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/IO/MemoryFilter.h"
#include "ZIP/FileEntry.h"
#include "ZIP/ZipFile.h"

namespace flx::Filters::zipencode {
namespace {

// An archive in memory, and what a reader finds in it.
class TestArchive {
public:
  TestArchive() {
    auto output = std::make_unique<MemoryFilter>(64, false);
    // The writer takes over the filter, so the plain pointer is fetched before the move. It's good
    // for as long as m_writer keeps that filter.
    mp_output = output.get();
    m_writer.AttachFilter(std::move(output));
  }

  // Leaves the entry open: the next BeginEntry or FinishArchive closes it, and a test can still
  // discard it.
  void Add(const std::string& name, const std::string& data,
           ZIPEncode::Method method = ZIPEncode::e_deflated) {
    m_writer.BeginEntry(name, method);
    FilterWriter data_writer(m_writer);
    data_writer.WriteString(data);
    data_writer.Flush();
  }

  std::span<const std::uint8_t> Finish() {
    const std::uint64_t length = m_writer.FinishArchive();
    const auto data = mp_output->GetData();
    // A length other than 0 says where the archive ends, and what the buffer holds behind it is
    // cut off. With 0 the buffer is taken whole.
    return length == 0 ? data : data.first(length);
  }

  ZIPEncode m_writer;

private:
  MemoryFilter* mp_output;
};

std::string Read(zip::ZipFile& archive, const std::string& name) {
  return ReadText(*archive.GetEntryStreamByName(name));
}

// A fixed start makes the noise the same in each run, and deflating hardly shrinks it. The state
// wraps at 32 bits and its top byte is used: the first state is 1015568748, which gives 60.
std::string MakeNoise(std::size_t size) {
  std::string noise(size, '\0');
  std::uint32_t state = 1;
  for (char& c : noise) c = static_cast<char>((state = state * 1664525 + 1013904223) >> 24);
  return noise;
}

TEST(ZIPEncode, EntriesReadBack) {
  const struct {
    std::string name, data;
    ZIPEncode::Method method;
  } cases[] = {
      {"a/empty", "", ZIPEncode::e_deflated},
      {"a/empty stored", "", ZIPEncode::e_stored},
      {"short", "Hello", ZIPEncode::e_deflated},
      {"text", std::string(1'000'000, 'x'), ZIPEncode::e_deflated},
      {"noise", MakeNoise(300'000), ZIPEncode::e_deflated},
      {"stored noise", MakeNoise(300'000), ZIPEncode::e_stored},
      {"last", "Bye", ZIPEncode::e_stored},
  };
  TestArchive archive;
  for (const auto& c : cases) archive.Add(c.name, c.data, c.method);
  zip::ZipFile reader(std::make_unique<ExtBufInputFilter>(archive.Finish()));
  EXPECT_FALSE(reader.IsZip64());
  for (const auto& c : cases) {
    EXPECT_EQ(Read(reader, c.name), c.data) << c.name;
    EXPECT_EQ(reader.GetFileEntry(c.name)->getUncompressedSize(), c.data.size()) << c.name;
  }
  EXPECT_EQ(reader.GetFileEntry("short")->getCRC32(), 0xF7D18982);
}

TEST(ZIPEncode, DiscardedEntriesLeaveNothing) {
  TestArchive archive;
  archive.Add("a", "1");
  archive.Add("b", MakeNoise(200'000));
  archive.m_writer.FinishEntry();
  // Here b is already finished, while d further down is still open: both can be discarded.
  archive.m_writer.DiscardEntry();
  archive.Add("c", "3");
  archive.Add("d", "4");
  archive.m_writer.DiscardEntry();
  const auto bytes = archive.Finish();
  // The noise alone had 200,000 bytes, so this holds only if its data are gone too, not just its
  // place in the directory.
  EXPECT_LT(bytes.size(), 300U);
  zip::ZipFile reader(std::make_unique<ExtBufInputFilter>(bytes));
  EXPECT_EQ(reader.GetEntries().size(), 2U);
  EXPECT_EQ(Read(reader, "a") + Read(reader, "c"), "13");
}

TEST(ZIPEncode, ManyEntriesNeedZip64) {
  // The end record counts entries in 16 bits, and 65535 there means that the Zip64 record has the
  // number. So 65534 is the most that fits without it.
  for (const int count : {65534, 65535}) {
    TestArchive archive;
    for (int i = 0; i < count; ++i) archive.m_writer.BeginEntry(std::to_string(i), ZIPEncode::e_stored);
    zip::ZipFile reader(std::make_unique<ExtBufInputFilter>(archive.Finish()));
    EXPECT_EQ(reader.IsZip64(), count == 65535);
    EXPECT_EQ(reader.GetEntries().size(), static_cast<std::size_t>(count));
  }
}

// Undoes the cipher of an entry whose name is "0123456789abcdef" and whose password is "AB".
std::string Decrypt(std::span<const std::uint8_t> data) {
  // The key belongs to this one name and password: a test that changes either needs another key.
  const std::uint8_t key[] = "\x71\x73\x32\x33\x34\x35\x36\x37\x38\x39\x6b\x6b\x6f\x6d\x6f\x6f";
  Common::AESContext context;
  Common::AESExpandDecryptKey128(key, context);
  std::uint8_t chaining_block[16];
  // The data begin with the 16 bytes that the chaining starts from, and the text follows them.
  std::copy_n(data.begin(), 16, chaining_block);
  std::string text(data.begin() + 16, data.end());
  auto* const bytes = reinterpret_cast<std::uint8_t*>(text.data());
  Common::AESDecryptCBC(bytes, bytes, static_cast<std::int32_t>(text.size()), chaining_block, context);
  // The last byte tells how many bytes of padding to drop.
  text.resize(text.size() - static_cast<std::size_t>(text.back()));
  return text;
}

TEST(ZIPEncode, EncryptsWithAPassword) {
  // Multiples of 16, with 0 among them, get a whole block of padding, and 17 gets a part of one.
  for (const std::size_t size : {0, 16, 17, 200'000}) {
    TestArchive archive;
    archive.m_writer.SetPassword("AB");
    const std::string data = MakeNoise(size);
    archive.Add("0123456789abcdef", data, ZIPEncode::e_stored);
    const auto bytes = archive.Finish();
    // The data follow 30 bytes of header and 16 of name. For 17 bytes they take 16 + 17 + 15 = 48.
    EXPECT_EQ(Decrypt(bytes.subspan(30 + 16, 16 + size + 16 - size % 16)), data) << size;
  }
}

TEST(ZIPEncode, TakesDataOnlyForAnOpenEntry) {
  TestArchive archive;
  EXPECT_THROW(FilterWriter(archive.m_writer).WriteString("lost"), Common::Exception);
  archive.Add("a", "1");
  archive.m_writer.FinishEntry();
  EXPECT_THROW(FilterWriter(archive.m_writer).WriteString("lost"), Common::Exception);
  // The finished entry can be dropped once, and then nothing is left for the second call.
  EXPECT_THROW(
      {
        archive.m_writer.DiscardEntry();
        archive.m_writer.DiscardEntry();
      },
      Common::Exception);
}

}  // namespace
}  // namespace flx::Filters::zipencode
