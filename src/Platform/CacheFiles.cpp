/*
 * Checks and makes directories closed to others, measures free space, and lets processes take
 * turns through flock on a file. A LockFile owns one descriptor, which the lock and the mark
 * share. The mark is the byte at offset 0; nothing here ties it to the lock, so it is stable only
 * between lock and unlock.
 */
#include "Platform/CacheFiles.h"

#include <cerrno>
#include <system_error>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include "Common/Exception.h"

namespace flx::Platform {

bool IsPrivateDirectory(const std::string& path) {
  struct stat status;
  if (lstat(path.c_str(), &status) != 0) return false;
  // Mode 0750 & 077 leaves 050, so group access alone is enough to refuse.
  if (S_ISDIR(status.st_mode) && status.st_uid == geteuid() && (status.st_mode & 077) == 0) return true;
  errno = EACCES;
  return false;
}

bool MakePrivateDirectory(const std::string& path) {
  // What exists already may be a file, a link or another user's directory.
  return (mkdir(path.c_str(), 0700) == 0 || errno == EEXIST) && IsPrivateDirectory(path);
}

std::uint64_t GetAvailableSpace(const std::string& path) {
  struct statvfs volume;
  FLX_CHECK(statvfs(path.c_str(), &volume) == 0, std::generic_category().message(errno));
  return std::uint64_t{volume.f_bavail} * volume.f_frsize;
}

std::unique_ptr<LockFile> LockFile::Open(const std::string& path) {
  // Without O_CLOEXEC, a program started meanwhile could inherit the descriptor and keep the lock
  // held.
  const int descriptor = open(path.c_str(), O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600);
  if (descriptor < 0) return nullptr;
  std::unique_ptr<LockFile> file(new LockFile(descriptor));
  // A new file gets a zero, and with it the room that marking needs when the disk is full later.
  if (const int error = posix_fallocate(descriptor, 0, 1)) {
    file.reset();
    // Set last, since posix_fallocate only returns its error and closing may change errno.
    errno = error;
  }
  return file;
}

LockFile::~LockFile() { close(m_descriptor); }

void LockFile::lock() {
  while (flock(m_descriptor, LOCK_EX) != 0 && errno == EINTR) continue;
}

void LockFile::unlock() { flock(m_descriptor, LOCK_UN); }

bool LockFile::IsMarked() const {
  std::uint8_t mark = 0;
  // An empty file or a failed read counts as unmarked.
  return pread(m_descriptor, &mark, 1, 0) == 1 && mark != 0;
}

void LockFile::SetMarked(bool is_marked) {
  const std::uint8_t mark = is_marked;
  [[maybe_unused]] const ssize_t count = pwrite(m_descriptor, &mark, 1, 0);
}

}  // namespace flx::Platform
