/*
 * Reads or writes a file through one buffer. Input is left to BlockInputFilter, which fetches its
 * blocks through ReadBlock. Output gathers in the buffer until DataWrite stores it in the file.
 * While writing, m_pos already counts the bytes still in the buffer, so they must be written out
 * before m_pos is changed. A failed write is remembered in m_write_failed: later writes then throw
 * as well, and the destructor doesn't try again.
 */
#include "Filters/IO/StdFile.h"

#include <algorithm>
#include <filesystem>

#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "Filters/SeekTarget.h"
#include "Platform/File.h"

namespace flx::Filters {

StdFile::StdFile(const UString& path, Mode mode, std::uint64_t buf_size) : m_mode(mode) {
  // Comes before InitW, which resets the buffer according to m_is_input.
  if (mode != e_read_mode) StartOutput(buf_size);
  InitW(path);
}

StdFile::StdFile(std::shared_ptr<Platform::File> file, std::uint64_t buf_size)
    : m_stream(std::move(file)), m_mode(e_write_mode) {
  StartOutput(buf_size);
}

StdFile::StdFile(StdFile& origin)
    : BlockInputFilter(origin), m_stream(origin.m_stream), m_mode(origin.m_mode), m_path(origin.m_path) {
  // The base constructor starts at 0 without a limit; this iterator goes on from the origin's
  // place with what is left of its limit.
  m_pos = origin.m_pos;
  m_limit = origin.m_limit;
}

StdFile::~StdFile() {
  try {
    // An exception that leaves a destructor ends the program, so a failure of this last write goes
    // unreported.
    if (!m_is_input && m_stream && !m_write_failed) DataWrite();
  } catch (const Common::Exception&) {
    // Callers who must know have flushed.
  }
}

void StdFile::StartOutput(std::uint64_t buf_size) {
  constexpr std::uint64_t smallest = 16384;
  m_is_input = false;
  AllocateBuffer(std::max(buf_size, smallest));
  StdFile::ResetBuffer();
}

void StdFile::InitW(const UString& path) {
  std::error_code error;
  // Not normalised: "link/../x" need not be "x".
  const std::string full_path = std::filesystem::absolute(path.ConvertToUtf8(), error).string();
  if (error) FLX_CHECK(false, "Invalid filename");
  std::shared_ptr<Platform::File> stream =
      Platform::File::Open(full_path, static_cast<Platform::File::Mode>(m_mode));
  if (!stream) {
    throw Common::Exception("m_stream != NULL", __LINE__, __FILE__, "flx::Filters::StdFile::InitW",
                            "Unable to open the file");
  }
  // The new file is open by now, so a failed opening leaves the current one in use. Output still
  // in the buffer must go out before the reset below discards it.
  if (m_stream) StdFile::Flush();
  StdFile::ResetBuffer();
  m_stream = std::move(stream);
  m_path = UString(full_path, UString::e_utf8);
  // Appending to a file of 500 bytes starts with m_pos at 500, and the count takes in the old
  // bytes too.
  if (m_mode == e_append_mode) {
    m_pos = m_stream->Size();
    SetCount(m_pos);
  }
}

std::uint64_t StdFile::SetStreamLength(std::uint64_t length) {
  return m_is_input ? BlockInputFilter::SetStreamLength(length) : 0;
}

void StdFile::Flush() {
  if (m_is_input) return;
  DataWrite();
  m_available = BufSize();
}

void StdFile::Seek(std::int64_t offset, SeekOrigin origin) {
  // Bytes in the buffer belong before the old m_pos. Writing them first also makes the size used
  // for e_end include them.
  Flush();
  const std::int64_t target = SeekTarget(offset, origin, m_pos, origin == e_end ? m_stream->Size() : 0);
  if (target < 0) FLX_CHECK(false, "File seek failed");
  if (m_is_input) return MoveTo(static_cast<std::uint64_t>(target));
  m_pos = static_cast<std::uint64_t>(target);
  m_count = 0;
}

std::unique_ptr<Filter> StdFile::CreateInputIterator() {
  FLX_CHECK(CanSeek() && IsInputFilter(), "CreateInputIterator is not supported by this filter");
  return std::unique_ptr<Filter>(new StdFile(*this));
}

std::uint64_t StdFile::Process() {
  if (m_is_input) return BlockInputFilter::Process();
  DataWrite();
  // The buffer is empty after the write, so all of it is room again.
  return BufSize();
}

void StdFile::ResetBuffer() {
  if (m_is_input) return BlockInputFilter::ResetBuffer();
  m_count = 0;
  mp_position = mp_buf_begin;
  m_available = BufSize();
}

std::uint64_t StdFile::ReadBlock(std::uint64_t offset, std::span<std::uint8_t> buffer) {
  return DataRead(offset, buffer);
}

std::uint64_t StdFile::DataRead(std::uint64_t offset, std::span<std::uint8_t> buffer) {
  const std::int64_t count = m_stream->ReadAt(offset, buffer);
  FLX_CHECK(count >= 0, "Error reading from the file");
  return static_cast<std::uint64_t>(count);
}

void StdFile::DataWrite() {
  // With m_pos at 20000 and 3616 bytes in the buffer, they go to offset 16384.
  const std::uint64_t bytes_to_write = static_cast<std::uint64_t>(mp_position - mp_buf_begin);
  // Once bytes are lost, no later write may look like a success.
  const std::uint64_t count_bytes =
      m_write_failed ? ~bytes_to_write
                     : m_stream->WriteAt(m_pos - bytes_to_write, {mp_buf_begin, mp_position});
  // Set before the check throws. ~bytes_to_write differs from bytes_to_write whatever its value,
  // so the flag stays set once it is, even when the buffer is empty.
  m_write_failed = count_bytes != bytes_to_write;
  FLX_CHECK(count_bytes == bytes_to_write, "Error writing to the file");
  mp_position = mp_buf_begin;
}

// A missing file leaves the vector as it was; one that can't be read, or is larger than
// UINT32_MAX, leaves it empty.
void StdFile::FileIntoBuffer(const UString& path, std::vector<std::uint8_t>& bytes) {
  std::error_code error;
  if (!std::filesystem::exists(path.ConvertToUtf8(), error)) return;
  bytes.clear();
  try {
    StdFile file(path, e_read_mode);
    const std::uint64_t file_size = static_cast<std::uint64_t>(SeekableFilterLength(file));
    if (file_size > UINT32_MAX) return;
    bytes.resize(file_size);
    const std::uint64_t read = FilterReader(file).Read(bytes);
    // Fails when the file has shrunk since its length was taken, and the handler below then drops
    // the partial contents.
    FLX_CHECK(read == file_size, "read in an unexpected number of bytes");
  } catch (const Common::Exception&) {
    bytes.clear();
  }
}

void StdFile::FileIntoBuffer(const std::string& utf8_path, std::vector<std::uint8_t>& bytes) {
  FileIntoBuffer(UString(utf8_path, UString::e_utf8), bytes);
}

bool StdFile::Equivalent(const UString& path1, const UString& path2) {
  // Two empty paths count as the same and an empty one never matches another, without asking the
  // file system.
  if (path1.IsEmpty() || path2.IsEmpty()) return path1.IsEmpty() && path2.IsEmpty();
  return Platform::IsSameFile(path1.ConvertToUtf8(), path2.ConvertToUtf8());
}

// Takes the position at the end as the length, then returns to the old position. On a StdFile open
// for output, both seeks also write out the buffer.
std::int64_t SeekableFilterLength(Filter& filter) {
  const std::uint64_t position = filter.Tell();
  filter.Seek(0, Filter::e_end);
  const std::uint64_t length = filter.Tell();
  filter.Seek(static_cast<std::int64_t>(position), Filter::e_begin);
  return static_cast<std::int64_t>(length);
}

}  // namespace flx::Filters
