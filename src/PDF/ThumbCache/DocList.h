#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "BitmapCache/ThumbMetadata.h"
#include "PDF/ThumbCache/BackingStore.h"
#include "SDF/CacheIdentifier.h"

namespace flx::SDF {
class SDFDoc;
}

namespace flx::Common {

// A thumbnail that a cache knows to be in the store.
struct ThumbIndexEntry {
  std::unique_ptr<SDF::ThumbCacheIdentifier> identifier;
  // A stored entry with another one shows something else.
  ThumbToken token;
  // It was drawn while the document had unsaved changes. A drawing may use what was read before them, so this
  // one can't stand for the saved file.
  bool shows_edits = false;
};
using ThumbIndex = std::map<BackingStore::EntryId, ThumbIndexEntry>;

// Gives documents the 256 slots by which their thumbnails are stored, and an unmodified file the slot that it
// had before, in whatever process. All tables share the store's record "DocList".
//
// Callers hold the document's lock and then the mutex of the thumbnail caches.
class DocList {
public:
  using Slot = std::uint8_t;

  // Six lines of the record.
  struct Binding {
    BackingStore::EntryId GetEntryId(std::uint32_t obj_num) const {
      return std::uint64_t{slot} << 56 | obj_num;
    }

    Slot slot = 0;
    std::string identifier;
    // Such a document isn't recognised again.
    bool is_modified = false;
    ThumbToken token = {};
  };

  // Frees the slots without thumbnails. The index gets those of the documents that are recognised.
  DocList(BackingStore& store, ThumbIndex& index);

  // Binds the document, or brings its binding up to date. Good until the next call.
  const Binding& GetDocSlot(SDF::SDFDoc& doc);
  // Whether thumbnails may be stored that show what the document now protects or no longer holds.
  bool HasSecrets(const SDF::SDFDoc& doc) const;
  std::vector<SDF::SDFDoc*> GetDocuments() const;
  void ReleaseDocuments();

  // Checksums, size, file identifier and time of the file that the document reads from. Empty without one.
  static std::string ComputeDocIdentifier(const SDF::SDFDoc& doc);

private:
  using Transaction = BackingStore::Transaction;

  // Stays the same while a document is neither edited nor saved.
  struct DocVersion {
    bool operator==(const DocVersion&) const = default;

    std::uint64_t change_count;
    const void* input;
    bool is_downloading;
  };
  struct BoundDoc {
    Binding binding;
    DocVersion version;
    std::uint64_t purge_count;
  };

  // These run their own transactions. The binding comes with all but its slot.
  void AssignSlot(SDF::SDFDoc& doc, Binding& binding);
  void Rebind(const SDF::SDFDoc& doc, const Binding& binding);

  void Load(const Transaction& transaction);
  void Save(Transaction& transaction);
  // Makes it the most recently bound.
  void Enter(const Binding& binding);
  Slot NextFreeSlot();
  void FreeSlot(Slot slot, Transaction& transaction);
  std::map<Slot, std::vector<BackingStore::EntryId>> GroupEntriesBySlot(const Transaction& transaction) const;
  std::vector<ThumbIndexEntry*> CarryOverEntries(const SDF::SDFDoc& doc, const Binding& binding,
                                                 Transaction& transaction);

  BackingStore& m_store;
  ThumbIndex& m_index;
  // The record as of this transaction, the least recently bound first.
  std::vector<Binding> m_bindings;
  std::map<SDF::SDFDoc*, BoundDoc, std::less<>> m_documents;
  Slot m_next_slot = 0;
};

}  // namespace flx::Common
