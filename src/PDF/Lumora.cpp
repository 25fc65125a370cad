/*
 * Holds the settings that apply to the whole library. The cache and resource paths are kept here
 * under one mutex, while the temporary folder, fonts and colour profiles are handed to the parts
 * that use them. Font and profile files are opened when they are set, so that a bad path is
 * reported then and not at first use.
 */
#include "PDF/Lumora.h"

#include <memory>
#include <mutex>
#include <utility>

#include "CMS/CMSBase.h"
#include "Common/Exception.h"
#include "Filters/IO/StdFile.h"
#include "PDF/Font/Substitutes/RegisteredFonts.h"
#include "SDF/TempFile.h"

namespace flx {

// Opens web packages from a server. It lies in a layer above this one, whose converter it needs.
void RegisterPackageHandler();

namespace {

struct Settings {
  bool is_initialized = false;
  UString persistent_cache_path, resources_path;
};
Settings s_settings;
std::mutex s_settings_mutex;

UString GetSetting(UString Settings::*setting) {
  const std::lock_guard lock(s_settings_mutex);
  // The copy is made while the lock is held, so callers never read a string that another thread is
  // changing.
  return s_settings.*setting;
}

void SetSetting(UString Settings::*setting, const UString& value) {
  const std::lock_guard lock(s_settings_mutex);
  s_settings.*setting = value;
}

// Null when it can't be opened.
std::unique_ptr<Filters::StdFile> OpenFile(const UString& path) {
  // Only the library's own exceptions become null; others, such as a failed allocation, go on to
  // the caller.
  try {
    return std::make_unique<Filters::StdFile>(path, Filters::StdFile::e_read_mode);
  } catch (const Common::Exception&) {
    return nullptr;
  }
}

std::unique_ptr<CMS::ColorProfile> ReadProfile(CMS::CMSBase& engine, std::unique_ptr<Filters::StdFile> file) {
  // The length is read in a statement of its own, because the file is moved away in the next one.
  const auto size = static_cast<std::size_t>(Filters::SeekableFilterLength(*file));
  return engine.CreateProfile(std::move(file), size);
}

// Throws when the file can't be opened.
std::string GetReadablePath(const UString& path) {
  // Opened only to see that it can be read, and closed on return. What gets registered is the
  // path.
  const Filters::StdFile file(path, Filters::StdFile::e_read_mode);
  return path.ConvertToUtf8();
}

}  // namespace

void Lumora::Initialize() {
  {
    const std::lock_guard lock(s_settings_mutex);
    // Reads the old flag and sets it under one lock, so two threads can't both go on to the work
    // below.
    if (std::exchange(s_settings.is_initialized, true)) return;
  }
  RegisterPackageHandler();
  SDF::TempFile::RemoveStaleFiles();
}

UString Lumora::GetSystemTempPath() { return SDF::TempFile::GetFolder(); }

bool Lumora::HasTempPath() { return SDF::TempFile::IsFolderSet(); }

void Lumora::SetTempPath(const UString& path) {
  SDF::TempFile::SetFolder(path);
  // Initialize may have run with another folder, so a new one is cleared of stale files here.
  if (!path.IsEmpty()) SDF::TempFile::RemoveStaleFiles();
}

UString Lumora::GetPersistentCachePath() { return GetSetting(&Settings::persistent_cache_path); }

void Lumora::SetPersistentCachePath(const UString& path) {
  SetSetting(&Settings::persistent_cache_path, path);
}

// Takes a folder or the full path of the file: "data" and "data/" both become "data/lumora.res".
// The word "none" is stored as it is and gives false. True doesn't mean that the file exists,
// since nothing is opened here.
bool Lumora::SetResourcesPath(const UString& path) {
  const std::u16string file_name = u"lumora.res";
  std::u16string full_path = path.Units();
  const bool has_file = full_path != u"none";
  if (has_file && !full_path.ends_with(file_name)) {
    if (!full_path.empty() && full_path.back() != '\\' && full_path.back() != '/') full_path += '/';
    full_path += file_name;
  }
  SetSetting(&Settings::resources_path, UString(std::move(full_path)));
  return has_file;
}

UString Lumora::GetResourcesPath() {
  UString path = GetSetting(&Settings::resources_path);
  return path.IsEmpty() ? UString(u"./") : path;
}

bool Lumora::RegisterFontFile(const char* font_name, const UString& path) {
  FLX_CHECK(font_name, "The font needs a name");
  return PDF::Fnt::RegisterFontFile(font_name, GetReadablePath(path));
}

bool Lumora::SetOrderingFontFile(int ordering, const UString& path) {
  // Must come before the cast, which would accept a number outside the enumeration.
  FLX_CHECK(ordering >= 0 && ordering < PDF::Fnt::e_ordering_count, "Unknown character collection");
  PDF::Fnt::SetOrderingFontFile(static_cast<PDF::Fnt::FontOrdering>(ordering), GetReadablePath(path));
  return true;
}

void Lumora::SetDefaultDeviceRGBProfile(const UString& path) {
  CMS::CMSBase* const engine = CMS::g_cms_engine;
  // Without a colour engine the call does nothing, and even a bad path goes unreported.
  if (!engine) return;
  std::unique_ptr<Filters::StdFile> file = OpenFile(path);
  if (!file) FLX_CHECK(false, "Unable to open file");
  std::unique_ptr<CMS::ColorProfile> prof = ReadProfile(*engine, std::move(file));
  FLX_CHECK(prof.get(), "Bad profile");
  engine->SetRGBProfile(std::move(prof));
}

void Lumora::SetDefaultDeviceCMYKProfile(const UString& path) {
  CMS::CMSBase* const engine = CMS::g_cms_engine;
  if (!engine) return;
  std::unique_ptr<Filters::StdFile> file = OpenFile(path);
  if (!file) FLX_CHECK(false, "Unable to open file");
  // The engine gets the new profile only after it was read, so a failure up to then leaves the
  // present one in use.
  std::unique_ptr<CMS::ColorProfile> prof = ReadProfile(*engine, std::move(file));
  FLX_CHECK(prof.get(), "Bad profile");
  engine->SetCMYKProfile(std::move(prof));
}

}  // namespace flx
