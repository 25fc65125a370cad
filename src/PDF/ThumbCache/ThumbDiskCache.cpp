#include "PDF/ThumbCache/ThumbDiskCache.h"

#include <charconv>
#include <mutex>

#include "BitmapCache/LZ4Compressor.h"
#include "BitmapCache/RecordText.h"
#include "PDF/Base/DocLock.h"
#include "SDF/Indirect.h"
#include "SDF/Security/Protection.h"

namespace flx::Common {

namespace {

using EntryId = BackingStore::EntryId;

constexpr const char* s_settings_key = "Settings";

// Guards all caches and their store.
std::recursive_mutex s_thumbs_mutex;

// The lines of the settings that come before the map size. They are compared as text, since six digits don't
// bring every fraction back.
std::string FormatLimits(std::uint64_t max_bytes, double max_fraction) {
  char fraction[32];
  char* const end =
      std::to_chars(fraction, std::end(fraction), max_fraction, std::chars_format::general, 6).ptr;
  return std::to_string(max_bytes) + '\n' + std::string(fraction, end) + '\n';
}

bool IsStorable(const CachedBitmap& thumb) {
  return thumb.pixels && !thumb.is_compressed && thumb.bytes_per_pixel == 4 &&
         thumb.stride == std::uint64_t{thumb.width} * 4 &&
         thumb.byte_size == std::uint64_t{thumb.stride} * thumb.height &&
         thumb.byte_size <= BitmapCompressor::s_max_raw_size;
}

// A page that is no indirect object has no number to be stored by.
bool HasNumber(const SDF::Obj* page) { return page && page->IsIndirect(); }

}  // namespace

ThumbDiskCache::ThumbDiskCache() : mp_compressor(std::make_unique<LZ4Compressor>()) {}

ThumbDiskCache::~ThumbDiskCache() {
  const std::lock_guard lock(s_thumbs_mutex);
  Detach();
}

// --- The store

void ThumbDiskCache::Configure(bool use_disk_cache, std::uint64_t max_bytes, double max_fraction,
                               std::uint64_t thumb_size) {
  const std::lock_guard lock(s_thumbs_mutex);
  Detach();
  if (!use_disk_cache) return;
  m_settings = {max_bytes, ClampFraction(max_fraction), thumb_size};
  try {
    OpenStore();
  } catch (const Exception& failure) {
    Recover(failure);
  }
}

void ThumbDiskCache::OpenStore() {
  const auto attach = [&] {
    return Attach(BackingStore::GetInstance(m_settings.max_bytes, m_settings.max_fraction));
  };
  if (attach()) return;
  BackingStore::DestroyInstance();
  attach();
}

// What is removed from the store can still be read in its file, so that has to go as a whole.
void ThumbDiskCache::WipeStoreIfSecret(const SDF::SDFDoc& doc) {
  if (!mp_slot_table->HasSecrets(doc)) return;
  Reset();
  OpenStore();
}

bool ThumbDiskCache::Attach(const std::shared_ptr<BackingStore>& store) {
  if (!ClaimForSettings(*store)) return false;
  mp_slot_table = std::make_unique<DocList>(*store, m_index);
  mp_store = store;
  mp_store->SetRemovalCallback(OnEntryRemoved, this);
  return true;
}

bool ThumbDiskCache::ClaimForSettings(BackingStore& store) const {
  const std::string limits = FormatLimits(m_settings.max_bytes, m_settings.max_fraction);
  const std::string thumb_size = std::to_string(m_settings.thumb_size);
  BackingStore::Transaction transaction = store.Begin();
  const std::string record = store.Get(transaction, s_settings_key);
  if (record.empty()) {
    store.Put(transaction, s_settings_key, limits + std::to_string(store.GetMapSize()) + '\n' + thumb_size);
    transaction.Commit();
    return true;
  }
  if (!record.starts_with(limits)) return false;
  std::string_view rest = std::string_view(record).substr(limits.size());
  // The file never shrinks, so it has to go when the disk has much less room than it had.
  std::uint64_t map_size = 0;
  return ParseDecimal(TakeUntil(rest, '\n'), map_size) && map_size <= 2 * store.GetMapSize() &&
         rest == thumb_size;
}

void ThumbDiskCache::Detach() {
  if (mp_store) {
    mp_store->SetRemovalCallback(nullptr, this);
    mp_store->SaveTouches();
  }
  mp_slot_table.reset();
  mp_store.reset();
  m_index.clear();
}

void ThumbDiskCache::Reset() {
  const std::lock_guard lock(s_thumbs_mutex);
  BackingStore::DestroyInstance();
  Detach();
}

void ThumbDiskCache::WithStore(const std::function<void()>& operation) {
  const std::lock_guard lock(s_thumbs_mutex);
  try {
    if (mp_store && !mp_store->IsOpen()) {
      // Another cache has discarded the store, and may have opened a new one.
      Detach();
      if (const std::shared_ptr<BackingStore> store = BackingStore::FindInstance()) Attach(store);
    }
    if (mp_store) operation();
  } catch (const Exception& failure) {
    Recover(failure);
  }
}

// The operation that failed stays undone.
void ThumbDiskCache::Recover(const Exception& failure) {
  if (IsMapFull(failure) && TryEviction()) return;
  Reset();
  if (!IsMapFull(failure) && !IsDamagedStore(failure)) return;
  try {
    OpenStore();
  } catch (const Exception&) {
    Reset();
  }
}

// Free pages that lie apart fill the map early. Removing takes pages too, and may find none.
bool ThumbDiskCache::TryEviction() {
  if (!mp_store) return false;
  try {
    mp_store->EvictOldestQuarter();
    return true;
  } catch (const Exception&) {
    return false;
  }
}

bool ThumbDiskCache::IsNearlyFull() {
  constexpr std::uint64_t reserve = 4 << 20;
  bool is_nearly_full = true;
  WithStore([&] { is_nearly_full = mp_store->NeedsEviction(reserve); });
  return is_nearly_full;
}

// --- Documents

void ThumbDiskCache::WithBinding(SDF::SDFDoc& doc,
                                 const std::function<void(const DocList::Binding&)>& operation) {
  const PDF::DocLock doc_lock(&doc, false);
  WithStore([&] {
    WipeStoreIfSecret(doc);
    if (mp_store && !SDF::IsProtected(doc.GetImpl())) operation(mp_slot_table->GetDocSlot(doc));
  });
}

std::int64_t ThumbDiskCache::GetDocSlot(SDF::SDFDoc& doc) {
  std::int64_t slot = -1;
  WithBinding(doc, [&](const DocList::Binding& binding) { slot = binding.slot; });
  return slot;
}

void ThumbDiskCache::ReleaseDocuments() {
  // This is the last chance to see that one of them became protected or was redacted.
  std::vector<SDF::SDFDoc*> docs;
  WithStore([&] { docs = mp_slot_table->GetDocuments(); });
  for (SDF::SDFDoc* const doc : docs) {
    const PDF::DocLock doc_lock(doc, false);
    WithStore([&] { WipeStoreIfSecret(*doc); });
  }
  WithStore([&] {
    m_index.clear();
    mp_slot_table->ReleaseDocuments();
    mp_store->SaveTouches();
  });
}

// --- Thumbnails

void ThumbDiskCache::PutThumb(SDF::Obj* page, const CachedBitmap& thumb) {
  if (!HasNumber(page) || !IsStorable(thumb)) return;
  WithBinding(*page->GetDoc(), [&](const DocList::Binding& binding) {
    const EntryId id = binding.GetEntryId(page->GetObjNum());
    CachedBitmap compressed = thumb;
    mp_compressor->Compress(compressed);
    BackingStore::Transaction transaction = mp_store->Begin();
    mp_store->PutEntry(transaction, id,
                       {reinterpret_cast<const char*>(compressed.pixels), compressed.byte_size},
                       ThumbMetadata::Describe(compressed, binding.token).GetRecord());
    transaction.Commit();

    const auto known = m_index.find(id);
    const bool shows_edits = page->GetDoc()->IsModified();
    if (known != m_index.end() && known->second.identifier->GetRoot() == page) {
      known->second.token = binding.token;
      known->second.shows_edits = shows_edits;
    } else {
      m_index[id] = {std::make_unique<SDF::ThumbCacheIdentifier>(page), binding.token, shows_edits};
    }
  });
}

CachedBitmap ThumbDiskCache::GetThumb(SDF::Obj* page) {
  CachedBitmap thumb;
  if (!HasNumber(page)) return thumb;
  WithBinding(*page->GetDoc(), [&](const DocList::Binding& binding) {
    const auto known = m_index.find(binding.GetEntryId(page->GetObjNum()));
    if (known == m_index.end()) return;
    const auto& [id, entry] = *known;
    // A save can give a page the number that another one had.
    if (const SDF::Obj* const root = entry.identifier->GetRoot(); root && root != page) return;
    if (entry.identifier->IsInvalidated()) {
      RemoveThumb(id);
    } else {
      thumb = LoadThumb(id, entry.token);
    }
  });
  return thumb;
}

CachedBitmap ThumbDiskCache::LoadThumb(EntryId id, const ThumbToken& token) {
  const BackingStore::EntryBuffers entry = mp_store->GetEntry(mp_store->Begin(), id);
  if (const std::optional<ThumbMetadata> metadata = ThumbMetadata::Parse(entry.metadata)) {
    // Whoever has the slot now may still want it.
    if (metadata->token != token) return {};
    std::optional<CachedBitmap> thumb = metadata->MakeBitmap(entry.data);
    if (thumb && mp_compressor->Decompress(*thumb)) return *thumb;
  }
  RemoveThumb(id);
  return {};
}

void ThumbDiskCache::RemoveThumb(EntryId id) {
  BackingStore::Transaction transaction = mp_store->Begin();
  mp_store->RemoveEntry(transaction, id);
  transaction.Commit();
}

void ThumbDiskCache::OnEntryRemoved(EntryId id, void* cache) {
  static_cast<ThumbDiskCache*>(cache)->m_index.erase(id);
}

}  // namespace flx::Common
