/*
 * Keeps a directory of PNG files, one per entry, and a record file that lists the entries by their
 * last use. The functions of RecentlyUsedCache go through WithInstance to one shared instance, and
 * do nothing until GetInstance has made it. An entry has to be listed by TouchEntry before
 * AddBitmap takes a picture for it. The picture then waits in its record until a writer thread
 * encodes it outside the mutex and renames it into place. The mutex is recursive because methods
 * that hold it call one another, while the lock file keeps other processes out.
 */
#include <algorithm>
#include <filesystem>
#include <mutex>
#include <numeric>
#include <set>
#include <utility>
#include <vector>

#include "BitmapCache/CacheEntryNames.h"
#include "BitmapCache/RecordText.h"
#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/IO/StdFile.h"
#include "Filters/IO/WholeFile.h"
#include "Filters/Raster/PNGCompress.h"
#include "PDF/Lumora.h"
#include "PDF/ThumbCache/RecentlyUsedCacheImpl.h"
#include "Platform/File.h"
#include "SDF/DocImpl.h"

namespace flx::Common {

namespace fs = std::filesystem;

namespace {

// ReadListFromDisk takes no entries from a file where either line differs, and
// ReconcileWithDirectory then deletes the pictures. Changing one of them thus empties the caches
// of earlier runs.
constexpr std::string_view s_header = "DT_50", s_record_version = "0.2";
constexpr const char* s_record_file = "record.flx";
constexpr const char* s_lock_file = "lock.flx";

// Guards the pointer and all that it leads to.
std::recursive_mutex s_record_mutex;
RecentlyUsedCacheImpl* s_instance = nullptr;

// What the operation changed before it threw stays changed, so the list in memory can be ahead of
// the record file until the next write.
template <class Operation>
void WithInstance(Operation operation) {
  const std::lock_guard lock(s_record_mutex);
  try {
    if (s_instance) operation(*s_instance);
  } catch (const std::exception&) {
    // No save or view should fail for a picture.
  }
}

// A missing or unreadable file counts as empty, so in the records 0 stands for having no picture.
std::uint64_t GetFileSize(const std::string& path) {
  std::error_code error;
  const std::uint64_t size = fs::file_size(path, error);
  return error ? 0 : size;
}

void RemoveFile(const fs::path& path) {
  std::error_code ignored;
  fs::remove_all(path, ignored);
}

// The lock file always stays: a process that made a new one would get in beside this one.
void RemoveFilesExcept(const UString& directory, const std::set<fs::path>& kept_paths) {
  // Paths are compared as they are spelled, so the kept ones must begin with the directory just as
  // it is passed here. An error ends the walk quietly and may leave files behind.
  std::error_code error;
  for (fs::directory_iterator entry(directory.ConvertToUtf8(), error), end; !error && entry != end;
       entry.increment(error))
    if (entry->path().filename() != s_lock_file && !kept_paths.contains(entry->path()))
      RemoveFile(entry->path());
}

void MakeCacheDirectory(const fs::path& directory) {
  fs::create_directories(directory);
  std::error_code ignored;
  // Setting permissions would follow a link and change its target. A failure is ignored, since the
  // check below decides whether the directory is used.
  if (!fs::is_symlink(directory)) fs::permissions(directory, fs::perms::owner_all, ignored);
  FLX_CHECK(Platform::MakePrivateDirectory(directory), "The cache directory doesn't belong to this user.");
}

// Cuts the first line off the text: "a\r\nb" gives "a", then "b", then nullopt. Only empty text
// gives nullopt, so a blank line isn't mistaken for the end.
std::optional<std::string_view> TakeLine(std::string_view& text) {
  if (text.empty()) return std::nullopt;
  std::optional<std::string_view> line = TakeUntil(text, '\n');
  if (!line) line = std::exchange(text, {});
  if (line->ends_with('\r')) line->remove_suffix(1);
  return line;
}

// WriteBitmapFile indexes the rows relying on this. A width of 100 needs a stride of at least 400,
// and 50 such rows at least 20000 bytes. The products are taken in 64 bits so that they can't wrap
// and let a short buffer pass.
bool HasWholeRows(const CachedBitmap& bitmap) {
  return bitmap.pixels && bitmap.bytes_per_pixel == 4 && bitmap.stride >= std::uint64_t{bitmap.width} * 4 &&
         bitmap.byte_size >= std::uint64_t{bitmap.stride} * bitmap.height;
}

void CopyPixels(CachedBitmap& bitmap) {
  const auto copy = std::make_shared_for_overwrite<std::uint8_t[]>(bitmap.byte_size);
  std::copy_n(bitmap.pixels, bitmap.byte_size, copy.get());
  bitmap.pixels = copy.get();
  bitmap.owner = copy;
}

bool WriteBitmapFile(const std::string& path, const CachedBitmap& bitmap) try {
  constexpr int rgba_mode = 3, dpi = 96;
  // The pixels may be shared with their owner, so the swap works on a copy.
  std::vector<std::uint8_t> rgba(bitmap.pixels, bitmap.pixels + bitmap.byte_size);
  for (std::size_t y = 0; y < bitmap.height; ++y) {
    std::uint8_t* const row = rgba.data() + y * bitmap.stride;
    // Bytes 1 2 3 4 of a pixel become 3 2 1 4. Padding at the end of a row stays as it is, and the
    // stride tells the encoder to skip it.
    for (std::size_t x = 0; x < bitmap.width; ++x) std::swap(row[4 * x], row[4 * x + 2]);
  }
  Filters::ExtBufInputFilter input(rgba);
  Filters::FilterReader reader(input);
  Filters::StdFile file(UString(path, UString::e_utf8), Filters::StdFile::e_write_mode);
  Filters::FilterWriter writer(file);
  Filters::PNG::PNGCompress(writer, reader, bitmap.height, bitmap.width, bitmap.stride, rgba_mode, 8, {},
                            dpi);
  writer.FlushAll();
  return true;
} catch (const std::exception&) {
  // A partly written file may remain at the path; the caller deletes it.
  return false;
}

}  // namespace

// --- What other code calls

void RecentlyUsedCache::TouchEntry(const UString& key) {
  WithInstance([&](auto& cache) { cache.TouchEntry(key); });
}

void RecentlyUsedCache::RemoveEntry(const UString& key) {
  WithInstance([&](auto& cache) { cache.RemoveEntry(key); });
}

void RecentlyUsedCache::CopyDocumentEntries(const UString& old_key, const UString& new_key) {
  WithInstance([&](auto& cache) { cache.CopyEntries(old_key, new_key); });
}

void RecentlyUsedCache::AddBitmap(const UString& key, CachedBitmap bitmap) {
  WithInstance([&](auto& cache) { cache.AddBitmap(key, std::move(bitmap)); });
}

UString RecentlyUsedCache::GetBitmapPath(const UString& key) {
  UString path;
  WithInstance([&](auto& cache) { path = cache.GetBitmapPath(key); });
  return path;
}

void RecentlyUsedCache::Clear() {
  WithInstance([](auto& cache) { cache.Clear(); });
}

// --- Start and end

RecentlyUsedCacheImpl& RecentlyUsedCacheImpl::GetInstance() {
  try {
    FLX_CHECK(SDF::DocImpl::IsDiskCachingEnabledByDefault(), "User disabled Disk Caching in Lumora");
    // Not under the mutex: every save of this process would wait for the other one to end.
    static RecentlyUsedCacheImpl instance;
    // The pointer is set only after construction has succeeded. If the constructor throws, the
    // static stays uninitialized and the next call tries again.
    const std::lock_guard lock(s_record_mutex);
    s_instance = &instance;
    return instance;
  } catch (const std::exception& failure) {
    FLX_CHECK(false, std::string("Unable to create RecentlyUsedCache Singleton: \n") + failure.what());
  }
}

RecentlyUsedCacheImpl::RecentlyUsedCacheImpl() {
  const fs::path directory =
      fs::absolute(fs::path(Lumora::GetPersistentCachePath().ConvertToUtf8()) / "recently_used_cache");
  m_cache_dir = UString(directory.string(), UString::e_utf8);
  m_record_path = directory / s_record_file;
  MakeCacheDirectory(directory);
  m_lock = Platform::LockFile::Open(directory / s_lock_file);
  FLX_CHECK(m_lock, "Unable to open the lock file.");
  // Reading the list and deleting unlisted files must come after this, or they would interfere
  // with a process that still writes there.
  m_lock->lock();
  ReadListFromDisk();
  ReconcileWithDirectory();
}

RecentlyUsedCacheImpl::~RecentlyUsedCacheImpl() {
  {
    // Released before the join, because the writer needs the mutex to finish. Setting the flag
    // under it keeps the writer from missing the wakeup between its check and its wait.
    const std::lock_guard lock(s_record_mutex);
    if (s_instance == this) s_instance = nullptr;
    m_is_closing = true;
  }
  m_writer_wakeup.notify_one();
  if (m_writer.joinable()) m_writer.join();
}

// --- The record file

std::optional<RecentlyUsedCacheImpl::Record> RecentlyUsedCacheImpl::ParseRecord(std::string_view line) try {
  Record record;
  record.name = UString(std::string(TakeUntil(line, ' ').value_or("")), UString::e_utf8);
  // A name must not lead out of the directory.
  if (record.name.Units().find(u'/') != std::u16string::npos) return std::nullopt;
  // Three numbers end at a space and the fourth at the end of the line: "a 1 2 3 4" gives the name
  // "a" and 1 to 4.
  auto& [first, second, third, fourth] = record.numbers;
  for (std::uint64_t* const number : {&first, &second, &third})
    if (!ParseDecimal(TakeUntil(line, ' '), *number)) return std::nullopt;
  if (!ParseDecimal(line, fourth)) return std::nullopt;
  return record;
} catch (const Exception&) {
  return std::nullopt;
}

void RecentlyUsedCacheImpl::ReadListFromDisk() {
  std::vector<std::uint8_t> bytes;
  Filters::StdFile::FileIntoBuffer(m_record_path, bytes);
  std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  if (TakeLine(text) != s_header) return;
  if (TakeLine(text) != s_record_version) return RemoveFile(m_record_path);
  // The files know the total better.
  TakeLine(text);
  // The first line that isn't a record ends the loop, be it the end of the text or a damaged line.
  // Entries after it are lost, and their pictures with them. Of two lines with one name the first
  // counts, being the more recent.
  while (std::optional<Record> record = ParseRecord(TakeLine(text).value_or("")))
    if (FindRecord(record->name) == m_records.end()) m_records.push_back(std::move(*record));
}

void RecentlyUsedCacheImpl::ReconcileWithDirectory() {
  std::set<fs::path> kept_paths = {m_record_path};
  for (Record& record : m_records) {
    record.file_size = GetFileSize(GetPath(record));
    if (record.file_size > 0) kept_paths.insert(GetPath(record));
  }
  // This also clears temporary files that an interrupted run left behind.
  RemoveFilesExcept(m_cache_dir, kept_paths);
  if (m_records.remove_if([](const Record& record) { return record.file_size == 0; }) > 0) WriteListToDisk();
}

void RecentlyUsedCacheImpl::WriteListToDisk() {
  const std::lock_guard lock(s_record_mutex);
  std::string text;
  const auto add_line = [&](std::string_view line) { text.append(line).append("\r\n"); };
  add_line(s_header);
  add_line(s_record_version);
  add_line(std::to_string(GetTotalSize()));
  for (const Record& record : m_records) {
    std::string line = record.name.ConvertToUtf8();
    for (const std::uint64_t number : record.numbers) line += ' ' + std::to_string(number);
    add_line(line);
  }
  try {
    Filters::WriteWholeFile(UString(m_record_path, UString::e_utf8),
                            [&](Filters::FilterWriter& writer) { writer.WriteString(text); });
  } catch (const Exception&) {
    throw Exception("ofs.is_open()", __LINE__, __FILE__,
                    "flx::Common::RecentlyUsedCacheImpl::WriteListToDisk",
                    "Unable to write the record file to disk.");
  }
}

// --- Limits

void RecentlyUsedCacheImpl::SetMaxEntries(std::uint64_t count) {
  const std::lock_guard lock(s_record_mutex);
  // With 0, even an entry that was just touched is removed again.
  m_max_entries = count;
  if (TrimToLimits()) WriteListToDisk();
}

void RecentlyUsedCacheImpl::SetMaxSize(std::uint64_t bytes, double fraction) {
  const std::lock_guard lock(s_record_mutex);
  m_max_bytes = bytes;
  m_max_disk_fraction = ClampFraction(fraction);
  if (TrimToLimits()) WriteListToDisk();
}

std::uint64_t RecentlyUsedCacheImpl::GetTotalSize() const {
  return std::accumulate(m_records.begin(), m_records.end(), std::uint64_t{0},
                         [](std::uint64_t sum, const Record& record) { return sum + record.file_size; });
}

bool RecentlyUsedCacheImpl::IsOverLimit() const {
  const std::uint64_t total = GetTotalSize();
  // The record file counts towards the byte limit, but not towards the share of the disk below.
  if (GetFileSize(m_record_path) + total > m_max_bytes || m_records.size() > m_max_entries) return true;
  const std::uint64_t space = Platform::GetAvailableSpace(m_cache_dir.ConvertToUtf8());
  // With a fraction of 0.05 and 1,000,000,000 bytes free, the pictures may take 50,000,000.
  return static_cast<double>(total) > m_max_disk_fraction * static_cast<double>(space);
}

bool RecentlyUsedCacheImpl::TrimToLimits() {
  const std::size_t count = m_records.size();
  while (!m_records.empty() && IsOverLimit()) Remove(std::prev(m_records.end()));
  return m_records.size() < count;
}

// --- Entries

RecentlyUsedCacheImpl::Records::iterator RecentlyUsedCacheImpl::FindRecord(const UString& name) {
  return std::find_if(m_records.begin(), m_records.end(),
                      [&](const Record& record) { return record.name == name; });
}

std::string RecentlyUsedCacheImpl::GetPath(const Record& record) const {
  return GetEntryPath(m_cache_dir, record.name).ConvertToUtf8();
}

void RecentlyUsedCacheImpl::Remove(Records::iterator record) {
  // The path comes from the record, so the file goes first. Callers write the list afterwards.
  RemoveFile(GetPath(*record));
  m_records.erase(record);
}

void RecentlyUsedCacheImpl::TouchEntry(const UString& key) {
  const std::lock_guard lock(s_record_mutex);
  const UString name = GetEntryFileName(key);
  if (const auto known = FindRecord(name); known != m_records.end()) {
    // Splicing moves the node itself, so a waiting picture and the mark of one being written
    // survive.
    m_records.splice(m_records.begin(), m_records, known);
  } else {
    m_records.emplace_front().name = name;
  }
  Record& record = m_records.front();
  record.numbers = {};
  // Counts a file that is already there, such as the one CopyEntries has just made.
  record.file_size = GetFileSize(GetPath(record));
  // This can remove the very entry just touched, so the reference above must not be used after it.
  TrimToLimits();
  WriteListToDisk();
}

void RecentlyUsedCacheImpl::RemoveEntry(const UString& key) {
  const std::lock_guard lock(s_record_mutex);
  if (const auto record = FindRecord(GetEntryFileName(key)); record != m_records.end()) Remove(record);
  WriteListToDisk();
}

void RecentlyUsedCacheImpl::CopyEntries(const UString& old_key, const UString& new_key) {
  const std::lock_guard lock(s_record_mutex);
  // Only the most recently used entry is copied; for another key nothing happens.
  if (m_records.empty() || m_records.front().name != GetEntryFileName(old_key)) return;
  const std::string new_path = GetEntryPath(m_cache_dir, GetEntryFileName(new_key)).ConvertToUtf8();
  try {
    Platform::CopyFile(GetPath(m_records.front()), new_path);
  } catch (const Exception&) {
    // The document may have no picture yet.
  }
  // Done even when the copy failed, so that AddBitmap finds the new key listed.
  TouchEntry(new_key);
}

UString RecentlyUsedCacheImpl::GetBitmapPath(const UString& key) {
  const std::lock_guard lock(s_record_mutex);
  const auto record = FindRecord(GetEntryFileName(key));
  // Asks the disk instead of the remembered size, so a file deleted from outside isn't handed out.
  if (record == m_records.end() || GetFileSize(GetPath(*record)) == 0) return {};
  return GetEntryPath(m_cache_dir, record->name);
}

void RecentlyUsedCacheImpl::Clear() {
  const std::lock_guard lock(s_record_mutex);
  m_records.clear();
  // The record file goes too, and is written again by the next change to the list.
  RemoveFilesExcept(m_cache_dir, {});
  MakeCacheDirectory(m_cache_dir.ConvertToUtf8());
}

// --- Pictures

void RecentlyUsedCacheImpl::AddBitmap(const UString& key, CachedBitmap bitmap) {
  const std::lock_guard lock(s_record_mutex);
  const auto record = FindRecord(GetEntryFileName(key));
  if (record == m_records.end() || !HasWholeRows(bitmap)) return;
  // The writer runs after this call has returned, when pixels without an owner may be gone.
  if (!bitmap.owner) CopyPixels(bitmap);
  // Replaces a picture that the writer hasn't taken yet, so only the latest is written.
  record->waiting_bitmap = std::move(bitmap);
  if (!m_writer.joinable()) m_writer = std::thread([this] { WriteWaitingBitmaps(); });
  m_writer_wakeup.notify_one();
}

void RecentlyUsedCacheImpl::WriteWaitingBitmaps() {
  std::unique_lock lock(s_record_mutex);
  for (;;) {
    auto record = std::find_if(m_records.begin(), m_records.end(),
                               [](const Record& r) { return r.waiting_bitmap.has_value(); });
    if (record == m_records.end()) {
      // Checked only when nothing waits, so pictures still pending at shutdown are written first.
      if (m_is_closing) return;
      m_writer_wakeup.wait(lock);
      continue;
    }
    // Taking the picture out lets AddBitmap queue a newer one during the write. What is needed
    // later is copied, since the record may vanish while the mutex is free.
    const CachedBitmap bitmap = *std::exchange(record->waiting_bitmap, std::nullopt);
    const UString name = record->name;
    const std::string path = GetPath(*record);
    const std::string temporary_path = fs::path(path).replace_extension(".png_tmp");
    record->is_being_written = true;

    lock.unlock();
    const bool is_written = WriteBitmapFile(temporary_path, bitmap);
    lock.lock();

    // A picture that the user removed meanwhile stays away, even if the document was used again.
    record = FindRecord(name);
    // A record that was removed and listed anew has the mark unset, so the old picture is dropped.
    // The exchange comes before the test of the result, which clears the mark after a failed write
    // too.
    if (record != m_records.end() && std::exchange(record->is_being_written, false) && is_written) {
      std::error_code ignored;
      fs::rename(temporary_path, path, ignored);
      // The limits take the new size into account when they are next applied, at a touch or a
      // change of limits.
      record->file_size = GetFileSize(path);
    }
    // After a successful rename there is nothing left to delete; otherwise this drops the unused
    // picture.
    RemoveFile(temporary_path);
  }
}

}  // namespace flx::Common
