#include "Platform/File.h"

#include <cerrno>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string_view>
#include <system_error>
#include <vector>

#include <fcntl.h>
#include <linux/limits.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/xattr.h>
#include <unistd.h>

#include "Common/Exception.h"
#include "Platform/Random.h"

namespace flx::Platform {

namespace {

bool IsSame(const struct stat& a, const struct stat& b) {
  return a.st_dev == b.st_dev && a.st_ino == b.st_ino;
}

// The system would take what comes before the zero for the path of another file.
bool HasNul(const std::string& path) {
  if (path.find('\0') == std::string::npos) return false;
  errno = EINVAL;
  return true;
}

std::string Folder(const std::string& path) {
  const std::size_t slash = path.rfind('/');
  return slash == std::string::npos ? "./" : path.substr(0, slash + 1);
}

// Where links lead, also when the last of them leads to a file that doesn't exist yet.
std::string ResolveLinks(std::string path) {
  for (int links = 0; links < 40; ++links) {
    char target[PATH_MAX];
    const ssize_t size = readlink(path.c_str(), target, sizeof target);
    if (size <= 0) break;
    const std::string name(target, static_cast<std::size_t>(size));
    path = name[0] == '/' ? name : Folder(path).append(name);
  }
  return path;
}

// Others can't guess the name, and the file of a crashed save is recognised by its start.
std::string NameBeside(const std::string& path) {
  std::uint8_t random[8];
  FillRandom(random);
  std::string name = Folder(path) + ".flx-";
  for (const std::uint8_t byte : random) {
    name += "0123456789abcdef"[byte >> 4];
    name += "0123456789abcdef"[byte & 15];
  }
  return name;
}

// False when the access control list can't be carried over: without it, the permissions that are its mask
// would go to the owning group. Others are kept where the system allows.
bool CopyExtendedAttributes(const std::string& path, int descriptor) {
  constexpr const char* access_list = "system.posix_acl_access";
  // What the folder handed down to the new file.
  fremovexattr(descriptor, access_list);
  if (listxattr(path.c_str(), nullptr, 0) == 0) return true;
  std::vector<char> names(XATTR_LIST_MAX), value(XATTR_SIZE_MAX);
  const ssize_t names_size = listxattr(path.c_str(), names.data(), names.size());
  for (ssize_t i = 0; i < names_size; i += static_cast<ssize_t>(std::strlen(&names[i])) + 1) {
    const std::string_view name = &names[i];
    // These vouch for the old contents.
    if (name == "security.capability" || name == "security.ima" || name == "security.evm") continue;
    const ssize_t size = getxattr(path.c_str(), name.data(), value.data(), value.size());
    const bool is_copied =
        size >= 0 && fsetxattr(descriptor, name.data(), value.data(), static_cast<std::size_t>(size), 0) == 0;
    if (!is_copied && name == access_list) return false;
  }
  return true;
}

bool CopyContents(const File& source, const File& destination) {
  std::vector<std::uint8_t> buffer(1 << 18);
  std::uint64_t offset = 0;
  for (;;) {
    const std::int64_t count = source.ReadAt(offset, buffer);
    if (count <= 0) return count == 0 && destination.Sync();
    const auto size = static_cast<std::size_t>(count);
    if (destination.WriteAt(offset, {buffer.data(), size}) != size) return false;
    offset += size;
  }
}

// Errors that stand in the way of a new file but not of writing to the old one. A file that is mounted by
// itself, as into a container, is busy.
bool MayWriteInPlace(int error) {
  return error == EACCES || error == EPERM || error == EROFS || error == EBUSY || error == EXDEV;
}

bool ReplaceWithCopy(const File& source, const std::string& destination) {
  const std::unique_ptr<FileReplacement> replacement = FileReplacement::Create(destination);
  if (!replacement) return false;
  const std::unique_ptr<File> file = File::Open(replacement->GetPath(), File::e_update);
  return file && CopyContents(source, *file) && replacement->Commit();
}

// The old contents go only once there is room for the new ones.
bool OverwriteWithCopy(const File& source, const std::string& destination) {
  std::unique_ptr<File> file = File::Open(destination, File::e_update);
  if (!file) file = File::Open(destination, File::e_write);
  if (!file) return false;
  const std::uint64_t size = source.Size();
  if (!file->Reserve(size)) return false;
  if (file->Size() > size && !file->Truncate(size)) return false;
  return CopyContents(source, *file);
}

}  // namespace

std::unique_ptr<File> File::Open(const std::string& path, Mode mode) {
  // Not to block: opening a pipe would wait for somebody to write to it.
  constexpr int flags[] = {O_RDONLY | O_NONBLOCK,
                           O_RDWR | O_CREAT | O_TRUNC,
                           O_RDWR | O_CREAT | O_APPEND,
                           O_RDWR,
                           O_RDWR | O_CREAT | O_EXCL | O_NOFOLLOW,
                           O_RDWR | O_CREAT | O_EXCL | O_NOFOLLOW};
  if (HasNul(path)) return nullptr;
  struct stat status;
  const bool is_pipe = mode != e_read && stat(path.c_str(), &status) == 0 && S_ISFIFO(status.st_mode);
  // With read access, too, a pipe would never notice that its readers are gone, and wait for them.
  const int access = is_pipe ? O_WRONLY : flags[mode];
  const int descriptor = open(path.c_str(), access | O_CLOEXEC, mode == e_private ? 0600 : 0666);
  if (descriptor < 0) return nullptr;
  std::unique_ptr<File> file(new File(descriptor));
  if (fstat(descriptor, &status) == 0 && S_ISDIR(status.st_mode)) {
    file.reset();
    errno = EISDIR;
  }
  return file;
}

File::~File() { close(m_descriptor); }

std::int64_t File::ReadAt(std::uint64_t offset, std::span<std::uint8_t> buffer) const {
  std::size_t done = 0;
  while (done < buffer.size()) {
    const ssize_t count =
        pread(m_descriptor, buffer.data() + done, buffer.size() - done, static_cast<off_t>(offset + done));
    if (count < 0 && errno == EINTR) continue;
    if (count < 0 && done == 0) return -1;
    if (count <= 0) break;
    done += static_cast<std::size_t>(count);
  }
  return static_cast<std::int64_t>(done);
}

std::uint64_t File::WriteAt(std::uint64_t offset, std::span<const std::uint8_t> bytes) const {
  std::size_t done = 0;
  while (done < bytes.size()) {
    const std::uint8_t* const rest = bytes.data() + done;
    ssize_t count = pwrite(m_descriptor, rest, bytes.size() - done, static_cast<off_t>(offset + done));
    // Pipes and terminals have no positions.
    if (count < 0 && errno == ESPIPE) count = write(m_descriptor, rest, bytes.size() - done);
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) break;
    done += static_cast<std::size_t>(count);
  }
  return done;
}

std::uint64_t File::GetFreeSpace() const {
  struct statvfs disk;
  return fstatvfs(m_descriptor, &disk) == 0 ? std::uint64_t{disk.f_bavail} * disk.f_frsize : 0;
}

void* File::Map(std::uint64_t size) const {
  void* const address = mmap(nullptr, size, PROT_READ, MAP_SHARED, m_descriptor, 0);
  return address == MAP_FAILED ? nullptr : address;
}

void* File::MapWritable(std::uint64_t offset, std::uint64_t size) const {
  void* const address =
      mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, m_descriptor, static_cast<off_t>(offset));
  return address == MAP_FAILED ? nullptr : address;
}

std::uint64_t File::Size() const {
  // Unlike fstat, this also works for disks.
  const off_t size = lseek(m_descriptor, 0, SEEK_END);
  return size < 0 ? 0 : static_cast<std::uint64_t>(size);
}

bool File::Truncate(std::uint64_t size) const {
  return ftruncate(m_descriptor, static_cast<off_t>(size)) == 0;
}

bool File::Reserve(std::uint64_t size) const {
  const std::uint64_t old_size = Size();
  if (size <= old_size) return true;
  const int error = posix_fallocate(m_descriptor, 0, static_cast<off_t>(size));
  // Devices and some file systems can't tell.
  if (error != ENOSPC && error != EDQUOT && error != EFBIG) return true;
  Truncate(old_size);
  errno = error;
  return false;
}

bool File::Sync() const {
  // Some files, such as devices, have nothing to sync.
  return fsync(m_descriptor) == 0 || errno == EINVAL || errno == ENOSYS || errno == ENOTSUP;
}

void File::LockShared() const {
  while (flock(m_descriptor, LOCK_SH) != 0 && errno == EINTR) continue;
}

bool File::TryLockExclusive() const { return flock(m_descriptor, LOCK_EX | LOCK_NB) == 0; }

bool File::IsAt(const std::string& path) const {
  struct stat here, there;
  return fstat(m_descriptor, &here) == 0 && stat(path.c_str(), &there) == 0 && IsSame(here, there);
}

bool IsSameFile(const std::string& path1, const std::string& path2) {
  struct stat status1, status2;
  return stat(path1.c_str(), &status1) == 0 && stat(path2.c_str(), &status2) == 0 && IsSame(status1, status2);
}

std::unique_ptr<FileReplacement> FileReplacement::Create(const std::string& path) {
  if (HasNul(path)) return nullptr;
  std::unique_ptr<FileReplacement> replacement(new FileReplacement);
  replacement->m_path = ResolveLinks(path);
  struct stat old;
  const bool is_new = stat(replacement->m_path.c_str(), &old) != 0;
  if (!is_new) {
    // Renaming over a file would get round its write protection.
    if (faccessat(AT_FDCWD, replacement->m_path.c_str(), W_OK, AT_EACCESS) != 0) return nullptr;
    if (!S_ISREG(old.st_mode)) {
      errno = S_ISDIR(old.st_mode) ? EISDIR : EPERM;
      return nullptr;
    }
  }
  // Private until it has the old version's permissions; a file without an old version gets the usual ones.
  const int unnamed =
      open(Folder(replacement->m_path).c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, is_new ? 0666 : 0600);
  if (unnamed >= 0) {
    replacement->mp_unnamed.reset(new File(unnamed));
    replacement->m_new_path = "/proc/self/fd/" + std::to_string(unnamed);
    if (replacement->mp_unnamed->IsAt(replacement->m_new_path)) return replacement;
    replacement->mp_unnamed.reset();
    replacement->m_new_path.clear();
  }
  const std::string new_path = NameBeside(replacement->m_path);
  if (is_new) {
    const int descriptor = open(new_path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
    if (descriptor < 0) return nullptr;
    close(descriptor);
  } else if (!File::Open(new_path, File::e_private)) {
    return nullptr;
  }
  replacement->m_new_path = new_path;
  return replacement;
}

std::unique_ptr<FileReplacement> FileReplacement::CreateOrCopy(const std::string& path) {
  std::unique_ptr<FileReplacement> replacement = Create(path);
  if (replacement || !MayWriteInPlace(errno)) return replacement;
  std::error_code error;
  if (!std::filesystem::is_regular_file(path, error) || !File::Open(path, File::e_update)) return nullptr;
  const std::string new_path = NameBeside(std::filesystem::temp_directory_path(error).string() + "/");
  if (!File::Open(new_path, File::e_private)) return nullptr;
  replacement.reset(new FileReplacement);
  replacement->m_path = path;
  replacement->m_new_path = new_path;
  replacement->m_is_copied = true;
  return replacement;
}

FileReplacement::~FileReplacement() {
  if (!m_new_path.empty() && !mp_unnamed) unlink(m_new_path.c_str());
}

bool FileReplacement::Commit() {
  if (m_is_copied) {
    const std::unique_ptr<File> source = File::Open(m_new_path, File::e_read);
    return source && OverwriteWithCopy(*source, m_path);
  }
  const std::unique_ptr<File> file = File::Open(m_new_path, File::e_update);
  if (!file || !file->Sync()) return false;
  struct stat old;
  if (stat(m_path.c_str(), &old) == 0) {
    // Only the superuser can give files away; for others the group may still work.
    [[maybe_unused]] const bool kept_group =
        fchown(file->m_descriptor, old.st_uid, old.st_gid) == 0 ||
        fchown(file->m_descriptor, static_cast<uid_t>(-1), old.st_gid) == 0;
    if (!CopyExtendedAttributes(m_path, file->m_descriptor)) {
      errno = EPERM;
      return false;
    }
    if (fchmod(file->m_descriptor, old.st_mode & 0777) != 0) return false;
  }
  if (mp_unnamed) {
    // Only what has a name can take another file's place.
    const std::string name = NameBeside(m_path);
    if (linkat(AT_FDCWD, m_new_path.c_str(), AT_FDCWD, name.c_str(), AT_SYMLINK_FOLLOW) != 0) return false;
    m_new_path = name;
    mp_unnamed.reset();
  }
  if (rename(m_new_path.c_str(), m_path.c_str()) != 0) return false;
  m_new_path.clear();
  // The rename itself survives a power cut once the folder is on the disk.
  const int folder = open(Folder(m_path).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (folder >= 0) {
    fsync(folder);
    close(folder);
  }
  return true;
}

void CopyFile(const std::string& source, const std::string& destination) {
  const std::unique_ptr<File> file = File::Open(source, File::e_read);
  if (file && file->IsAt(destination)) return;
  // Pipes and devices take the bytes as they come.
  std::error_code error;
  if (file && std::filesystem::is_other(destination, error)) {
    const std::unique_ptr<File> output = File::Open(destination, File::e_write);
    if (output && CopyContents(*file, *output)) return;
    errno = errno == EACCES ? EIO : errno;
  }
  if (file && ReplaceWithCopy(*file, destination)) return;
  if (file && MayWriteInPlace(errno) && OverwriteWithCopy(*file, destination)) return;
  const std::string reason = std::generic_category().message(errno);
  FLX_CHECK(false, reason + ": \"" + source + "\", \"" + destination + "\"");
}

}  // namespace flx::Platform
