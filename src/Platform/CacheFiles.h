#pragma once
#include <cstdint>
#include <memory>
#include <string>

// For directories that the processes of one user share. Paths are UTF-8. Where a call fails, errno says why.
namespace flx::Platform {

// True only for a directory that is no link, belongs to this user and is closed to others.
bool IsPrivateDirectory(const std::string& path);
// Makes the last level of the path unless it exists, and tells whether it is private.
bool MakePrivateDirectory(const std::string& path);

// The bytes that this user can still write to the volume that holds the path. Throws when it can't tell.
std::uint64_t GetAvailableSpace(const std::string& path);

// Lets processes take turns. The lock ends with its holder, however that ends; the file's one byte stays, and
// can tell the next holder that work was left undone.
class LockFile {
public:
  // Makes the file if needed, for this user alone. Null when it can't.
  static std::unique_ptr<LockFile> Open(const std::string& path);
  LockFile(const LockFile&) = delete;
  LockFile& operator=(const LockFile&) = delete;
  ~LockFile();

  // Waits for its turn. Named for std::lock_guard.
  void lock();    // NOLINT(readability-identifier-naming)
  void unlock();  // NOLINT(readability-identifier-naming)

  bool IsMarked() const;
  void SetMarked(bool is_marked);

private:
  explicit LockFile(int descriptor) : m_descriptor(descriptor) {}

  int m_descriptor;
};

}  // namespace flx::Platform
