/*
 * Writes ZIP archives byte by byte, so that tests can also make ones that no ordinary tool would
 * produce. The constructor writes every entry with its data and gathers the central directory
 * meanwhile, which it then appends. End, after Zip64End where that is wanted, adds the closing
 * records and returns the archive for chaining. Both can be given values that don't fit the
 * content.
 */
#pragma once
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "Filters/CodecTestTools.h"

namespace flx::Filters::zip {

struct Entry {
  std::string name;
  std::string data;
  std::uint16_t method = 0;
  std::uint16_t flags = 0;
  bool is_zip64 = false;  // sizes and offset stand in an extra field
  // Stands in the local header only; the directory gets 20 for every entry.
  std::uint16_t version = 20;
};

// Writes archives, also wrong ones.
class Archive {
public:
  explicit Archive(const std::vector<Entry>& entries) {
    ByteVector directory;
    for (const Entry& entry : entries) Add(entry, directory);
    // The directory starts where the last entry ends, so this has to be noted before it is
    // appended.
    m_directory_offset = m_bytes.size();
    m_entry_count = entries.size();
    m_bytes.insert(m_bytes.end(), directory.begin(), directory.end());
  }

  // Has to be called before End, because a reader looks for the closing record at the end of the
  // file and for the locator right before it.
  Archive& Zip64End(std::uint16_t version = 45, std::uint32_t disk_count = 1) {
    const std::uint64_t record_offset = m_bytes.size();
    // The 44 is the length of the record of 56 bytes without its first two fields.
    Put(m_bytes, {{0x06064b50, 4},
                  {44, 8},
                  {45, 2},
                  {version, 2},
                  {0, 4},
                  {0, 4},
                  {m_entry_count, 8},
                  {m_entry_count, 8},
                  {0, 8},
                  {m_directory_offset, 8}});
    // The locator points back to the start of the record above, whose offset was taken before it
    // was written.
    Put(m_bytes, {{0x07064b50, 4}, {0, 4}, {record_offset, 8}, {disk_count, 4}});
    return *this;
  }

  // The count is cut to 16 bits and the offset to 32, so 65536 entries would be written as 0.
  Archive& End(std::uint64_t entry_count, std::uint64_t directory_offset, std::uint16_t disk = 0) {
    Put(m_bytes, {{0x06054b50, 4},
                  {disk, 2},
                  {0, 2},
                  {entry_count, 2},
                  {entry_count, 2},
                  {0, 4},
                  {directory_offset, 4},
                  {0, 2}});
    return *this;
  }
  Archive& End() { return End(m_entry_count, m_directory_offset); }

  ByteVector m_bytes;
  std::uint64_t m_entry_count = 0;
  std::uint64_t m_directory_offset = 0;

private:
  struct Field {
    std::uint64_t value;
    unsigned size;
  };

  // Writes the low bytes of each value, the lowest first. Higher bytes are dropped without notice.
  static void Put(ByteVector& bytes, std::initializer_list<Field> fields) {
    for (const Field& field : fields) {
      for (unsigned i = 0; i < field.size; ++i)
        bytes.push_back(static_cast<std::uint8_t>(field.value >> 8 * i));
    }
  }

  static void Append(ByteVector& bytes, std::string_view text) {
    bytes.insert(bytes.end(), text.begin(), text.end());
  }

  void Add(const Entry& entry, ByteVector& directory) {
    // The offset has to be taken before the local header is written, since the directory refers to
    // its start.
    const std::uint64_t offset = m_bytes.size(), size = entry.data.size(), all_ones = 0xFFFFFFFF;
    const bool is_64 = entry.is_zip64;
    // The local header has the real sizes even for a ZIP64 entry; only the directory marks them
    // with all ones.
    Put(m_bytes, {{0x04034b50, 4},
                  {entry.version, 2},
                  {entry.flags, 2},
                  {entry.method, 2},
                  {0, 8},
                  {size, 4},
                  {size, 4},
                  {entry.name.size(), 2},
                  {3, 2}});
    // The three bytes of "ext" are the extra field announced above, so a reader that skips only
    // the name would take them for data.
    Append(m_bytes, entry.name + "ext" + entry.data);
    // The extra field of 37 bytes is made of two blocks with headers of 4 bytes each: 4 + 5 and 4
    // + 24. The length of 2 further on belongs to the comment "hi".
    Put(directory, {{0x02014b50, 4},
                    {20, 2},
                    {20, 2},
                    {entry.flags, 2},
                    {entry.method, 2},
                    {0, 8},
                    {is_64 ? all_ones : size, 4},
                    {is_64 ? all_ones : size, 4},
                    {entry.name.size(), 2},
                    {is_64 ? 37U : 0U, 2},
                    {2, 2},
                    {0, 8},
                    {is_64 ? all_ones : offset, 4}});
    Append(directory, entry.name);
    // The block of 64-bit sizes comes after another one.
    if (is_64)
      Put(directory, {{0x5455, 2}, {5, 2}, {0, 5}, {1, 2}, {24, 2}, {size, 8}, {size, 8}, {offset, 8}});
    Append(directory, "hi");
  }
};

}  // namespace flx::Filters::zip
