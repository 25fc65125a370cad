#pragma once
#include <string>
#include <vector>

#include "Common/Text/UString.h"
#include "Filters/IO/BlockInputFilter.h"

namespace flx::Filters {
class MappingManager;

// Reads a file that several threads share, each through an iterator of its own. The file isn't mapped into
// memory: a program that shortens a mapped file would crash its readers. Here it ends early.
class MappedFile : public BlockInputFilter {
public:
  explicit MappedFile(const UString& path);
  // Closes the file for the iterators too.
  ~MappedFile() override;

  const char* GetName() const override { return "MappedFile"; }
  const UString& GetFilePath() const override { return m_path; }
  // For a file that was moved while it is open, or that goes by the name of its copy.
  void SetFilePath(const UString& path);
  // Whether the path leads to the very file that is open here, and nobody changed its size.
  bool IsAt(const UString& path) const;
  // Whether the file lay there when it was opened or moved, whatever lies there now.
  bool WasAt(const UString& path) const;
  // Whether the file still has what it had when it was opened; what others appended doesn't matter. Looks at
  // the last bytes, which no program that writes a file anew leaves as they are.
  bool IsIntact() const;
  void Seek(std::int64_t offset, SeekOrigin origin) override;
  std::unique_ptr<Filter> CreateInputIterator() override;

protected:
  std::uint64_t ReadBlock(std::uint64_t offset, std::span<std::uint8_t> buffer) override;

private:
  MappedFile(MappedFile& origin);
  std::vector<std::uint8_t> ReadLastBytes() const;

  bool m_is_origin;
  std::shared_ptr<MappingManager> m_manager;
  std::int64_t m_entire_file_size;
  std::vector<std::uint8_t> m_last_bytes;
  UString m_path;
  // In full. Empty for a file that was never where its path leads.
  std::string m_home;
};

}  // namespace flx::Filters
