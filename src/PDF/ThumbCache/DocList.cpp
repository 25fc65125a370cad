/*
 * Gives each open document a slot, which is the top byte of its thumbnails' entry numbers, and
 * stores which file each slot belongs to, so that an unchanged file finds its thumbnails when it
 * is opened again. GetDocSlot returns the known binding while the document's version stays the
 * same; otherwise AssignSlot serves a new document and Rebind a changed one. Both load the stored
 * record, change it and save it in one transaction, and bring the tokens and index entries in
 * memory up to date only after the commit. A binding's token marks the thumbnails that belong to
 * its state of the file.
 */
#include "PDF/ThumbCache/DocList.h"

#include <algorithm>
#include <bitset>
#include <filesystem>
#include <utility>

#include <zlib.h>

#include "BitmapCache/RecordText.h"
#include "Common/Text/Base64.h"
#include "Platform/Random.h"
#include "SDF/DocCacheSet.h"
#include "SDF/DocImpl.h"
#include "SDF/IDownload.h"
#include "SDF/Indirect.h"
#include "SDF/Security/Protection.h"

namespace flx::Common {

namespace {

using EntryId = BackingStore::EntryId;

constexpr const char* s_record_key = "DocList";
enum State : int { e_modified = 1, e_clean = 2 };

// The low 32 bits hold the page's object number: 0x0300000000000007 is object 7 in slot 3.
DocList::Slot GetSlot(EntryId id) { return static_cast<DocList::Slot>(id >> 56); }

ThumbToken DrawToken() {
  ThumbToken token;
  Platform::FillRandom({reinterpret_cast<std::uint8_t*>(token.data()), sizeof token});
  return token;
}

// Takes one binding of six lines off the front of the text: slot, identifier, state, a reserved
// number and the two halves of the token. The order must match ToText.
DocList::Binding TakeBinding(std::string_view& text) {
  const auto take_number = [&](auto& number) { return ParseDecimal(TakeUntil(text, '\n'), number); };
  DocList::Binding binding;
  int state = 0, reserved = 0;
  const bool has_slot = take_number(binding.slot);
  binding.identifier = TakeUntil(text, '\n').value_or("");
  const bool is_whole = has_slot && take_number(state) && take_number(reserved) &&
                        take_number(binding.token[0]) && take_number(binding.token[1]);
  // A missing line, a line that isn't a number where one is due, or an unknown state makes the
  // whole record count as damaged.
  if (!is_whole || (state != e_modified && state != e_clean)) ThrowDamagedStore("!is_whole");
  binding.is_modified = state == e_modified;
  return binding;
}

std::string ToText(const DocList::Binding& binding) {
  return std::to_string(binding.slot) + '\n' + binding.identifier + '\n' +
         std::to_string(binding.is_modified ? e_modified : e_clean) + "\n0\n" +
         std::to_string(binding.token[0]) + '\n' + std::to_string(binding.token[1]) + '\n';
}

std::string GetChecksum(Filters::Filter& input, std::uint64_t offset, std::uint64_t size) {
  input.Seek(static_cast<std::int64_t>(offset), Filters::Filter::e_begin);
  uLong crc = 0;
  // Takes the input in whatever pieces it offers and stops early at its end, so a limit beyond the
  // end simply covers the rest of the file.
  while (const std::uint64_t count = std::min(size, input.Size())) {
    crc = crc32_z(crc, input.Begin(), count);
    input.Consume(count);
    size -= count;
  }
  return std::to_string(crc);
}

// The part of /ID that changes with each version of the file.
std::string GetEncodedFileId(const SDF::SDFDoc& doc) {
  const SDF::Obj* const id = doc.GetTrailer()->FindObj(SDF::e_ID);
  if (!id || !id->IsArray() || id->Size() != 2 || !id->GetAt(1)->IsString()) return {};
  UString text;
  id->GetAt(1)->GetAsPDFText(text);
  // Keeps the low byte of each unit. Base64 then keeps raw line ends out of the identifier, which
  // would break the record's lines.
  const std::vector<std::uint8_t> low_bytes(text.Units().begin(), text.Units().end());
  return Base64Encode(low_bytes);
}

std::string GetModificationTime(const UString& path) {
  std::error_code error;
  const auto time = std::filesystem::last_write_time(path.ConvertToUtf8(), error);
  // Without a time, as for an input that has no file, the part is left out of the identifier.
  return error ? "" : std::to_string(std::chrono::file_clock::to_sys(time).time_since_epoch().count());
}

}  // namespace

std::string DocList::ComputeDocIdentifier(const SDF::SDFDoc& doc) {
  constexpr std::uint64_t max_tail = 2048, max_head = 16 << 20;
  const SDF::DocImpl& impl = doc.GetImpl();
  const std::unique_ptr<Filters::Filter> input = impl.CreateInputIterator();
  if (!input) return {};
  // Of 10000 bytes, the tail is the 2048 from 7952 on; a file shorter than that is its own tail.
  // The head has a limit too, so a huge file isn't read whole.
  const std::uint64_t size = impl.GetFileSize(), tail = std::min(size, max_tail);
  std::string identifier = GetChecksum(*input, size - tail, tail);
  // Many files have no /ID, and an edit needn't change the length or the end.
  for (const std::string& part :
       {std::to_string(size), GetEncodedFileId(doc), GetChecksum(*input, 0, max_head),
        GetModificationTime(impl.GetInput()->GetFilePath())}) {
    if (!part.empty()) identifier += ',' + part;
  }
  return identifier;
}

DocList::DocList(BackingStore& store, ThumbIndex& index) : m_store(store), m_index(index) {
  Transaction transaction = m_store.Begin();
  Load(transaction);
  const auto entries = GroupEntriesBySlot(transaction);
  // A binding whose thumbnails have all been evicted has nothing left to be recognised for. The
  // record is written only if one went.
  if (std::erase_if(m_bindings, [&](const Binding& binding) { return !entries.contains(binding.slot); }) > 0)
    Save(transaction);
  transaction.Commit();
}

// --- Documents

const DocList::Binding& DocList::GetDocSlot(SDF::SDFDoc& doc) {
  SDF::DocImpl& impl = doc.GetImpl();
  const auto* const download = dynamic_cast<const SDF::IDownload*>(impl.GetInput());
  // A change in any of the three, be it an edit, another input or the end of a download, makes the
  // binding out of date.
  const DocVersion version = {impl.GetCacheInvalidator().GetChangeCount(), impl.GetInput(),
                              download && !download->IsFinished()};
  const auto known = m_documents.find(&doc);
  if (known != m_documents.end() && known->second.version == version) return known->second.binding;

  Binding binding;
  // The identifier of a download would wait for the file.
  binding.is_modified = doc.IsModified() || !version.input || version.is_downloading;
  if (!binding.is_modified) binding.identifier = ComputeDocIdentifier(doc);
  // Holds only for a new slot or a changed file. A recognised file and an unchanged identifier
  // bring back the earlier token.
  binding.token = DrawToken();
  if (known == m_documents.end()) {
    // The identifier decides for a known document. If it is the same, slot and token stay, which
    // also holds from one edit to the next, as both identifiers are empty. Otherwise the document
    // keeps its slot and gets the new token.
    AssignSlot(doc, binding);
  } else if (const Binding& old = known->second.binding; binding.identifier == old.identifier) {
    binding = old;
  } else {
    binding.slot = old.slot;
    Rebind(doc, binding);
  }
  // The reference points into m_documents, where a later call may overwrite or erase the binding,
  // so it isn't for keeping. The purge count is noted for HasSecrets to compare with.
  return (m_documents[&doc] = {std::move(binding), version, impl.GetCacheSet().GetPurgeCount()}).binding;
}

void DocList::AssignSlot(SDF::SDFDoc& doc, Binding& binding) {
  Transaction transaction = m_store.Begin();
  Load(transaction);
  // Modified documents have no identifier, and Load dropped their like.
  const auto earlier = std::find_if(m_bindings.rbegin(), m_bindings.rend(), [&](const Binding& other) {
    // Searched from the back, so the latest binding of the file wins. Two open documents of one
    // file thus share a slot and a token.
    return other.identifier == binding.identifier;
  });
  const bool is_recognised = !binding.is_modified && earlier != m_bindings.rend();
  std::vector<EntryId> adopted;
  if (is_recognised) {
    binding = *earlier;
    adopted = GroupEntriesBySlot(transaction)[binding.slot];
  } else {
    binding.slot = NextFreeSlot();
    // Entry numbers hold only slot and object number, so thumbnails left in the slot would pass
    // for pages of this document.
    FreeSlot(binding.slot, transaction);
  }
  Enter(binding);
  Save(transaction);
  transaction.Commit();

  // Matters when all slots were taken: the open document that had this one is forgotten and gets
  // another at its next GetDocSlot.
  if (!is_recognised)
    std::erase_if(m_documents, [&](const auto& other) { return other.second.binding.slot == binding.slot; });
  for (const EntryId id : adopted) {
    // Numbers that no longer lead to an object in use are passed over, so their entries stay in
    // the store but not in the index.
    SDF::Obj* const page = doc.GetObj(static_cast<std::uint32_t>(id));
    if (page->GetObjNum() != 0 && !page->IsFree())
      m_index[id] = {std::make_unique<SDF::ThumbCacheIdentifier>(page), binding.token};
  }
}

// The document was edited or saved. Its new token keeps it apart from whoever still shows the old file.
void DocList::Rebind(const SDF::SDFDoc& doc, const Binding& binding) {
  Transaction transaction = m_store.Begin();
  Load(transaction);
  std::vector<ThumbIndexEntry*> carried;
  // For an edited document nothing is carried over. Its binding still replaces the one of the file
  // in this slot, so the slot can't be recognised by the old identifier.
  if (!binding.is_modified) carried = CarryOverEntries(doc, binding, transaction);
  Enter(binding);
  Save(transaction);
  transaction.Commit();
  // Follows the commit, so that after a failure the tokens in memory still match the stored ones.
  for (ThumbIndexEntry* const entry : carried) entry->token = binding.token;
}

// Stores the binding's token with the thumbnails that also show the file as it was saved, and removes the
// others. A save may have given the pages other numbers.
std::vector<ThumbIndexEntry*> DocList::CarryOverEntries(const SDF::SDFDoc& doc, const Binding& binding,
                                                        Transaction& transaction) {
  std::vector<ThumbIndexEntry*> carried;
  std::vector<EntryId> outdated;
  for (auto& [id, entry] : m_index) {
    const SDF::Indirect* const page = entry.identifier->GetRoot();
    // The same slot may also serve another open document of the same file, whose pages are left
    // alone. An entry whose page is gone goes on to be removed.
    if (GetSlot(id) != binding.slot || (page && page->GetDoc() != &doc)) continue;
    std::optional<ThumbMetadata> metadata = ThumbMetadata::Parse(m_store.GetMetadata(transaction, id));
    // If a save turned object 7 into 9, the page would now be looked up under another number, so
    // the entry under 7 is outdated. So is one whose stored token differs from that in memory,
    // since it was written for another binding.
    if (!page || binding.GetEntryId(page->GetObjNum()) != id || !metadata || metadata->token != entry.token ||
        entry.shows_edits || entry.identifier->IsInvalidated()) {
      outdated.push_back(id);
      continue;
    }
    metadata->token = binding.token;
    m_store.PutMetadata(transaction, id, metadata->GetRecord());
    // Rebind uses these pointers after the commit, so the removals it reports mustn't touch the
    // entries carried over.
    carried.push_back(&entry);
  }
  m_store.RemoveEntries(transaction, outdated);
  return carried;
}

bool DocList::HasSecrets(const SDF::SDFDoc& doc) const {
  const auto known = m_documents.find(&doc);
  SDF::DocImpl& impl = doc.GetImpl();
  // An unknown document answers false. For a known one, any purge since it was bound counts as
  // much as protection.
  return known != m_documents.end() &&
         (SDF::IsProtected(impl) || impl.GetCacheSet().GetPurgeCount() != known->second.purge_count);
}

std::vector<SDF::SDFDoc*> DocList::GetDocuments() const {
  std::vector<SDF::SDFDoc*> docs;
  for (const auto& [doc, bound] : m_documents) docs.push_back(doc);
  return docs;
}

void DocList::ReleaseDocuments() {
  m_documents.clear();
  Transaction transaction = m_store.Begin();
  // Load leaves out the bindings of modified documents, so saving right after it strikes them from
  // the record. Those of unchanged files stay for the next opening.
  Load(transaction);
  Save(transaction);
  transaction.Commit();
}

// --- Slots

void DocList::Load(const Transaction& transaction) {
  const std::string record = m_store.Get(transaction, s_record_key);
  // What was in memory gives way to the record, which other processes may have changed.
  m_bindings.clear();
  for (std::string_view text = record; !text.empty();)
    if (const Binding binding = TakeBinding(text); !binding.is_modified) Enter(binding);
}

void DocList::Save(Transaction& transaction) {
  std::string record;
  for (const Binding& binding : m_bindings) record += ToText(binding);
  m_store.Put(transaction, s_record_key, record);
}

void DocList::Enter(const Binding& binding) {
  // Leaves one binding for each slot and puts the latest last: entering slot 1 into 1, 2, 3 gives
  // 2, 3, 1. NextFreeSlot relies on this order.
  std::erase_if(m_bindings, [&](const Binding& other) { return other.slot == binding.slot; });
  m_bindings.push_back(binding);
}

// When all are taken, the one that was bound longest ago.
DocList::Slot DocList::NextFreeSlot() {
  std::bitset<256> taken;
  for (const Binding& binding : m_bindings) taken.set(binding.slot);
  // Edited documents are missing from m_bindings after a Load, so their slots must be counted from
  // here.
  for (const auto& [doc, bound] : m_documents) taken.set(bound.binding.slot);
  // If the record is empty, open documents hold every slot, and the next in turn is taken over.
  if (taken.all()) return m_bindings.empty() ? m_next_slot++ : m_bindings.front().slot;
  while (taken[m_next_slot]) ++m_next_slot;
  return m_next_slot++;
}

// Also a slot that the record doesn't list may have entries: those of a modified document.
void DocList::FreeSlot(Slot slot, Transaction& transaction) {
  // The binding must go with the entries, or its file would later be recognised in a slot that
  // holds another's thumbnails.
  std::erase_if(m_bindings, [&](const Binding& binding) { return binding.slot == slot; });
  m_store.RemoveEntries(transaction, GroupEntriesBySlot(transaction)[slot]);
}

std::map<DocList::Slot, std::vector<EntryId>> DocList::GroupEntriesBySlot(
    const Transaction& transaction) const {
  std::map<Slot, std::vector<EntryId>> entries;
  // Keeps the order from oldest to newest within each slot. A slot without entries has no key,
  // which the constructor relies on.
  for (const EntryId id : m_store.GetLruList(transaction)) entries[GetSlot(id)].push_back(id);
  return entries;
}

}  // namespace flx::Common
