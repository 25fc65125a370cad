#pragma once
#include <cstdint>
#include <functional>
#include <memory>

#include "BitmapCache/CachedBitmap.h"
#include "PDF/ThumbCache/DocList.h"

namespace flx::Common {

// The thumbnails of one view, kept on disk for later views and processes. One of a page that was edited since
// is never returned, and protected documents have none.
//
// Safe to call from any thread; takes the document's shared lock, and then a mutex that all caches share. A
// failure of the store costs its contents and leaves the cache off, which answers as if nothing were stored.
class ThumbDiskCache {
public:
  // Off at first.
  ThumbDiskCache();
  ThumbDiskCache(const ThumbDiskCache&) = delete;
  ThumbDiskCache& operator=(const ThumbDiskCache&) = delete;
  ~ThumbDiskCache();

  // The fraction is of the free disk space. What was stored under other values is discarded.
  void Configure(bool use_disk_cache, std::uint64_t max_bytes, double max_fraction, std::uint64_t thumb_size);

  // With pixels of its own, or without any.
  CachedBitmap GetThumb(SDF::Obj* page);
  // Takes four bytes a pixel, in rows without gaps.
  void PutThumb(SDF::Obj* page, const CachedBitmap& thumb);
  // True when the cache is off.
  bool IsNearlyFull();
  // -1 when nothing is kept of the document.
  std::int64_t GetDocSlot(SDF::SDFDoc& doc);

  // Call it before a document that the cache has seen is destroyed.
  void ReleaseDocuments();
  // Deletes the store of all caches and switches this one off.
  void Reset();

private:
  struct Settings {
    std::uint64_t max_bytes = 0;
    double max_fraction = 0;
    std::uint64_t thumb_size = 0;
  };

  // These take the locks, do nothing while the cache is off, and deal with failures.
  void WithStore(const std::function<void()>& operation);
  void WithBinding(SDF::SDFDoc& doc, const std::function<void(const DocList::Binding&)>& operation);

  // Callers of the rest hold the mutex.
  void Recover(const Exception& failure);
  bool TryEviction();
  void OpenStore();
  void WipeStoreIfSecret(const SDF::SDFDoc& doc);
  // False when the store holds thumbnails of other settings.
  bool Attach(const std::shared_ptr<BackingStore>& store);
  bool ClaimForSettings(BackingStore& store) const;
  void Detach();
  CachedBitmap LoadThumb(BackingStore::EntryId id, const ThumbToken& token);
  void RemoveThumb(BackingStore::EntryId id);
  static void OnEntryRemoved(BackingStore::EntryId id, void* cache);

  ThumbIndex m_index;
  // Both are null while the cache is off.
  std::shared_ptr<BackingStore> mp_store;
  std::unique_ptr<DocList> mp_slot_table;
  std::unique_ptr<BitmapCompressor> mp_compressor;
  Settings m_settings;
};

}  // namespace flx::Common
