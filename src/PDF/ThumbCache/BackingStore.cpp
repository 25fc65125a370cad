/*
 * Keeps thumbnails in an LMDB store, with two records for each entry, one record that lists the
 * entry numbers by age and one for the version. GetInstance opens the shared store and starts it
 * afresh when the version differs. Changes run in a Transaction, whose Commit reports the removed
 * entries to the callbacks. Lookups are only noted in memory: GetLruList merges them into the
 * stored order, and PutLruList writes the result and forgets the notes.
 */
#include "PDF/ThumbCache/BackingStore.h"

#include <algorithm>
#include <filesystem>
#include <unordered_set>
#include <utility>

#include "BitmapCache/RecordText.h"
#include "PDF/Lumora.h"
#include "SDF/TempFile.h"

namespace flx::Common {

namespace {

using EntryId = BackingStore::EntryId;

constexpr const char* s_version_key = "flx_thumb_cache_version";
// The length is given because a string read up to its first zero byte would have only one
// character.
constexpr std::string_view s_version("\3\0\0\0", 4);
constexpr const char* s_lru_key = "LRU";

// Set when the files are to be deleted while no store is open. The next OpenDirectory takes it
// back and does the deletion.
bool s_is_wipe_pending = false;

std::shared_ptr<BackingStore>& SharedInstance() {
  static std::shared_ptr<BackingStore> instance;
  return instance;
}

std::string DataKey(EntryId id) { return std::to_string(id) + "_data"; }
std::string MetadataKey(EntryId id) { return std::to_string(id) + "_metadata"; }

std::string GetUsualDirectory() {
  UString parent = Lumora::GetPersistentCachePath();
  if (parent.IsEmpty()) parent = Lumora::GetSystemTempPath();
  return std::filesystem::path(parent.ConvertToUtf8()) / "flx_thumb_cache";
}

// As in "[5][12]".
std::vector<EntryId> ParseLruList(std::string_view text) {
  std::vector<EntryId> ids;
  while (!text.empty()) {
    const std::optional<std::string_view> item = TakeUntil(text, ']');
    if (!item) ThrowDamagedStore("end_bracket == std::string::npos");
    // Each item still has its opening bracket, as in "[5", which is checked and cut off before the
    // number is read.
    if (!item->starts_with('[') || !ParseDecimal(item->substr(1), ids.emplace_back()))
      ThrowDamagedStore("!ParseDecimal(item, id)");
  }
  return ids;
}

}  // namespace

void BackingStore::Transaction::Commit() {
  // Comes first: if it throws, no removal is reported. A callback mustn't add or end
  // registrations, since the loop below is walking through them.
  LMDBStore::Transaction::Commit();
  for (const EntryId id : m_removed)
    for (const auto& [context, callback] : m_store.m_removal_callbacks) callback(id, context);
}

// --- The instance

std::shared_ptr<BackingStore> BackingStore::GetInstance(std::uint64_t max_bytes, double max_fraction) {
  if (SharedInstance()) return SharedInstance();
  auto store = std::make_shared<BackingStore>(max_bytes, max_fraction);
  if (!store->ClaimForThisVersion()) {
    store->CloseAndDeleteFiles();
    store = std::make_shared<BackingStore>(max_bytes, max_fraction);
    // A store just made afresh must be claimable, so a second refusal is an error and not a reason
    // for another try.
    if (!store->ClaimForThisVersion()) ThrowDamagedStore("!store->ClaimForThisVersion()");
  }
  // Shared only once it has been claimed, so a failure above leaves no instance behind.
  return SharedInstance() = store;
}

std::shared_ptr<BackingStore> BackingStore::FindInstance() { return SharedInstance(); }

void BackingStore::DestroyInstance() {
  // The instance is taken out first, so the next GetInstance opens a new store even while others
  // hold this one.
  if (const std::shared_ptr<BackingStore> store = std::exchange(SharedInstance(), nullptr)) {
    store->CloseAndDeleteFiles();
  } else {
    s_is_wipe_pending = true;
  }
}

BackingStore::BackingStore(std::uint64_t max_bytes, double max_fraction) {
  const std::string directory = OpenDirectory();
  // The store's own file counts as available, or the limit would shrink as the store fills. With
  // 900 MB free, a file of 100 MB and a fraction of 0.1, the limit is 100 MB, not 90.
  const auto space = static_cast<double>(Platform::GetAvailableSpace(directory) + GetDataFileSize());
  SetMapSize(std::min(max_bytes, static_cast<std::uint64_t>(space * ClampFraction(max_fraction))));
}

BackingStore::~BackingStore() { SaveTouches(); }

std::string BackingStore::OpenDirectory() {
  std::string directory = GetUsualDirectory();
  try {
    Open(directory, std::exchange(s_is_wipe_pending, false));
  } catch (const LMDB_Exception&) {
    mp_fallback = std::make_unique<SDF::TempDirectory>("Flx");
    // Without a temporary directory either, the caller gets the LMDB error of the usual one.
    if (!mp_fallback->Create()) throw;
    directory = mp_fallback->GetPath();
    Open(directory, false);
  }
  return directory;
}

// An empty store is taken as it is, so that processes that start together don't delete each other's files.
bool BackingStore::ClaimForThisVersion() {
  Transaction transaction = Begin();
  // Looking and writing share one transaction, so no other process can write its version in
  // between.
  if (!IsEmpty(transaction)) return Get(transaction, s_version_key) == s_version;
  Put(transaction, s_version_key, s_version);
  transaction.Commit();
  return true;
}

void BackingStore::SetRemovalCallback(RemovalCallback callback, void* context) {
  if (callback) {
    m_removal_callbacks[context] = callback;
  } else {
    m_removal_callbacks.erase(context);
  }
}

// --- Entries

void BackingStore::PutEntry(Transaction& transaction, EntryId id, std::string_view data,
                            std::string_view metadata) {
  std::vector<EntryId> ids = GetLruList(transaction);
  // An entry that is being replaced mustn't be evicted to make room for itself, and it moves to
  // the newest place below.
  std::erase(ids, id);
  std::size_t evicted = 0;
  // The page counts don't show this transaction's deletions, so the bytes they free are taken off
  // the need instead: for 30 KB, evicting an entry of 10 KB leaves 20 KB to find. The minimum
  // keeps the unsigned difference from wrapping.
  for (std::uint64_t remaining = data.size() + metadata.size();
       evicted < ids.size() && NeedsEviction(remaining);)
    remaining -= std::min(remaining, DeleteRecords(transaction, ids[evicted++]));
  ids.push_back(id);
  PutLruList(transaction, std::span(ids).subspan(evicted));
  Put(transaction, DataKey(id), data);
  PutMetadata(transaction, id, metadata);
}

BackingStore::EntryBuffers BackingStore::GetEntry(const Transaction& transaction, EntryId id) {
  EntryBuffers entry = {GetMetadata(transaction, id), Get(transaction, DataKey(id))};
  // Empty metadata means a missing entry, whose number mustn't be noted.
  if (!entry.metadata.empty()) m_touches[id] = ++m_touch_count;
  return entry;
}

std::string BackingStore::GetMetadata(const Transaction& transaction, EntryId id) const {
  return Get(transaction, MetadataKey(id));
}

void BackingStore::PutMetadata(Transaction& transaction, EntryId id, std::string_view metadata) {
  Put(transaction, MetadataKey(id), metadata);
}

void BackingStore::RemoveEntries(Transaction& transaction, std::span<const EntryId> ids) {
  if (ids.empty()) return;
  const std::unordered_set<EntryId> removed(ids.begin(), ids.end());
  std::vector<EntryId> rest = GetLruList(transaction);
  std::erase_if(rest, [&](EntryId id) { return removed.contains(id); });
  for (const EntryId id : ids) DeleteRecords(transaction, id);
  PutLruList(transaction, rest);
}

std::uint64_t BackingStore::DeleteRecords(Transaction& transaction, EntryId id) {
  // Noted even if no record is found, so a callback may hear of an entry that wasn't stored.
  transaction.m_removed.push_back(id);
  return Delete(transaction, DataKey(id)) + Delete(transaction, MetadataKey(id));
}

// --- Their ages

std::vector<EntryId> BackingStore::GetLruList(const Transaction& transaction) const {
  std::vector<EntryId> ids = ParseLruList(Get(transaction, s_lru_key));
  // Entries without a lookup keep their stored order at the front; the others follow by their
  // latest lookup. From "[5][12][7]" with a lookup of 12 and then 5 comes 7, 12, 5.
  const auto touched =
      std::stable_partition(ids.begin(), ids.end(), [&](EntryId id) { return !m_touches.contains(id); });
  std::sort(touched, ids.end(), [&](EntryId a, EntryId b) { return m_touches.at(a) < m_touches.at(b); });
  return ids;
}

void BackingStore::PutLruList(Transaction& transaction, std::span<const EntryId> ids) {
  std::string text;
  for (const EntryId id : ids) text.append("[").append(std::to_string(id)).append("]");
  Put(transaction, s_lru_key, text);
  // The list must come from GetLruList, which has merged the lookups; with any other, their order
  // would be lost here.
  m_touches.clear();
}

void BackingStore::SaveTouches() noexcept {
  // Also runs from the destructor, where the store may already have been closed by
  // DestroyInstance.
  if (m_touches.empty() || !IsOpen()) return;
  try {
    Transaction transaction = Begin();
    PutLruList(transaction, GetLruList(transaction));
    transaction.Commit();
  } catch (const std::exception&) {
    // Some entries will be evicted before their time.
  }
}

bool BackingStore::NeedsEviction(std::uint64_t bytes) {
  if (bytes == 0) return false;
  const auto [page_size, used] = CountPages();
  // With a map of 1 MiB and pages of 4096 bytes, 204 of the 256 pages are usable. 5000 bytes need
  // 2 pages, so eviction starts once more than 202 are used.
  const std::uint64_t usable = GetMapSize() / page_size * 4 / 5;
  const std::uint64_t needed = (bytes - 1) / page_size + 1;
  return used + needed > usable;
}

void BackingStore::EvictOldestQuarter() {
  Transaction transaction = Begin();
  const std::vector<EntryId> ids = GetLruList(transaction);
  // Rounds up, so that even a single entry goes: of 5 entries, 2 are removed.
  RemoveEntries(transaction, std::span(ids).first((ids.size() + 3) / 4));
  transaction.Commit();
}

}  // namespace flx::Common
