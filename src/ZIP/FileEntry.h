/*
 * Describes a file in an archive through one interface with two implementations: the header that
 * stands before the data, and the directory's record, which extends that header with a comment and
 * an offset. A constructor fills either from a FilterReader at its present position. ZipFile reads
 * the directory's records first and looks files up by them, then follows getLocalHeaderOffset to
 * the local header, whose end is where the data start. The inline setters change fields in memory,
 * not the archive.
 */
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace flx::Filters {
class FilterReader;
}

namespace flx::Filters::zip {

// Little-endian numbers. Bytes past the end of the data read as 255.
std::uint16_t ReadUInt16LE(FilterReader& reader);
// The lowest byte comes first: 50 4B 03 04 gives 0x04034B50.
std::uint32_t ReadUInt32LE(FilterReader& reader);
std::uint64_t ReadUInt64LE(FilterReader& reader);

// The version of the format that a record asks for. Some writers put the number of their system above it.
constexpr int GetFormatVersion(std::uint16_t version) { return version & 0xFF; }

// Only ASCII letters change.
std::string ToLowerName(std::string_view name);

// What an archive says about one of its files.
// NOLINTBEGIN(readability-identifier-naming)
class FileEntry {
public:
  virtual ~FileEntry() = default;

  virtual std::string getFileComment() const = 0;
  virtual std::uint64_t getCompressedSize() const = 0;
  virtual std::uint32_t getCRC32() const = 0;
  virtual std::vector<std::uint8_t> getExtraField() const = 0;
  virtual std::uint32_t getCompressionMethod() const = 0;
  // In lower case.
  virtual const std::string& getFileName() const = 0;
  virtual std::uint64_t getUncompressedSize() const = 0;
  // Time and date are in MS-DOS format.
  virtual std::uint16_t getLastModTime() const = 0;
  // Bits 9 to 15 count years from 1980, bits 5 to 8 hold the month and 0 to 4 the day: 15 March
  // 2024 is 44 << 9 | 3 << 5 | 15 = 0x586F.
  virtual std::uint16_t getLastModDate() const = 0;
  virtual void setFileComment(const std::string& comment) = 0;
  virtual void setCompressedSize(std::uint64_t size) = 0;
  virtual void setUncompressedSize(std::uint64_t size) = 0;
  virtual void setCRC32(std::uint32_t crc) = 0;
  virtual void setExtraField(const std::vector<std::uint8_t>& extra_field) = 0;
  virtual void setCompressionMethod(std::uint32_t method) = 0;
  virtual void setLastModTime(std::uint16_t time) = 0;
  virtual void setLastModDate(std::uint16_t date) = 0;
  virtual std::uint64_t getLocalHeaderOffset() const = 0;
  virtual bool IsDirectory() const = 0;
};

// The header that stands before a file's data.
class LocalFileHeader : public FileEntry {
public:
  // Has to read past the name and the extra field, since ZipFile takes the reader's position
  // afterwards as the start of the data.
  explicit LocalFileHeader(FilterReader& reader);

  // The format has no comment in a local header, so this is empty and setFileComment drops its
  // argument.
  std::string getFileComment() const override { return {}; }
  std::uint64_t getCompressedSize() const override { return m_compressed_size; }
  std::uint32_t getCRC32() const override { return m_crc32; }
  std::vector<std::uint8_t> getExtraField() const override { return m_extra_field; }
  std::uint32_t getCompressionMethod() const override { return m_compression_method; }
  const std::string& getFileName() const override { return m_file_name; }
  std::uint64_t getUncompressedSize() const override { return m_uncompressed_size; }
  std::uint16_t getLastModTime() const override { return m_last_mod_time; }
  std::uint16_t getLastModDate() const override { return m_last_mod_date; }
  void setFileComment(const std::string&) override {}
  void setCompressedSize(std::uint64_t size) override { m_compressed_size = size; }
  void setUncompressedSize(std::uint64_t size) override { m_uncompressed_size = size; }
  void setCRC32(std::uint32_t crc) override { m_crc32 = crc; }
  void setExtraField(const std::vector<std::uint8_t>& extra_field) override;
  void setCompressionMethod(std::uint32_t method) override { m_compression_method = method; }
  void setLastModTime(std::uint16_t time) override { m_last_mod_time = time; }
  void setLastModDate(std::uint16_t date) override { m_last_mod_date = date; }
  std::uint64_t getLocalHeaderOffset() const override;
  bool IsDirectory() const override;

  virtual std::uint16_t getFileNameLength() const { return m_file_name_length; }
  virtual std::uint16_t getExtraFieldLength() const { return m_extra_field_length; }
  virtual void setFileName(const std::string& name);
  // Sets the number alone; the bytes in m_extra_field stay as they are.
  virtual void setExtraFieldLength(std::uint16_t length) { m_extra_field_length = length; }

  // Bit 0 marks encrypted data: flags of 0x0801 give true, 0x0800 false. ZipFile refuses to open
  // such an entry.
  bool IsEncrypted() const { return (m_flags & 1) != 0; }

protected:
  LocalFileHeader() = default;
  void ReadCommonFields(FilterReader& reader);
  void ReadFileName(FilterReader& reader);

  // From here to m_extra_field_length the fields stand in the order in which both kinds of record
  // store them.
  std::uint16_t m_version_to_extract = 0;
  std::uint16_t m_flags = 0;
  std::uint32_t m_compression_method = 0;
  std::uint16_t m_last_mod_time = 0;
  std::uint16_t m_last_mod_date = 0;
  std::uint32_t m_crc32 = 0;
  std::uint64_t m_compressed_size = 0;
  std::uint64_t m_uncompressed_size = 0;
  std::uint16_t m_file_name_length = 0;
  std::uint16_t m_extra_field_length = 0;
  std::string m_file_name;
  std::vector<std::uint8_t> m_extra_field;
};

// The record of a file in the archive's directory.
class CentralDirectoryStructure final : public LocalFileHeader {
public:
  // ZipFile builds these one after another from the same reader, so each has to end exactly where
  // the next record begins.
  explicit CentralDirectoryStructure(FilterReader& reader);

  std::string getFileComment() const override { return m_comment; }
  void setFileComment(const std::string& comment) override;
  std::uint64_t getLocalHeaderOffset() const override { return m_local_header_offset; }

private:
  void ApplyZip64Sizes();

  std::uint16_t m_version_made_by = 0;
  std::uint16_t m_comment_length = 0;
  std::uint16_t m_disk_number_start = 0;
  std::uint16_t m_internal_attributes = 0;
  // The record's own field has 32 bits; 0xFFFFFFFF there means that the offset stands in the zip64
  // extra field.
  std::uint64_t m_local_header_offset = 0;
  std::string m_comment;
};
// NOLINTEND(readability-identifier-naming)

}  // namespace flx::Filters::zip
