/*
 * Opens archives made in memory, both sound and broken ones, and checks what ZipFile finds in them
 * or which message it fails with. Open and Read do this for a whole archive and for one entry, and
 * FailureOf turns a refusal into text. Errors come at two moments: a broken directory is refused
 * on opening, an unknown format of an entry not before that entry is opened. The last test joins
 * parts that are split into pieces.
 */
#include "ZIP/ZipFile.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include "Common/Exception.h"
#include "Filters/CodecTestTools.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "ZIP/ArchiveTestTools.h"
#include "ZIP/FileEntry.h"
#include "ZIP/PartsMergerFilter.h"

namespace flx::Filters::zip {
namespace {

ZipFile Open(const ByteVector& bytes) { return ZipFile(std::make_unique<ExtBufInputFilter>(bytes)); }

std::string Read(AbstractPackage& zip, std::string_view name) {
  const auto stream = zip.GetEntryStreamByName(name);
  return stream ? ReadText(*stream) : "none";
}

std::string Deflate(const std::string& text) {
  std::string output(compressBound(text.size()), 0);
  uLongf size = output.size();
  compress(reinterpret_cast<Bytef*>(output.data()), &size, reinterpret_cast<const Bytef*>(text.data()),
           text.size());
  // An archive holds bare deflate data, but compress wraps them in 2 bytes of header and 4 of
  // checksum. On return size is the length used, no longer the room given.
  return output.substr(2, size - 6);  // without zlib's header and checksum
}

// Covers opening alone: an archive whose entries can't be read still gives "none".
std::string FailureOf(const ByteVector& bytes) {
  try {
    Open(bytes);
  } catch (const Common::Exception& e) {
    return e.GetMessage();
  }
  return "none";
}

TEST(ZipFile, ReadsEntries) {
  const std::string text(100000, 'x');
  const Archive archive = Archive({{"Dir/A.txt", "stored"}, {"Dir/", ""}, {"b.xml", Deflate(text), 8}}).End();
  ZipFile zip = Open(archive.m_bytes);
  // Three entries went in, but the folder "Dir/" isn't counted.
  EXPECT_EQ(zip.GetEntries().size(), 2U);
  // Lookups ignore case and a leading slash.
  EXPECT_EQ(Read(zip, "/dir/a.TXT"), "stored");
  EXPECT_EQ(Read(zip, "b.xml"), text);
  EXPECT_EQ(Read(zip, "c.xml"), "none");
  EXPECT_FALSE(zip.HasEntry("Dir/"));
  const FileEntry* const entry = zip.GetFileEntry("b.xml");
  ASSERT_TRUE(entry);
  EXPECT_EQ(entry->getCompressionMethod(), 8U);
  EXPECT_EQ(entry->getFileComment(), "hi");
}

TEST(ZipFile, AStoredEntryIsASourceOfItsOwn) {
  const Archive archive = Archive({{"a", "before"}, {"b", "0123456789"}, {"c", "after"}}).End();
  ZipFile zip = Open(archive.m_bytes);
  const auto stream = zip.GetEntryStreamByName("b");
  EXPECT_EQ(FilterReader(*stream).TotalFilterSize(), 10U);
  // Positions count from the start of the entry, not of the archive: 3 before the end of 10 bytes
  // is 7.
  stream->Seek(-3, Filter::e_end);
  EXPECT_EQ(stream->Tell(), 7U);
  EXPECT_EQ(ReadText(*stream), "789");
  // One past the end, which is 10.
  EXPECT_THROW(stream->Seek(11, Filter::e_begin), Common::Exception);
  // The iterator has a position of its own, so it can read from the start after the first stream
  // was read to its end.
  const auto other = stream->CreateInputIterator();
  other->Seek(0, Filter::e_begin);
  EXPECT_EQ(ReadText(*other), "0123456789");
}

TEST(ZipFile, FindsTheDirectoryBeforeALongComment) {
  Archive archive = Archive({Entry{"a", "1"}}).End();
  // The end record has to be searched for backwards through bytes that all look like the first
  // letter of its signature "PK". They are also more than the 65,535 that a comment can declare.
  archive.m_bytes.insert(archive.m_bytes.end(), 200000, 'P');
  ZipFile zip = Open(archive.m_bytes);
  EXPECT_EQ(Read(zip, "a"), "1");
}

TEST(ZipFile, ReadsZip64) {
  const std::vector<Entry> entries = {{"a", "1", 0, 0, true}, {"b", "22", 0, 0, true}};
  // A field of the end record with all its bits set, the offset in the first case and the count in
  // the second, sends the reader to the Zip64 record.
  const ByteVector cases[] = {
      Archive(entries).Zip64End().End(2, 0xFFFFFFFF).m_bytes,
      // Only the number of entries is too large for the end record.
      Archive(entries).Zip64End().End(0xFFFF, Archive(entries).m_directory_offset).m_bytes,
      // Nothing is.
      Archive(entries).End().m_bytes,
  };
  for (const ByteVector& bytes : cases) {
    ZipFile zip = Open(bytes);
    EXPECT_EQ(zip.GetEntries().size(), 2U);
    EXPECT_EQ(Read(zip, "b"), "22");
  }
}

TEST(ZipFileHostile, RefusesWhatIsNoArchive) {
  const Archive good = Archive({Entry{"a", "1"}}).End();
  // The arguments of End are the count, the offset of the directory and the disk. Each case spoils
  // one thing: an offset of 0xFFFFFFFF without a Zip64 record to look in, a Zip64 version of 20
  // where 45 is accepted, or a count of 2 for a single entry. The messages are compared whole.
  const struct {
    const char* message;
    ByteVector bytes;
  } cases[] = {
      {"File is not valid Package file", {}},
      {"File is not valid Package file", Bytes("PK")},
      {"File is not valid Package file", ByteVector(200000, 'x')},
      {"File is not valid Package file", Archive({}).End().m_bytes},
      {"File is not valid Package file", Archive({Entry{"a", "1"}}).End(1, 0xFFFFFFFF).m_bytes},
      {"File is not valid: ZIP cannot be split into disks", Archive({Entry{"a", "1"}}).End(1, 0, 1).m_bytes},
      {"File is not valid: ZIP cannot be splited into disks",
       Archive({Entry{"a", "1"}}).Zip64End(45, 2).End(1, 0xFFFFFFFF).m_bytes},
      {"File is not valid: ZIP version is incorrect",
       Archive({Entry{"a", "1"}}).Zip64End(20).End(1, 0xFFFFFFFF).m_bytes},
      {"Unable to process the zip package.", Archive({Entry{"a", "1"}}).End(1, 3).m_bytes},
      {"Unable to process the zip package.",
       Archive({Entry{"a", "1"}}).End(2, good.m_directory_offset).m_bytes},
      {"PackagePart name is empty", Archive({Entry{"", "1"}}).End().m_bytes},
  };
  for (const auto& c : cases) EXPECT_EQ(FailureOf(c.bytes), c.message);
}

TEST(ZipFileHostile, RefusesACutArchive) {
  const ByteVector bytes = Archive({{"a", "1", 0, 0, true}, {"b", Deflate("22"), 8}}).End().m_bytes;
  // The last two bytes only tell that there is no comment.
  for (std::size_t size = 0; size < bytes.size() - 2; ++size) {
    EXPECT_NE(FailureOf({bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(size)}), "none") << size;
  }
}

TEST(ZipFileHostile, SurvivesAnyDamagedByte) {
  ByteVector bytes = Archive({{"a", "1", 0, 0, true}, {"b", Deflate("22"), 8}}).Zip64End().End().m_bytes;
  for (std::uint8_t& byte : bytes) {
    // Flips all bits of one byte, and the same step below restores it, so each round has a single
    // damaged byte. Reading may succeed or throw Common::Exception; any other exception fails the
    // test.
    byte ^= 0xFF;
    try {
      ZipFile zip = Open(bytes);
      // A damaged size must not make an entry longer than the archive it came from.
      for (const auto& entry : zip.GetEntries())
        EXPECT_LT(ReadText(*zip.GetEntryStream(*entry)).size(), bytes.size());
    } catch (const Common::Exception&) {
    }
    byte ^= 0xFF;
  }
}

TEST(ZipFile, RefusesUnknownFormatsOnOpeningAnEntry) {
  const Archive archive =
      Archive({{"bzip2", "1", 12}, {"encrypted", "1", 0, 1}, {"new", "1", 0, 0, false, 63}}).End();
  // Opening must succeed here: one odd entry doesn't keep the others from being read.
  ZipFile zip = Open(archive.m_bytes);
  const struct {
    const char *name, *message;
  } cases[] = {{"bzip2", "Unsupported compression format"},
               {"encrypted", "Unsupported compression format"},
               {"new", "File is not valid: ZIP version is incorrect"}};
  for (const auto& c : cases) {
    try {
      zip.GetEntryStreamByName(c.name);
      // Reached only if nothing was thrown.
      ADD_FAILURE() << c.name;
    } catch (const Common::Exception& e) {
      EXPECT_EQ(e.GetMessage(), c.message);
    }
  }
}

TEST(ZipFile, IgnoresTheSystemBesideTheVersion) {
  // The low byte is the version and the high byte the system: 0x0314 is version 20 and 0x032D is
  // 45, both from system 3. Compared whole, either number would look far too new.
  const Archive archive = Archive({Entry{"a", "1", 0, 0, false, 0x0314}}).Zip64End(0x032D).End(1, 0xFFFFFFFF);
  ZipFile zip = Open(archive.m_bytes);
  EXPECT_EQ(Read(zip, "a"), "1");
}

TEST(PartsMerger, JoinsThePieces) {
  // The empty piece in the middle must not be taken for the end, and "gap" lacks its piece 1.
  const Archive archive = Archive({{"p/[0].piece", "one "},
                                   {"p/[1].piece", ""},
                                   {"p/[2].piece", "two "},
                                   {"p/[3].last.piece", "three"},
                                   {"gap/[0].piece", "one"},
                                   {"gap/[2].last.piece", "three"},
                                   {"short/[0].last.piece", "all"}})
                              .End();
  ZipFile zip = Open(archive.m_bytes);
  opc::PartsMergerFilter whole(zip, "P");
  EXPECT_EQ(ReadText(whole), "one two three");
  EXPECT_EQ(whole.Size(), 0U);

  opc::PartsMergerFilter one_piece(zip, "short");
  EXPECT_EQ(ReadText(one_piece), "all");

  opc::PartsMergerFilter none(zip, "none");
  EXPECT_EQ(ReadText(none), "");

  opc::PartsMergerFilter gap(zip, "gap");
  // Uses up the first piece, so that the next call needs the absent one. The error must come again
  // with every call, or a caller that tries once more would take the part for complete.
  gap.Consume(gap.Size());
  for (int i = 0; i < 3; ++i) EXPECT_THROW(gap.Size(), Common::Exception);
}

}  // namespace
}  // namespace flx::Filters::zip
