#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "ZIP/AbstractPackage.h"

namespace flx::Filters::zip {
class CentralDirectoryStructure;

// Reads a ZIP archive. Its directory is read at once, its files when asked for; their checksums aren't
// verified. Use it from one thread at a time.
class ZipFile final : public AbstractPackage {
public:
  explicit ZipFile(const std::string& utf8_path);
  // The archive must be seekable and create input iterators.
  explicit ZipFile(std::unique_ptr<Filter> archive);
  ~ZipFile() override;

  std::unique_ptr<Filter> GetEntryStream(const FileEntry& entry) override;
  std::unique_ptr<Filter> GetEntryStreamByName(std::string_view name) override;
  const FileEntry* GetFileEntry(std::string_view name) const override;
  bool HasEntry(std::string_view name) const override;

  // All files, without folders, in the archive's order.
  const std::vector<std::unique_ptr<CentralDirectoryStructure>>& GetEntries() const { return m_entries; }
  // Where the directory begins, and so the last file ends.
  std::uint64_t GetDirectoryOffset() const { return m_directory_offset; }
  bool IsZip64() const { return m_is_zip64; }

private:
  void Init(std::unique_ptr<Filter> archive);

  std::unique_ptr<Filter> mp_archive;
  std::vector<std::unique_ptr<CentralDirectoryStructure>> m_entries;
  std::map<std::string, const FileEntry*> m_entries_by_name;
  std::uint64_t m_directory_offset = 0;
  bool m_is_zip64 = false;
};

}  // namespace flx::Filters::zip
