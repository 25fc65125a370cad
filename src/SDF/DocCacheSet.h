#pragma once
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

#include "Common/Exception.h"

namespace flx::PDF {
class DispCache;
}

namespace flx::SDF {
class SDFDoc;

// A document's display cache and what decides about it. Safe to call from any thread.
class DocCacheSet {
public:
  struct DispSettings {
    // In bytes, for files and memory together. 0 switches the cache off.
    std::uint64_t max_size = 100 << 20;
    bool use_disk = true;
    // Display lists grow by this many bytes at a time.
    std::uint64_t chunk_size = 256 << 10;
  };

  // False when the app has switched disk caching off.
  explicit DocCacheSet(bool may_use_disk) : m_may_use_disk(may_use_disk) {}

  // For the documents that are made from now on.
  static void SetDefaultSettings(const DispSettings& settings);
  static DispSettings GetDefaultSettings();

  // Workers read the document behind the caller's back. That is safe only where all who change it take its
  // lock, as they must while a view shows it. It counts as shown while any of these marks is held, which may
  // outlive it.
  [[nodiscard]] std::shared_ptr<const void> MarkAsShown() const { return mp_shown_mark; }
  // Whether readers should go through the display cache.
  bool IsDispCacheUsable() const;
  bool MayCacheImages() const { return m_settings.max_size != 0 && m_may_use_disk; }
  // Null until DocImpl::CreateTempCache; from then on it lasts as long as the document.
  PDF::DispCache* GetDispCache() const;

  // Content was taken out that must not be seen again: whoever keeps pictures on disk that were made under
  // another number has to wipe them.
  void NotePurge() { ++m_purge_count; }
  std::uint64_t GetPurgeCount() const { return m_purge_count; }

  // With each save the document reads from another file, and loses all that was built from its objects.
  void NoteNewFile() { ++m_file_count; }
  std::uint64_t GetFileCount() const { return m_file_count; }

private:
  friend class DocImpl;

  const DispSettings m_settings = GetDefaultSettings();
  const bool m_may_use_disk;
  const std::shared_ptr<const void> mp_shown_mark = std::make_shared<bool>();
  std::atomic<std::uint64_t> m_purge_count = 0;
  std::atomic<std::uint64_t> m_file_count = 0;
  mutable std::mutex m_mutex;
  // This pointer deletes what this layer doesn't know.
  std::shared_ptr<PDF::DispCache> mp_disp_cache;
};

// For work that spans several calls and can't go on after a save.
class SaveGuard {
public:
  SaveGuard() = default;
  // The document may be null.
  explicit SaveGuard(const SDFDoc* doc);
  void Check() const { FLX_CHECK(!WasSaved(), "The document was saved after Begin"); }
  bool WasSaved() const { return mp_caches && mp_caches->GetFileCount() != m_file_count; }

private:
  const DocCacheSet* mp_caches = nullptr;
  std::uint64_t m_file_count = 0;
};

}  // namespace flx::SDF
