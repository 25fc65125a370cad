#pragma once
#include <string>
#include <vector>

#include "Common/Text/UString.h"
#include "Filters/IO/BlockInputFilter.h"

namespace flx::Platform {
class File;
}

namespace flx::Filters {

// Reads or writes a file. Readers of one file share only what is open, so each can have its own thread.
class StdFile : public BlockInputFilter {
public:
  enum Mode : int {
    e_read_mode = 0,
    e_write_mode = 1,   // creates or empties the file
    e_append_mode = 2,  // all bytes go to its end, also after a Seek
    e_update_mode = 3,  // writes to an existing file
  };

  // The buffer size is the least that is collected before a write.
  StdFile(const UString& path, Mode mode, std::uint64_t buf_size = 1024);
  // Writes to a file that is open already, from its start and without a path.
  explicit StdFile(std::shared_ptr<Platform::File> file, std::uint64_t buf_size = 1024);
  // Writes what is left, but can't report a failure: Flush first.
  ~StdFile() override;

  // Opens the file in this filter's mode.
  void InitW(const UString& path);

  const char* GetName() const override { return "StdFile"; }
  // The full path.
  const UString& GetFilePath() const override { return m_path; }
  std::uint64_t SetStreamLength(std::uint64_t length) override;
  void Flush() override;
  void Seek(std::int64_t offset, SeekOrigin origin) override;
  // The iterator starts at this filter's position and has its limit.
  std::unique_ptr<Filter> CreateInputIterator() override;
  std::uint64_t Process() override;
  void ResetBuffer() override;

  // Reads a whole file. Leaves the bytes alone when there is no such file; no bytes when it can't be read or
  // has 4 GiB or more.
  static void FileIntoBuffer(const UString& path, std::vector<std::uint8_t>& bytes);
  static void FileIntoBuffer(const std::string& utf8_path, std::vector<std::uint8_t>& bytes);
  // Whether both paths lead to the same existing file, or both are empty.
  static bool Equivalent(const UString& path1, const UString& path2);

protected:
  std::uint64_t ReadBlock(std::uint64_t offset, std::span<std::uint8_t> buffer) override;

private:
  StdFile(StdFile& origin);

  void StartOutput(std::uint64_t buf_size);
  std::uint64_t DataRead(std::uint64_t offset, std::span<std::uint8_t> buffer);
  void DataWrite();

  std::shared_ptr<Platform::File> m_stream;
  Mode m_mode;
  bool m_write_failed = false;
  UString m_path;
};

// The size of all data; keeps the position.
std::int64_t SeekableFilterLength(Filter& filter);

}  // namespace flx::Filters
