#pragma once
#include <array>
#include <condition_variable>
#include <cstdint>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <thread>

#include "BitmapCache/RecentlyUsedCache.h"
#include "Platform/CacheFiles.h"

namespace flx::Common {

// Owns "recently_used_cache" below the persistent cache path: the pictures, and a list of them by their last
// use. RecentlyUsedCache describes the operations; here they throw when the list can't be written.
class RecentlyUsedCacheImpl {
public:
  // Switches the cache on for the process. Throws while disk caching is off.
  static RecentlyUsedCacheImpl& GetInstance();

  // Waits as long as another process has the directory.
  RecentlyUsedCacheImpl();
  // Writes the pictures that still wait.
  ~RecentlyUsedCacheImpl();

  void SetMaxEntries(std::uint64_t count);
  // The fraction is of the free disk space.
  void SetMaxSize(std::uint64_t bytes, double fraction);

  void TouchEntry(const UString& key);
  void RemoveEntry(const UString& key);
  void CopyEntries(const UString& old_key, const UString& new_key);
  void AddBitmap(const UString& key, CachedBitmap bitmap);
  UString GetBitmapPath(const UString& key);
  void Clear();
  void WriteListToDisk();

private:
  struct Record {
    UString name;
    // They mean nothing here, and are written back as they were read.
    std::array<std::uint64_t, 4> numbers = {};
    std::uint64_t file_size = 0;
    std::optional<CachedBitmap> waiting_bitmap;
    bool is_being_written = false;
  };
  using Records = std::list<Record>;

  static std::optional<Record> ParseRecord(std::string_view line);
  void ReadListFromDisk();
  void ReconcileWithDirectory();
  Records::iterator FindRecord(const UString& name);
  std::string GetPath(const Record& record) const;
  void Remove(Records::iterator record);
  std::uint64_t GetTotalSize() const;
  bool IsOverLimit() const;
  // Whether anything was evicted.
  bool TrimToLimits();
  void WriteWaitingBitmaps();

  UString m_cache_dir;
  std::string m_record_path;
  // The most recently used first.
  Records m_records;
  std::uint64_t m_max_entries = 25;
  std::uint64_t m_max_bytes = 150 << 20;
  double m_max_disk_fraction = 0.05;
  std::unique_ptr<Platform::LockFile> m_lock;

  // Started for the first picture.
  std::thread m_writer;
  std::condition_variable_any m_writer_wakeup;
  bool m_is_closing = false;
};

}  // namespace flx::Common
