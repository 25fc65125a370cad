/*
 * Reads the two headers that a ZIP archive keeps for a file: the local one before its data and the
 * one in the central directory. Both take their common fields and the name through the same
 * methods, straight from the reader, so each read must follow the order and width of the fields in
 * the archive. Lengths come first, as the reads of name, extra field and comment depend on them.
 * Names are stored in lower case.
 */
#include "ZIP/FileEntry.h"

#include <algorithm>
#include <span>

#include "Common/Exception.h"
#include "Filters/FilterReader.h"

namespace flx::Filters::zip {
namespace {

constexpr std::uint32_t s_directory_signature = 0x02014b50;
constexpr std::uint32_t s_stored_in_64_bits = 0xFFFFFFFF;
constexpr std::uint16_t s_zip64_block = 1;

template <class Number>
Number ReadLittleEndian(FilterReader& reader) {
  Number number = 0;
  for (unsigned i = 0; i < sizeof(Number); ++i) {
    // Byte i lands at bit 8 * i, so 50 4B gives 0x4B50. The byte is widened before the shift, as a
    // 64-bit number shifts by up to 56.
    number =
        static_cast<Number>(number | static_cast<Number>(static_cast<std::uint8_t>(reader.Get())) << 8 * i);
  }
  return number;
}

// Goes from the last byte to the first: 2D 00 gives 45. The size may be at most 8.
std::uint64_t LittleEndian(const std::uint8_t* bytes, unsigned size) {
  std::uint64_t number = 0;
  while (size-- > 0) number = number << 8 | bytes[size];
  return number;
}

// The container gets the full size even when the reader gives less, so callers compare the
// returned count with the length they asked for.
template <class Bytes>
std::size_t ReadBytes(FilterReader& reader, Bytes& bytes, std::size_t size) {
  bytes.resize(size);
  return reader.Read({reinterpret_cast<std::uint8_t*>(bytes.data()), size});
}

}  // namespace

std::uint16_t ReadUInt16LE(FilterReader& reader) { return ReadLittleEndian<std::uint16_t>(reader); }
std::uint32_t ReadUInt32LE(FilterReader& reader) { return ReadLittleEndian<std::uint32_t>(reader); }
std::uint64_t ReadUInt64LE(FilterReader& reader) { return ReadLittleEndian<std::uint64_t>(reader); }

std::string ToLowerName(std::string_view name) {
  std::string lower(name);
  for (char& c : lower) {
    // Bytes outside A to Z stay as they are, so the length doesn't change and UTF-8 names stay
    // whole.
    if (c >= 'A' && c <= 'Z') c = static_cast<char>(c - 'A' + 'a');
  }
  return lower;
}

LocalFileHeader::LocalFileHeader(FilterReader& reader) {
  ReadUInt32LE(reader);  // Some writers leave the signature out.
  ReadCommonFields(reader);
  ReadFileName(reader);
  const std::size_t count = ReadBytes(reader, m_extra_field, m_extra_field_length);
  FLX_CHECK(m_extra_field_length == count, "Unable to process the zip package.");
  const int version = GetFormatVersion(m_version_to_extract);
  FLX_CHECK(version == 10 || version == 20 || version == 45, "File is not valid: ZIP version is incorrect");
}

void LocalFileHeader::ReadCommonFields(FilterReader& reader) {
  m_version_to_extract = ReadUInt16LE(reader);
  m_flags = ReadUInt16LE(reader);
  m_compression_method = ReadUInt16LE(reader);
  m_last_mod_time = ReadUInt16LE(reader);
  m_last_mod_date = ReadUInt16LE(reader);
  m_crc32 = ReadUInt32LE(reader);
  m_compressed_size = ReadUInt32LE(reader);
  m_uncompressed_size = ReadUInt32LE(reader);
  m_file_name_length = ReadUInt16LE(reader);
  m_extra_field_length = ReadUInt16LE(reader);
}

void LocalFileHeader::ReadFileName(FilterReader& reader) {
  const std::size_t count = ReadBytes(reader, m_file_name, m_file_name_length);
  FLX_CHECK(m_file_name_length == count, "Unable to process the zip package.");
  m_file_name = ToLowerName(m_file_name);
}

void LocalFileHeader::setExtraField(const std::vector<std::uint8_t>& extra_field) {
  m_extra_field = extra_field;
  m_extra_field_length = static_cast<std::uint16_t>(extra_field.size());
}

void LocalFileHeader::setFileName(const std::string& name) {
  m_file_name = ToLowerName(name);
  m_file_name_length = static_cast<std::uint16_t>(name.size());
}

// Only an entry of the central directory knows where its local header is.
std::uint64_t LocalFileHeader::getLocalHeaderOffset() const { FLX_CHECK(false, "No Local Header Offset"); }

bool LocalFileHeader::IsDirectory() const {
  // Calling back() on an empty name would be undefined. A directory is told by its last character,
  // as in "docs/".
  FLX_CHECK(m_file_name.size() != 0, "PackagePart name is empty");
  return m_file_name.back() == '/';
}

CentralDirectoryStructure::CentralDirectoryStructure(FilterReader& reader) {
  const std::uint32_t signature = ReadUInt32LE(reader);
  // Unlike in the local header, the signature is required here.
  FLX_CHECK(signature == s_directory_signature, "Unable to process the zip package.");
  m_version_made_by = ReadUInt16LE(reader);
  ReadCommonFields(reader);
  m_comment_length = ReadUInt16LE(reader);
  m_disk_number_start = ReadUInt16LE(reader);
  m_internal_attributes = ReadUInt16LE(reader);
  ReadUInt32LE(reader);  // external attributes
  m_local_header_offset = ReadUInt32LE(reader);
  ReadFileName(reader);
  m_extra_field.resize(m_extra_field_length);
  // One read may give less than was asked for, so this goes on until the field is full. A read of
  // nothing throws, as the loop would never end otherwise.
  for (std::size_t read, size = 0; size < m_extra_field.size(); size += read) {
    read = reader.Read(std::span(m_extra_field).subspan(size));
    FLX_CHECK(read>0, "Unable to read zip file");
  }
  ApplyZip64Sizes();
  ReadBytes(reader, m_comment, m_comment_length);
}

// A number that doesn't fit into its 32 bits stands in the extra field, in a block that may follow others.
void CentralDirectoryStructure::ApplyZip64Sizes() {
  const std::uint8_t* block = m_extra_field.data();
  const std::uint8_t* const end = block + m_extra_field.size();
  // Each block starts with four bytes: two for its id and two for the size of its data.
  while (end - block >= 4) {
    const std::uint64_t id = LittleEndian(block, 2);
    const std::uint8_t* value = block + 4;
    // From here on, block is the end of this block's data and the start of the next. A size that
    // reaches beyond the field is cut to its end.
    block = value +
            std::min<std::ptrdiff_t>(static_cast<std::ptrdiff_t>(LittleEndian(value - 2, 2)), end - value);
    if (id != s_zip64_block) continue;
    // The block holds only the numbers that didn't fit, in this order. If only the compressed size
    // is 0xFFFFFFFF, the first eight bytes are its value.
    for (std::uint64_t* number : {&m_uncompressed_size, &m_compressed_size, &m_local_header_offset}) {
      // A number keeps its 32-bit value when the block is too short: with all three marked and 16
      // bytes of data, the offset stays 0xFFFFFFFF.
      if (*number != s_stored_in_64_bits || block - value < 8) continue;
      *number = LittleEndian(value, 8);
      value += 8;
    }
    return;
  }
}

void CentralDirectoryStructure::setFileComment(const std::string& comment) {
  m_comment = comment;
  m_comment_length = static_cast<std::uint16_t>(comment.size());
}

}  // namespace flx::Filters::zip
