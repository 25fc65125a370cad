#pragma once
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "Common/Text/UString.h"

namespace flx::Filters {
class MappedFile;
class StdFile;
}  // namespace flx::Filters
namespace flx::Platform {
class File;
}

namespace flx::SDF {

// A file in the temporary folder, which only this user can read. It is made when first opened, and deleted
// with this object.
class TempFile {
public:
  TempFile();
  TempFile(const TempFile&) = delete;
  TempFile& operator=(const TempFile&) = delete;
  ~TempFile();

  // False while there is no folder for it, so that opening would throw.
  bool HasFolder() const;
  // Makes the path once, and returns it. Others may create the file there before it is opened here.
  const UString& CreateName();
  void OpenTempFile();
  // Writes from the file's start, unless it seeks first.
  std::unique_ptr<Filters::StdFile> OpenStdFile();
  std::unique_ptr<Filters::MappedFile> OpenMappedFile();
  // Closes and deletes the file. False when it can't be deleted.
  bool Remove();

  // Puts a copy into the destination's place in one step. GetErrorMessage tells why it failed.
  bool CopyTo(const UString& destination);
  const UString& GetErrorMessage() const { return m_error; }
  // Leaves the file to the user unless Remove is called, under a name that no clean-up touches. Returns its
  // path.
  UString Keep();

  // Where the files are made. There is none until it is set, and asking for it throws then.
  static void SetFolder(const UString& path);
  static bool IsFolderSet();
  static UString GetFolder();
  // Removes what crashed processes left in the temporary folder: files and directories of the kit's names,
  // prefix-number-number-anything, that nobody holds open.
  static void RemoveStaleFiles();

private:
  std::shared_ptr<Platform::File> m_stream;  // Locked, so that no clean-up takes the file away.
  UString m_path;
  std::uint32_t m_process_id = 0;  // Who made the path.
  bool m_is_kept = false;
  UString m_error;
};

// A directory in the temporary folder, which only this user can enter. It goes with this object, or after a
// crash with the next RemoveStaleFiles. Safe to call from any thread.
class TempDirectory {
public:
  explicit TempDirectory(std::string prefix);
  TempDirectory(const TempDirectory&) = delete;
  TempDirectory& operator=(const TempDirectory&) = delete;
  ~TempDirectory();

  // Makes it on the first call. False when that failed, or there was no temporary folder.
  bool Create();
  // In UTF-8, once it is made.
  const std::string& GetPath() const { return m_path; }
  void RemoveFile(const std::string& name) const;

private:
  const std::string m_prefix;
  std::once_flag m_creation;
  std::string m_path;
  std::uint32_t m_process_id = 0;            // Who made it.
  std::unique_ptr<Platform::File> mp_guard;  // Locked, so that no clean-up takes the directory away.
};

}  // namespace flx::SDF
