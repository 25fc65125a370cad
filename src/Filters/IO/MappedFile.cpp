/*
 * Reads one open file through several filters, which have their own positions and buffers but a
 * common MappingManager. Reads name their offset, so iterators don't disturb one another's place.
 * The size is taken once, at opening, and bounds seeks and reads from then on. The last bytes and
 * the full path are remembered too, so that IsIntact and WasAt can compare the present state with
 * the earlier one.
 */
#include "Filters/IO/MappedFile.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <filesystem>

#include "Common/Exception.h"
#include "Filters/SeekTarget.h"
#include "Platform/File.h"

namespace flx::Filters {

// The open file behind a MappedFile and its iterators.
class MappingManager {
public:
  void Init(const UString& path) {
    m_file = Platform::File::Open(path.ConvertToUtf8(), Platform::File::e_read);
    // These codes mean that nothing, or a directory, lies at the path. Another failure, such as a
    // denied permission, gets the general message below.
    if (!m_file && (errno == ENOENT || errno == ENOTDIR || errno == EISDIR)) {
      throw Common::Exception("fs::exists(some_path) && !fs::is_directory(some_path)", __LINE__, __FILE__,
                              "flx::Filters::MappingManager::Init", "File does not exist.");
    }
    if (!m_file) FLX_CHECK(false, "Unknown Exception while trying to open file.");
    m_is_open = true;
  }
  std::uint64_t Size() const { return m_file->Size(); }
  bool IsAt(const std::string& path) const { return m_file->IsAt(path); }
  std::uint64_t GetBuffer(std::uint64_t offset, std::span<std::uint8_t> buffer) const {
    // An iterator that outlives the origin fails here at its next block; bytes already in its
    // buffer can still be read.
    FLX_CHECK(m_is_open, "File is closed, cannot access data");
    const std::int64_t count = m_file->ReadAt(offset, buffer);
    FLX_CHECK(count >= 0, "Error reading from the file");
    return static_cast<std::uint64_t>(count);
  }
  // The file itself stays open until the last iterator is gone: one may be reading just now.
  void Close() { m_is_open = false; }

private:
  std::unique_ptr<Platform::File> m_file;
  // Atomic because the origin may close the file on one thread while iterators read on others.
  std::atomic<bool> m_is_open = false;
};

namespace {

// The same from another working folder.
std::string GetFullPath(const UString& path) {
  // A failure gives an empty path instead of an exception, and with an empty m_home WasAt answers
  // false.
  std::error_code error;
  return std::filesystem::absolute(path.ConvertToUtf8(), error).string();
}

std::filesystem::path FollowLinks(const std::string& path) {
  std::error_code error;
  // The file may be gone by now, so the part of the path that exists is resolved and the rest
  // kept.
  return std::filesystem::weakly_canonical(path, error);
}

}  // namespace

MappedFile::MappedFile(const UString& path)
    : m_is_origin(true), m_manager(std::make_shared<MappingManager>()), m_path(path) {
  m_manager->Init(path);
  m_entire_file_size = static_cast<std::int64_t>(m_manager->Size());
  // Needs m_entire_file_size, from which it works back.
  m_last_bytes = ReadLastBytes();
  m_home = GetFullPath(path);
}

MappedFile::MappedFile(MappedFile& origin)
    : BlockInputFilter(origin),
      m_is_origin(false),
      m_manager(origin.m_manager),
      m_entire_file_size(origin.m_entire_file_size),
      m_path(origin.m_path) {}

MappedFile::~MappedFile() {
  if (m_is_origin) m_manager->Close();
}

bool MappedFile::IsAt(const UString& path) const {
  return m_manager->IsAt(path.ConvertToUtf8()) &&
         m_manager->Size() == static_cast<std::uint64_t>(m_entire_file_size);
}

bool MappedFile::WasAt(const UString& path) const {
  return !m_home.empty() && FollowLinks(GetFullPath(path)) == FollowLinks(m_home);
}

void MappedFile::SetFilePath(const UString& path) {
  m_path = path;
  // The name of a copy doesn't become the home, since the open file never lay there.
  m_home = IsAt(path) ? GetFullPath(path) : std::string();
}

std::vector<std::uint8_t> MappedFile::ReadLastBytes() const {
  constexpr std::uint64_t most = 1024;
  const auto size = static_cast<std::uint64_t>(m_entire_file_size);
  std::vector<std::uint8_t> bytes(std::min(size, most));
  // Of 5000 bytes this reads 1024 from offset 3976; a file of 300 is read whole. A file shortened
  // since then yields fewer bytes, so the comparison in IsIntact fails.
  bytes.resize(m_manager->GetBuffer(size - bytes.size(), bytes));
  return bytes;
}

bool MappedFile::IsIntact() const { return ReadLastBytes() == m_last_bytes; }

void MappedFile::Seek(std::int64_t offset, SeekOrigin origin) {
  const std::int64_t tmp_offset =
      SeekTarget(offset, origin, m_pos, static_cast<std::uint64_t>(m_entire_file_size));
  FLX_CHECK(tmp_offset >= 0 && tmp_offset <= m_entire_file_size, "File seek failed");
  MoveTo(static_cast<std::uint64_t>(tmp_offset));
}

std::unique_ptr<Filter> MappedFile::CreateInputIterator() {
  FLX_CHECK(CanSeek() && IsInputFilter(), "");
  return std::unique_ptr<Filter>(new MappedFile(*this));
}

std::uint64_t MappedFile::ReadBlock(std::uint64_t offset, std::span<std::uint8_t> buffer) {
  // Others may append to the file, which stays the one that was opened.
  const auto size = static_cast<std::uint64_t>(m_entire_file_size);
  // The inner minimum keeps the subtraction from wrapping when the offset lies past the size. With
  // a size of 5000, a block at 4096 gets at most 904 bytes.
  const std::uint64_t rest = size - std::min(offset, size);
  return m_manager->GetBuffer(offset, buffer.first(std::min<std::uint64_t>(rest, buffer.size())));
}

}  // namespace flx::Filters
