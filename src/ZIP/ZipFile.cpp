/*
 * Opens an archive for reading: Init finds the directory, reads its records into m_entries and
 * indexes them by name, leaving out those of directories. Lookups go through GetFileEntry, which
 * ignores a leading "/" and the case of ASCII letters. GetEntryStream then combines the
 * directory's record with the local header to place the data, and decodes them where they are
 * deflated.
 */
#include "ZIP/ZipFile.h"

#include <utility>

#include "Common/Exception.h"
#include "Common/Text/UString.h"
#include "Filters/Codecs/Flate.h"
#include "Filters/FilterReader.h"
#include "Filters/IO/StdFile.h"
#include "ZIP/CentralDirectory.h"
#include "ZIP/EntryData.h"
#include "ZIP/FileEntry.h"

namespace flx::Filters::zip {
namespace {

constexpr std::uint32_t s_stored = 0;
constexpr std::uint32_t s_deflated = 8;

// Entry names are kept in lower case, so "/Word/Document.xml" has to become "word/document.xml" to
// match.
std::string LookupName(std::string_view name) {
  if (!name.empty() && name.front() == '/') name.remove_prefix(1);
  return ToLowerName(name);
}

}  // namespace

ZipFile::ZipFile(const std::string& utf8_path) {
  Init(std::make_unique<StdFile>(UString(utf8_path, UString::e_utf8), StdFile::e_read_mode));
}

ZipFile::ZipFile(std::unique_ptr<Filter> archive) { Init(std::move(archive)); }

ZipFile::~ZipFile() = default;

void ZipFile::Init(std::unique_ptr<Filter> archive) {
  mp_archive = std::move(archive);
  const CentralDirectory directory = FindCentralDirectory(*mp_archive);
  m_directory_offset = directory.offset;
  m_is_zip64 = directory.is_zip64;

  FilterReader reader(*mp_archive);
  reader.Seek(static_cast<std::int64_t>(directory.offset), Filter::e_begin);
  for (std::uint64_t i = 0; i < directory.entry_count; ++i) {
    // Built even for a directory's record, since that moves the reader on to the next one.
    auto entry = std::make_unique<CentralDirectoryStructure>(reader);
    if (entry->IsDirectory()) continue;
    // Has to come before the move, which empties entry. The plain pointer stays valid, as the
    // object itself doesn't move.
    m_entries_by_name.emplace(entry->getFileName(), entry.get());
    m_entries.push_back(std::move(entry));
  }
  reader.ConsumeWindow();
}

std::unique_ptr<Filter> ZipFile::GetEntryStream(const FileEntry& entry) {
  const std::uint64_t offset = entry.getLocalHeaderOffset();
  FilterReader reader(*mp_archive);
  reader.Seek(static_cast<std::int64_t>(offset), Filter::e_begin);
  // The lengths of name and extra field differ from those in the directory.
  const LocalFileHeader header(reader);
  // Reading the header has moved the reader past it, so this is where the data start.
  const std::uint64_t data_offset = reader.Tell();

  const std::uint32_t method = header.getCompressionMethod();
  if (header.IsEncrypted() || (method != s_stored && method != s_deflated)) {
    FLX_CHECK(false, "Unsupported compression format");
  }
  // The compressed size comes from the directory, because a local header may hold 0 when its
  // writer learned the size too late.
  auto data =
      std::make_unique<EntryData>(mp_archive->CreateInputIterator(), data_offset, entry.getCompressedSize());
  if (method == s_stored) return data;
  return std::make_unique<FlateDecode>(std::move(data), true);
}

std::unique_ptr<Filter> ZipFile::GetEntryStreamByName(std::string_view name) {
  const FileEntry* const entry = GetFileEntry(name);
  return entry ? GetEntryStream(*entry) : nullptr;
}

const FileEntry* ZipFile::GetFileEntry(std::string_view name) const {
  const auto found = m_entries_by_name.find(LookupName(name));
  return found == m_entries_by_name.end() ? nullptr : found->second;
}

bool ZipFile::HasEntry(std::string_view name) const { return GetFileEntry(name) != nullptr; }

}  // namespace flx::Filters::zip
