#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <string>

// Files by their UTF-8 paths. Where a call fails, errno says why.
namespace flx::Platform {

// An open file without a position of its own, so that threads can share it.
class File {
public:
  enum Mode : int {
    e_read = 0,
    e_write = 1,    // creates the file or empties it
    e_append = 2,   // creates it if needed; all bytes go to its end
    e_update = 3,   // the file must exist
    e_private = 4,  // the file must not exist, and nobody else can open it
    e_new = 5,      // the file must not exist
  };
  // Null when it can't be opened. A folder can't.
  static std::unique_ptr<File> Open(const std::string& path, Mode mode);
  File(const File&) = delete;
  File& operator=(const File&) = delete;
  ~File();

  // The number of bytes read, which is smaller than the buffer only at the end of the file; -1 when reading
  // fails.
  std::int64_t ReadAt(std::uint64_t offset, std::span<std::uint8_t> buffer) const;
  // The number of bytes written, which is smaller when writing fails.
  std::uint64_t WriteAt(std::uint64_t offset, std::span<const std::uint8_t> bytes) const;
  std::uint64_t Size() const;
  // Cuts off what lies behind that many bytes.
  bool Truncate(std::uint64_t size) const;
  // Makes the file at least that long. False when the disk is too full, and then nothing changes.
  bool Reserve(std::uint64_t size) const;
  // Waits until the contents are on the disk.
  bool Sync() const;
  // What this user may still write to the file's disk.
  std::uint64_t GetFreeSpace() const;
  // The first bytes as read-only memory, which shows later writes. Null when refused. UnmapMemory ends it.
  void* Map(std::uint64_t size) const;
  // The same for reading and writing, from the start of a page. The bytes must have been reserved.
  void* MapWritable(std::uint64_t offset, std::uint64_t size) const;

  // Locks hold between processes and between two openings of a file; they end with the File. A shared one
  // waits for its turn.
  void LockShared() const;
  bool TryLockExclusive() const;
  // Whether the path still leads to this file.
  bool IsAt(const std::string& path) const;

private:
  friend class FileReplacement;
  explicit File(int descriptor) : m_descriptor(descriptor) {}

  int m_descriptor;
};

// Whether both paths lead to the same existing file.
bool IsSameFile(const std::string& path1, const std::string& path2);

// The new version of a file, written beside it and put into its place in one step: a full disk or a crash
// leaves the old version whole.
class FileReplacement {
public:
  // Follows links. Null for what can only be written in place: devices, and files in protected folders.
  static std::unique_ptr<FileReplacement> Create(const std::string& path);
  // Null only for devices and for what can't be written at all. Where the folder is protected, the new
  // version is written in the temporary folder of the system, and Commit copies it over the old one.
  static std::unique_ptr<FileReplacement> CreateOrCopy(const std::string& path);
  FileReplacement(const FileReplacement&) = delete;
  FileReplacement& operator=(const FileReplacement&) = delete;
  // Drops the new version unless it was committed.
  ~FileReplacement();

  // Where to write the new version. The file exists and is empty.
  const std::string& GetPath() const { return m_new_path; }
  // The new version takes over the permissions and, where possible, the owner and the extended attributes of
  // the old one.
  bool Commit();

private:
  FileReplacement() = default;

  std::string m_path;
  std::string m_new_path;
  // The new version, where the system can keep it without a name until it is complete. A crash leaves nothing
  // behind then.
  std::unique_ptr<File> mp_unnamed;
  bool m_is_copied = false;
};

// Replaces the destination with a copy of the source; writes in place only where nothing else is possible.
// Throws with the system's reason.
void CopyFile(const std::string& source, const std::string& destination);

}  // namespace flx::Platform
