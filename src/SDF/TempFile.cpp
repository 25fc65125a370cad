#include "SDF/TempFile.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <filesystem>
#include <mutex>
#include <string>

#include "Common/Exception.h"
#include "Common/ProcessTag.h"
#include "Filters/IO/MappedFile.h"
#include "Filters/IO/StdFile.h"
#include "Platform/CacheFiles.h"
#include "Platform/File.h"
#include "Platform/Random.h"

namespace flx::SDF {

namespace fs = std::filesystem;

namespace {

UString s_folder;
std::mutex s_folder_mutex;

// A random UUID (version 4).
std::string MakeUuid() {
  std::uint8_t bytes[16];
  Platform::FillRandom(bytes);
  bytes[6] = (bytes[6] & 0x0F) | 0x40;
  bytes[8] = (bytes[8] & 0x3F) | 0x80;
  std::string text;
  for (int i = 0; i < 16; ++i) {
    if (i == 4 || i == 6 || i == 8 || i == 10) text += '-';
    text += "0123456789abcdef"[bytes[i] >> 4];
    text += "0123456789abcdef"[bytes[i] & 15];
  }
  return text;
}

std::string InTempFolder(const std::string& name) {
  std::string path = TempFile::GetFolder().ConvertToUtf8();
  if (path.back() != '/') path += '/';
  return path + name;
}

std::string MakeTempPath(const std::string& prefix) {
  return InTempFolder(prefix + "-" + Common::ProcessTag::Get().text + "-" + MakeUuid());
}

std::string GetGuardPath(const std::string& directory) { return directory + "/in-use"; }

// The documents of a forked process are copies, whose original still needs its files.
bool IsThisProcess(std::uint32_t process_id) { return process_id == Common::ProcessTag::Get().process_id; }

// Another process's clean-up may take the file away before it is locked; then it is made again.
std::unique_ptr<Platform::File> OpenAndLock(const std::string& path) {
  for (int attempt = 0; attempt < 10; ++attempt) {
    std::unique_ptr<Platform::File> file = Platform::File::Open(path, Platform::File::e_private);
    if (!file && errno == EEXIST) file = Platform::File::Open(path, Platform::File::e_update);
    if (!file) break;
    file->LockShared();
    if (file->IsAt(path)) return file;
  }
  return nullptr;
}

// Skips "-" and the digits after it.
bool SkipNumber(std::string_view& text) {
  if (!text.starts_with('-')) return false;
  const std::size_t end = std::min(text.find_first_not_of("0123456789", 1), text.size());
  text.remove_prefix(end);
  return end > 1;
}

bool IsTempFileName(std::string_view name, std::string_view prefix) {
  if (!name.starts_with(prefix)) return false;
  name.remove_prefix(prefix.size());
  return SkipNumber(name) && SkipNumber(name) && name.starts_with('-');
}

// Files that are being made may not be locked yet.
bool IsNew(const fs::directory_entry& entry) {
  std::error_code error;
  const auto age = fs::file_time_type::clock::now() - entry.last_write_time(error);
  return !error && age > std::chrono::minutes(-1) && age < std::chrono::minutes(1);
}

// The guard is the file that its user keeps locked.
void RemoveUnlessOpen(const std::string& path, const std::string& guard) {
  const std::unique_ptr<Platform::File> file = Platform::File::Open(guard, Platform::File::e_update);
  std::error_code ignored;
  if (file && file->TryLockExclusive() && file->IsAt(guard)) fs::remove_all(path, ignored);
}

}  // namespace

TempFile::TempFile() = default;

TempFile::~TempFile() {
  if (!m_is_kept) Remove();
}

bool TempFile::HasFolder() const { return !m_path.IsEmpty() || IsFolderSet(); }

const UString& TempFile::CreateName() {
  if (m_path.IsEmpty()) {
    m_process_id = Common::ProcessTag::Get().process_id;
    m_path = UString(MakeTempPath("Flx"), UString::e_utf8);
  }
  return m_path;
}

void TempFile::OpenTempFile() {
  CreateName();
  if (!m_stream) m_stream = OpenAndLock(m_path.ConvertToUtf8());
  if (!m_stream) {
    throw Common::Exception("m_stream != NULL", __LINE__, __FILE__, "flx::SDF::TempFile::OpenTempFile",
                            "Could not open a temporary file. Make sure to close unused documents.");
  }
}

std::unique_ptr<Filters::StdFile> TempFile::OpenStdFile() {
  OpenTempFile();
  return std::make_unique<Filters::StdFile>(m_stream);
}

std::unique_ptr<Filters::MappedFile> TempFile::OpenMappedFile() {
  OpenTempFile();
  return std::make_unique<Filters::MappedFile>(m_path);
}

bool TempFile::Remove() {
  std::error_code error;
  if (!m_path.IsEmpty() && IsThisProcess(m_process_id)) fs::remove(m_path.ConvertToUtf8(), error);
  m_stream.reset();
  return !error;
}

bool TempFile::CopyTo(const UString& destination) {
  m_error = UString();
  try {
    Platform::CopyFile(m_path.ConvertToUtf8(), destination.ConvertToUtf8());
  } catch (const Common::Exception& e) {
    m_error = UString(e.GetMessage(), UString::e_utf8);
    return false;
  }
  return true;
}

UString TempFile::Keep() {
  std::error_code error;
  const UString kept(InTempFolder("FlxSaved-" + MakeUuid() + ".pdf"), UString::e_utf8);
  fs::rename(m_path.ConvertToUtf8(), kept.ConvertToUtf8(), error);
  m_stream.reset();
  m_is_kept = true;
  if (!error) m_path = kept;
  return m_path;
}

void TempFile::SetFolder(const UString& path) {
  const std::lock_guard lock(s_folder_mutex);
  s_folder = path;
}

bool TempFile::IsFolderSet() {
  const std::lock_guard lock(s_folder_mutex);
  return !s_folder.IsEmpty();
}

UString TempFile::GetFolder() {
  const std::lock_guard lock(s_folder_mutex);
  if (s_folder.IsEmpty()) {
    throw Common::Exception("GetTempPathW(MAX_PATH, path_buf) != 0", __LINE__, __FILE__,
                            "flx::Lumora::GetSystemTempPath", "Could not open TEMP path");
  }
  return s_folder;
}

void TempFile::RemoveStaleFiles() {
  const std::string own_middle = "-" + Common::ProcessTag::Get().text + "-";
  std::error_code error;
  fs::directory_iterator entry(GetFolder().ConvertToUtf8(), error);
  for (; !error && entry != fs::directory_iterator(); entry.increment(error)) {
    const std::string name = entry->path().filename();
    const auto is_stale = [&](std::string_view prefix) {
      return IsTempFileName(name, prefix) && !name.substr(prefix.size()).starts_with(own_middle);
    };
    if (!(is_stale("Folivex") || is_stale("Flx")) || IsNew(*entry)) continue;
    std::error_code ignored;
    const fs::file_status status = entry->symlink_status(ignored);
    const std::string path = entry->path();
    if (fs::is_regular_file(status)) RemoveUnlessOpen(path, path);
    // In another user's directory, a link could take the place of a folder while that is being emptied.
    if (Platform::IsPrivateDirectory(path)) RemoveUnlessOpen(path, GetGuardPath(path));
  }
}

TempDirectory::TempDirectory(std::string prefix) : m_prefix(std::move(prefix)) {}

TempDirectory::~TempDirectory() {
  std::error_code ignored;
  if (IsThisProcess(m_process_id)) fs::remove_all(m_path, ignored);
}

bool TempDirectory::Create() {
  std::call_once(m_creation, [this] {
    if (!TempFile::IsFolderSet()) return;
    m_path = MakeTempPath(m_prefix);
    if (!Platform::MakePrivateDirectory(m_path)) return;
    m_process_id = Common::ProcessTag::Get().process_id;
    mp_guard = OpenAndLock(GetGuardPath(m_path));
  });
  return mp_guard != nullptr;
}

void TempDirectory::RemoveFile(const std::string& name) const {
  std::error_code ignored;
  if (IsThisProcess(m_process_id)) fs::remove(m_path + "/" + name, ignored);
}

}  // namespace flx::SDF
