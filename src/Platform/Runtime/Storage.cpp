/*
 * Turns paths into file and folder objects for apps, and carries out the reads and writes of the
 * streams opened from them. A folder hands out files, and a file hands out a FileStream over a
 * newly opened File. The objects hold only an absolute path, so the disk is first touched when a
 * file is opened. Failures of the system leave as an Exception by way of errno.
 */
#include <folivex/Runtime/Storage.h>

#include <cerrno>
#include <filesystem>
#include <limits>
#include <system_error>

#include "Platform/Runtime/FileStream.h"
#include "Platform/TempFolder.h"

namespace folivex::Internal {

namespace {

// Takes the error by value, so errno is read before the text is put together, which may change it.
// Codes without a case, such as EFBIG, become E_FAIL.
[[noreturn]] void ThrowFileError(int error, const std::string& path) {
  constexpr HResult not_found = 0x80070002, disk_full = 0x80070070;
  HResult result = E_FAIL;
  // ENOTDIR also means that nothing is there: a part in the middle of the path is a file.
  if (error == ENOENT || error == ENOTDIR) {
    result = not_found;
  } else if (error == EACCES || error == EPERM || error == EROFS) {
    result = E_ACCESSDENIED;
  } else if (error == ENOSPC || error == EDQUOT) {
    result = disk_full;
  }
  throw Exception(result, path + ": " + std::generic_category().message(error));
}

// Offsets are unsigned here but signed in the system, so larger ones are stopped before they could
// turn negative.
constexpr std::uint64_t s_largest_offset = std::numeric_limits<std::int64_t>::max();

// The system's file names are bytes, and those of apps UTF-16.
std::string MakeAbsolute(const std::string& path) {
  if (path.empty()) throw Exception(E_INVALIDARG, "The path is empty");
  std::error_code error;
  // Fixes the current folder at this moment: a later change of it doesn't move the object.
  const std::filesystem::path absolute = std::filesystem::absolute(path, error);
  if (error) ThrowFileError(error.value(), path);
  return absolute.string();
}

class StorageFileImpl final : public StorageFile, private LiveObject {
public:
  explicit StorageFileImpl(const std::string& path) : m_path(MakeAbsolute(path)) {}

  String GetPath() override { return m_path; }
  // For "/tmp/a.pdf" the last slash is at 4, so the name starts at 5.
  String GetName() override { return m_path.substr(m_path.rfind('/') + 1); }
  Ref<IRandomAccessStream> Open(FileAccessMode mode) override {
    using flx::Platform::File;
    const bool can_write = mode != FileAccessMode::e_read;
    std::unique_ptr<File> file = File::Open(m_path, can_write ? File::e_update : File::e_read);
    // Only a missing file is made; other errors, such as a denied access, go on to the throw below
    // with errno untouched.
    if (!file && can_write && errno == ENOENT) {
      file = File::Open(m_path, File::e_new);
      // Somebody else was faster.
      if (!file && errno == EEXIST) file = File::Open(m_path, File::e_update);
    }
    if (!file) ThrowFileError(errno, m_path);
    return Make<FileStream>(std::move(file), m_path, can_write);
  }

private:
  const std::string m_path;
};

struct StorageFileStatics final : StorageFile::Statics {
  Ref<StorageFile> New(const String& path) override { return Make<StorageFileImpl>(path.ToUtf8()); }
};
Registration<StorageFileStatics> storage_file_registration;

class StorageFolderImpl final : public StorageFolder, private LiveObject {
public:
  explicit StorageFolderImpl(const std::string& path) : m_path(MakeAbsolute(path)) {}

  String GetPath() override { return m_path; }
  Ref<StorageFile> GetFile(const String& name) override {
    const std::string file_name = name.ToUtf8();
    // A name from elsewhere must not lead out of the folder.
    if (file_name.empty() || file_name == "." || file_name == ".." ||
        file_name.find('/') != std::string::npos)
      throw Exception(E_INVALIDARG, "Not the name of a file: " + file_name);
    return Make<StorageFileImpl>(m_path + "/" + file_name);
  }

private:
  const std::string m_path;
};

struct StorageFolderStatics final : StorageFolder::Statics {
  Ref<StorageFolder> New(const String& path) override { return Make<StorageFolderImpl>(path.ToUtf8()); }
  Ref<StorageFolder> GetTemporary() override {
    return Make<StorageFolderImpl>(flx::Platform::GetTempFolder());
  }
};
Registration<StorageFolderStatics> storage_folder_registration;

}  // namespace

std::size_t FileStream::ReadAt(std::uint64_t offset, std::span<std::uint8_t> buffer) {
  // Nothing can lie there, so it reads as the end.
  if (offset > s_largest_offset) return 0;
  const std::int64_t count = mp_file->ReadAt(offset, buffer);
  if (count < 0) ThrowFileError(errno, m_path);
  return static_cast<std::size_t>(count);
}

void FileStream::WriteAt(std::uint64_t offset, std::span<const std::uint8_t> bytes) {
  if (!m_can_write) return RandomAccessStream::WriteAt(offset, bytes);
  // Subtracts instead of adding, since offset plus size could wrap around and pass. With 20 bytes,
  // the last valid offset is the limit minus 20.
  if (offset > s_largest_offset - bytes.size()) ThrowFileError(EFBIG, m_path);
  if (mp_file->WriteAt(offset, bytes) != bytes.size()) ThrowFileError(errno, m_path);
}

void FileStream::SetSize(std::uint64_t size) {
  if (!m_can_write) return RandomAccessStream::SetSize(size);
  if (size > s_largest_offset) ThrowFileError(EFBIG, m_path);
  if (!mp_file->Truncate(size)) ThrowFileError(errno, m_path);
}

void FileStream::Flush() {
  // A read-only stream has nothing to sync, so this succeeds where writing throws.
  if (m_can_write && !mp_file->Sync()) ThrowFileError(errno, m_path);
}

}  // namespace folivex::Internal
