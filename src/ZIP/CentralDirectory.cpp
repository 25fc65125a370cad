#include "ZIP/CentralDirectory.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "Filters/IO/StdFile.h"
#include "ZIP/FileEntry.h"

namespace flx::Filters::zip {
namespace {

constexpr std::uint32_t s_end_signature = 0x06054b50;
constexpr std::uint32_t s_locator_signature = 0x07064b50;
constexpr std::int64_t s_locator_size = 20;

// The last place of the signature, counted from the end of the file; -file_size when there is none. Offset 0
// is never one: an archive without a file has nothing to offer.
std::int64_t FindBackwards(FilterReader& reader, std::uint32_t signature, std::int64_t file_size) {
  // Few archives end with a comment.
  std::int64_t block_size = 1024;
  std::vector<std::uint8_t> block;
  for (std::int64_t end = file_size; end >= 5; block_size = 65536) {
    const std::int64_t start = std::max<std::int64_t>(end - block_size, 1);
    block.resize(static_cast<std::size_t>(end - start));
    reader.Seek(start, Filter::e_begin);
    block.resize(reader.Read(block));
    for (std::size_t i = block.size(); i-- > 3;) {
      // The signature is little-endian, as is the machine.
      if (!std::memcmp(&block[i - 3], &signature, 4)) {
        return start + static_cast<std::int64_t>(i) - 3 - file_size;
      }
    }
    if (start == 1) break;
    end = start + 3;
  }
  return -file_size;
}

}  // namespace

// NOLINTBEGIN(readability-identifier-naming)
// The record at the end of every archive.
struct EndOfCentralDirectory {
  void read(FilterReader& reader) {
    const auto fileSize = static_cast<std::int64_t>(reader.TotalFilterSize());
    FLX_CHECK(fileSize > 0, "File is not valid Package file");
    const std::int64_t pos = FindBackwards(reader, s_end_signature, fileSize);
    FLX_CHECK((pos + fileSize) != 0, "File is not valid Package file");
    m_offset = pos + fileSize;
    reader.Seek(m_offset + 4, Filter::e_begin);
    m_number_of_this_disk = ReadUInt16LE(reader);
    m_number_of_the_disks = ReadUInt16LE(reader);
    ReadUInt16LE(reader);  // records on this disk
    m_record_count = ReadUInt16LE(reader);
    m_directory_size = ReadUInt32LE(reader);
    m_directory_offset = ReadUInt32LE(reader);
    if (m_number_of_this_disk == 0xFFFF || m_number_of_the_disks == 0xFFFF) return;
    FLX_CHECK(m_number_of_this_disk == 0, "File is not valid: ZIP cannot be split into disks");
    FLX_CHECK(m_number_of_the_disks == 1 || m_number_of_the_disks == 0,
              "File is not valid: ZIP cannot be split into disks");
  }

  // Some value may have been too large for this record.
  bool MayBeZip64() const {
    return m_record_count == 0xFFFF || m_directory_size == 0xFFFFFFFF || m_directory_offset == 0xFFFFFFFF;
  }

  std::int64_t m_offset = 0;
  std::uint16_t m_number_of_this_disk = 0;
  std::uint16_t m_number_of_the_disks = 0;
  std::uint16_t m_record_count = 0;
  std::uint32_t m_directory_size = 0;
  std::uint32_t m_directory_offset = 0;
};

// Tells where the larger record is.
struct Zip64EndOfCentralDirectoryLocator {
  // The reader stands after the signature.
  void read(FilterReader& reader) {
    m_number_of_the_disk = ReadUInt32LE(reader);
    m_record_offset = ReadUInt64LE(reader);
    m_total_number_disks = ReadUInt32LE(reader);
    FLX_CHECK(m_number_of_the_disk == 0, "File is not valid: ZIP file cannot be split into disks");
    FLX_CHECK(m_total_number_disks == 0 || m_total_number_disks == 1,
              "File is not valid: ZIP cannot be splited into disks");
  }

  std::uint32_t m_number_of_the_disk = 0;
  std::uint64_t m_record_offset = 0;
  std::uint32_t m_total_number_disks = 0;
};

struct Zip64EndOfCentralDirectoryRecord {
  void read(FilterReader& reader) {
    ReadUInt32LE(reader);  // signature
    ReadUInt64LE(reader);  // size of the record
    ReadUInt16LE(reader);  // version made by
    m_version_needed_to_extract = ReadUInt16LE(reader);
    m_number_of_this_disk = ReadUInt32LE(reader);
    ReadUInt32LE(reader);  // disk of the directory
    m_record_count = ReadUInt64LE(reader);
    ReadUInt64LE(reader);  // records on all disks
    ReadUInt64LE(reader);  // size of the directory
    m_directory_offset = ReadUInt64LE(reader);
    FLX_CHECK(GetFormatVersion(m_version_needed_to_extract) == 45,
              "File is not valid: ZIP version is incorrect");
    FLX_CHECK(m_number_of_this_disk == 0, "File is not valid: ZIP cannot be splited into disks");
  }

  std::uint16_t m_version_needed_to_extract = 0;
  std::uint32_t m_number_of_this_disk = 0;
  std::uint64_t m_record_count = 0;
  std::uint64_t m_directory_offset = 0;
};

// NOLINTEND(readability-identifier-naming)

namespace {

// Leaves the reader after the locator's signature. It stands before the end record; only when the archive
// can't be read without it is it looked for elsewhere.
bool SeekLocator(FilterReader& reader, const EndOfCentralDirectory& end) {
  if (end.m_offset >= s_locator_size) {
    reader.Seek(end.m_offset - s_locator_size, Filter::e_begin);
    if (ReadUInt32LE(reader) == s_locator_signature) return true;
  }
  if (end.m_directory_offset != 0xFFFFFFFF) return false;
  const std::int64_t fileSize = SeekableFilterLength(*reader.GetFilter());
  const std::int64_t pos = FindBackwards(reader, s_locator_signature, fileSize);
  FLX_CHECK((pos + fileSize) != 0, "File is not valid Package file");
  reader.Seek(pos + fileSize + 4, Filter::e_begin);
  return true;
}

}  // namespace

CentralDirectory FindCentralDirectory(Filter& archive) {
  FilterReader reader(archive);
  EndOfCentralDirectory end;
  end.read(reader);
  CentralDirectory directory{end.m_directory_offset, end.m_record_count, false};
  if (end.MayBeZip64() && SeekLocator(reader, end)) {
    Zip64EndOfCentralDirectoryLocator locator;
    locator.read(reader);
    reader.Seek(static_cast<std::int64_t>(locator.m_record_offset), Filter::e_begin);
    Zip64EndOfCentralDirectoryRecord record;
    record.read(reader);
    directory = {record.m_directory_offset, record.m_record_count, true};
  }
  reader.ConsumeWindow();
  return directory;
}

}  // namespace flx::Filters::zip
