#pragma once
#include <cstdint>
#include <memory>
#include <span>

#include "Common/Text/UString.h"
#include "Filters/Filter.h"

namespace flx::Filters {
class MappedFile;
}
namespace flx::Platform {
class File;
}

namespace flx::SDF {

// Appends to a PDF file in one step. Until Commit its readers find the file as it was, also after a crash:
// behind the new bytes stands an end that leads to the old cross-reference data.
class FileUpdate final : public Filters::BufFilter {
public:
  // The offset is the one that "startxref" gives now.
  FileUpdate(const UString& path, std::uint64_t xref_offset);
  // Takes the new bytes away again unless they were committed.
  ~FileUpdate() override;

  // Everything must be flushed. Returns the finished file.
  std::unique_ptr<Filters::MappedFile> Commit();

  const char* GetName() const override { return "FileUpdate"; }
  std::uint64_t Tell() const override;
  std::uint64_t Process() override;
  void Flush() override;

private:
  void WriteAt(std::uint64_t offset, std::span<const std::uint8_t> bytes);

  const UString m_path;
  const std::uint64_t m_xref_offset;
  const std::unique_ptr<Platform::File> mp_file;
  const std::uint64_t m_old_size;
  // Where the buffer goes.
  std::uint64_t m_position;
  // Where the old end stands meanwhile; 0 while nothing is written.
  std::uint64_t m_old_end = 0;
  std::uint64_t m_written_end = 0;
  bool m_is_committed = false;
};

}  // namespace flx::SDF
