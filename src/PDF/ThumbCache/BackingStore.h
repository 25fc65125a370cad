#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "BitmapCache/LMDBStore.h"

namespace flx::SDF {
class TempDirectory;
}

namespace flx::Common {

// The store of thumbnails, in "flx_thumb_cache" below the persistent cache path or else the temporary one.
// Entries have a number, data and metadata; the least recently used ones make room for new ones.
//
// Callers hold the mutex of the thumbnail caches, also for the static functions. Failures are
// LMDB_Exceptions.
class BackingStore final : public LMDBStore {
public:
  using EntryId = std::uint64_t;
  using RemovalCallback = void (*)(EntryId id, void* context);

  // Removals are reported when it is committed, for until then they may be taken back.
  class Transaction : public LMDBStore::Transaction {
  public:
    void Commit();

  private:
    friend class BackingStore;
    explicit Transaction(BackingStore& store) : LMDBStore::Transaction(store), m_store(store) {}

    BackingStore& m_store;
    std::vector<EntryId> m_removed;
  };

  // Empty for a missing entry.
  struct EntryBuffers {
    std::string metadata;
    std::string data;
  };

  // The one store of the process. The limits, in bytes and as a part of the free disk space, matter only when
  // this opens it.
  static std::shared_ptr<BackingStore> GetInstance(std::uint64_t max_bytes, double max_fraction);
  // Null when there is none.
  static std::shared_ptr<BackingStore> FindInstance();
  // Deletes the files, now or before they are next opened. Holders are left with a closed store.
  static void DestroyInstance();

  BackingStore(std::uint64_t max_bytes, double max_fraction);
  ~BackingStore() override;

  // One for each context; null ends its registration.
  void SetRemovalCallback(RemovalCallback callback, void* context);

  Transaction Begin() { return Transaction(*this); }

  void PutEntry(Transaction& transaction, EntryId id, std::string_view data, std::string_view metadata);
  // Makes the entry the newest. Other processes learn of that with the next change, or from SaveTouches.
  EntryBuffers GetEntry(const Transaction& transaction, EntryId id);
  // These leave the entry's age alone.
  std::string GetMetadata(const Transaction& transaction, EntryId id) const;
  void PutMetadata(Transaction& transaction, EntryId id, std::string_view metadata);
  void RemoveEntry(Transaction& transaction, EntryId id) { RemoveEntries(transaction, {&id, 1}); }
  void RemoveEntries(Transaction& transaction, std::span<const EntryId> ids);
  // Oldest first.
  std::vector<EntryId> GetLruList(const Transaction& transaction) const;

  // Whether that many more bytes would fill over 80 % of the map, as of the last commit.
  bool NeedsEviction(std::uint64_t bytes);

  // Each of these runs a transaction of its own.
  void EvictOldestQuarter();
  void SaveTouches() noexcept;

private:
  std::string OpenDirectory();
  bool ClaimForThisVersion();
  void PutLruList(Transaction& transaction, std::span<const EntryId> ids);
  // Returns the bytes that went.
  std::uint64_t DeleteRecords(Transaction& transaction, EntryId id);

  // Null while the usual directory can be used.
  // What is made there goes with the store, for nobody would find it again.
  std::unique_ptr<SDF::TempDirectory> mp_fallback;
  std::map<void*, RemovalCallback> m_removal_callbacks;
  // Lookups that the stored list doesn't show yet, numbered from 1: it is too long to be written for each.
  std::unordered_map<EntryId, std::uint64_t> m_touches;
  std::uint64_t m_touch_count = 0;
};

}  // namespace flx::Common
