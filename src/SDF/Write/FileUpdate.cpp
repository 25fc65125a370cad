/*
 * Buffers new bytes and writes them behind the end of an existing file, which can be cut back to
 * its old size. Flush first sees to it that a copy of the old ending stands beyond the new bytes,
 * then writes the buffer at m_position. Commit cuts the file at m_position, which removes that
 * copy; without a commit the destructor cuts it at m_old_size.
 */
#include "SDF/Write/FileUpdate.h"

#include <algorithm>
#include <string>

#include "Common/Exception.h"
#include "Filters/IO/MappedFile.h"
#include "Platform/File.h"

namespace flx::SDF {

namespace {

constexpr std::uint64_t s_buffer_size = 1 << 18, s_page_size = 4096;

std::unique_ptr<Platform::File> Open(const UString& path) {
  std::unique_ptr<Platform::File> file = Platform::File::Open(path.ConvertToUtf8(), Platform::File::e_update);
  FLX_CHECK(file, "Unable to open the file");
  return file;
}

}  // namespace

FileUpdate::FileUpdate(const UString& path, std::uint64_t xref_offset)
    : BufFilter(nullptr, s_buffer_size, false),
      m_path(path),
      m_xref_offset(xref_offset),
      mp_file(Open(path)),
      m_old_size(mp_file->Size()),
      m_position(m_old_size) {}

FileUpdate::~FileUpdate() {
  // What lies beyond was appended by somebody else.
  if (!m_is_committed && mp_file->Size() <= m_written_end) mp_file->Truncate(m_old_size);
}

std::uint64_t FileUpdate::Tell() const {
  return m_position + static_cast<std::uint64_t>(mp_position - mp_buf_begin);
}

std::uint64_t FileUpdate::Process() {
  Flush();
  return BufSize();
}

void FileUpdate::Flush() {
  const std::uint64_t end = Tell();
  // The distance grows with what was appended, so that the ending moves seldom. With an old size
  // of 1000000 and an end at 1100000 it goes to 1462144 rounded down to a page, 1458176.
  if (end > m_old_end) {
    // Within a page of memory, so that it is there as a whole or not at all.
    m_old_end = (end + (end - m_old_size) + s_buffer_size) / s_page_size * s_page_size;
    const std::string text = "\nstartxref\n" + std::to_string(m_xref_offset) + "\n%%EOF\n";
    WriteAt(m_old_end, {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
  }
  WriteAt(m_position, {mp_buf_begin, mp_position});
  m_position = end;
  ResetBuffer();
}

void FileUpdate::WriteAt(std::uint64_t offset, std::span<const std::uint8_t> bytes) {
  // Raised before the write, so that the destructor also counts a half-written piece as its own.
  m_written_end = std::max(m_written_end, offset + bytes.size());
  FLX_CHECK(mp_file->WriteAt(offset, bytes) == bytes.size(), "Error writing to the file");
}

std::unique_ptr<Filters::MappedFile> FileUpdate::Commit() {
  // The new bytes must be on the disk before the ending behind them goes.
  FLX_CHECK(mp_file->Sync() && mp_file->Truncate(m_position) && mp_file->Sync(), "Error writing to the file");
  auto file = std::make_unique<Filters::MappedFile>(m_path);
  // Set last: if the mapping throws, the destructor still restores the old size.
  m_is_committed = true;
  return file;
}

}  // namespace flx::SDF
