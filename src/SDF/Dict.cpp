/*
 * Stores a dictionary as a vector of separately allocated entries, sorted by key, so that lookups
 * are binary searches. LowerBound() gives the place of a key for searching and inserting alike,
 * and each change has to keep the order and leave no key twice. Iterators hold an entry's address
 * plus its last known index, which IndexOf() corrects after other entries have moved. Changes go
 * through checks of document and owner first, and then flag the dictionary as modified.
 */
#include "SDF/Dict.h"

#include <algorithm>
#include <utility>

#include "Common/Exception.h"
#include "Filters/FilterWriter.h"
#include "SDF/Indirect.h"
#include "SDF/Visitor.h"

namespace flx::SDF {

// Each entry has an address of its own, so that iterators and keys outlive changes to the others.
struct DictEntry {
  DictEntry(Name new_key, OwnedValue new_value) : key(std::move(new_key)), value(std::move(new_value)) {}

  Name key;
  OwnedValue value;

  // Entries share the allocator of the objects. The two operators belong together: memory from one
  // must go back through the other, with its size.
  static void* operator new(std::size_t size) { return Obj::operator new(size); }
  static void operator delete(void* memory, std::size_t size) { Obj::operator delete(memory, size); }
};

// The key must not be changed through this reference, since the order of the entries depends on
// it. Rename() moves the entry as well.
Name& DictIterator::Key() const {
  FLX_CHECK(mp_entry, "The end of a dictionary has no entry");
  return mp_entry->key;
}

Obj* DictIterator::Value() const {
  FLX_CHECK(mp_entry, "The end of a dictionary has no entry");
  return mp_entry->value.get();
}

DictIterator& DictIterator::operator++() { return *this = mp_dict->At(mp_dict->IndexOf(*this) + 1); }
// From the end this leads to the last entry. From the first one the index wraps around to the
// largest number, which At() turns into the end.
DictIterator& DictIterator::operator--() { return *this = mp_dict->At(mp_dict->IndexOf(*this) - 1); }

Dict::Dict() = default;

Dict::Dict(const Dict& other) {
  m_entries.reserve(other.m_entries.size());
  for (const auto& entry : other.m_entries) {
    // Owned before the entry is allocated, so that the clone isn't lost if that throws. The source
    // is sorted already, and its order is kept.
    OwnedValue value(entry->value->Clone());
    m_entries.push_back(std::make_unique<DictEntry>(entry->key, std::move(value)));
  }
}

Dict::Dict(std::span<OwnedValue> keys_and_values, Indirect* owner) {
  SetOwner(owner);
  const auto is_before = [](const auto& a, const auto& b) { return a->key.Compare(b->key) < 0; };
  const auto is_equal = [](const auto& a, const auto& b) { return a->key.Compare(b->key) == 0; };
  m_entries.reserve(keys_and_values.size() / 2);
  // From the last pair on, so that of equal keys it is the first one here.
  for (std::size_t i = keys_and_values.size(); i >= 2; i -= 2) {
    auto& key = static_cast<Name&>(*keys_and_values[i - 2]);
    auto& entry = m_entries.emplace_back(
        std::make_unique<DictEntry>(std::move(key), std::move(keys_and_values[i - 1])));
    entry->key.SetOwner(owner);
  }
  // Most dictionaries are small, and a few insertions beat the buffer that the stable sort needs.
  if (m_entries.size() <= 24) {
    // Each entry goes behind those with an equal key, which makes this as stable as the sort
    // below.
    for (auto next = m_entries.begin(); next != m_entries.end(); ++next)
      std::rotate(std::upper_bound(m_entries.begin(), next, *next, is_before), next, next + 1);
  } else {
    std::stable_sort(m_entries.begin(), m_entries.end(), is_before);
  }
  m_entries.erase(std::unique(m_entries.begin(), m_entries.end(), is_equal), m_entries.end());
}

Dict::~Dict() = default;

void Dict::Accept(ObjVisitor& visitor) { visitor.VisitDict(this); }

Obj* Dict::Clone() const { return new Dict(*this); }

namespace {

void WriteEntry(Filters::FilterWriter& writer, const Name& key, const Obj& value) {
  key.Write(writer);
  // These values don't start with a delimiter, so without the space they would run into the name:
  // /Length and 12 would read as /Length12.
  if (value.IsIndirect() || value.IsNumber() || value.IsBool() || value.IsNull()) writer.WriteUChar(' ');
  value.Write(writer);
}

// A signature is never enciphered, and always written in hexadecimal.
void WriteSignature(Filters::FilterWriter& writer, const Name& key, const Obj& value) {
  key.Write(writer);
  writer.WriteUChar('<');
  writer.WriteHex({value.GetBuffer(), value.Size()});
  writer.WriteUChar('>');
}

}  // namespace

void Dict::Write(Filters::FilterWriter& writer) const {
  writer.WriteString("<<");
  bool is_signature = false;
  for (const auto& entry : m_entries) {
    // One pass is enough, because ByteRange sorts before Contents.
    if (entry->key.Compare(e_ByteRange) == 0) is_signature = true;
    if (is_signature && entry->key.Compare(e_Contents) == 0 && entry->value->IsString())
      WriteSignature(writer, entry->key, *entry->value);
    else
      WriteEntry(writer, entry->key, *entry->value);
  }
  writer.WriteString(">>");
}

void Dict::WriteWith(Filters::FilterWriter& writer, const Name& key, const Obj& value) const {
  writer.WriteString("<<");
  const std::size_t position = LowerBound(key);
  // Runs one step past the last entry, for a key that sorts behind all others. With A and C
  // present and B given, the position is 1: A is written, then B, then C, as its key differs. Had
  // entry 1 been B, its old value would be skipped.
  for (std::size_t i = 0; i <= m_entries.size(); ++i) {
    if (i == position) WriteEntry(writer, key, value);
    if (i == m_entries.size()) break;
    if (i != position || m_entries[i]->key.Compare(key) != 0)
      WriteEntry(writer, m_entries[i]->key, *m_entries[i]->value);
  }
  writer.WriteString(">>");
}

// Gives the index of the first key that isn't smaller, or the number of entries. Another key may
// be there, so callers compare before they take it for a match.
std::size_t Dict::LowerBound(const Name& key) const {
  const auto found =
      std::lower_bound(m_entries.begin(), m_entries.end(), key,
                       [](const auto& entry, const Name& wanted) { return entry->key.Compare(wanted) < 0; });
  return static_cast<std::size_t>(found - m_entries.begin());
}

DictIterator Dict::At(std::size_t index) const {
  return index < m_entries.size() ? DictIterator(this, m_entries[index].get(), index) : DictEnd();
}

std::size_t Dict::IndexOf(const DictIterator& position) const {
  if (!position.mp_entry) return m_entries.size();
  const auto is_at = [&](std::size_t index) {
    return index < m_entries.size() && m_entries[index].get() == position.mp_entry;
  };
  // The remembered index is tried first, and the key is searched only if entries have shifted.
  // This reads the entry, so an iterator must not be used once its own entry is erased.
  if (is_at(position.m_index)) return position.m_index;
  const std::size_t index = LowerBound(position.mp_entry->key);
  return is_at(index) ? index : m_entries.size();
}

DictIterator Dict::FindEntry(const Name& key) const {
  const std::size_t index = LowerBound(key);
  return index < m_entries.size() && m_entries[index]->key.Compare(key) == 0 ? At(index) : DictEnd();
}

DictIterator Dict::DictBegin() const { return At(0); }
DictIterator Dict::DictEnd() const { return DictIterator(this, nullptr, m_entries.size()); }

// An entry whose value is null, or refers to a freed object, counts as missing here. FindEntry()
// still sees it, which lets Put() reuse it instead of adding the key twice.
DictIterator Dict::Find(const Name& key) const {
  const DictIterator found = FindEntry(key);
  if (found == DictEnd()) return found;
  const Obj* const value = found.Value();
  const bool is_absent =
      (value->IsIndirect() && value->IsFree() && value->GetObjNum() != 0) || value->IsNull();
  return is_absent ? DictEnd() : found;
}

Obj* Dict::FindObj(const Name& key) const {
  const DictIterator found = Find(key);
  return found == DictEnd() ? nullptr : found.Value();
}

// Goes by the entry alone, so unlike with Find() a null value counts as present.
DictIterator Dict::Get(const Name& key) const {
  const DictIterator found = FindEntry(key);
  if (found == DictEnd())
    FLX_CHECK(false, std::string("The dictionary does not contain required key: ") + key.GetName());
  return found;
}

DictIterator Dict::InsertAt(std::size_t index, const Name& key) {
  // The value is empty until the caller fills it, which must happen before anything reads the
  // entry. The index has to come from LowerBound().
  auto entry = std::make_unique<DictEntry>(key, nullptr);
  entry->key.SetOwner(GetOwner());
  if (m_entries.empty()) m_entries.reserve(4);
  m_entries.insert(m_entries.begin() + static_cast<std::ptrdiff_t>(index), std::move(entry));
  return At(index);
}

DictIterator Dict::Put(const Name& key, Obj* obj) {
  FLX_CHECK(obj, "The value can't be NULL (0)");
  if (const SDFDoc* const this_doc = obj->IsIndirect() ? GetDoc() : nullptr)
    FLX_CHECK(this_doc == obj->GetDoc(), "Objects cannot belong to different documents");
  const std::size_t index = LowerBound(key);
  const bool is_known = index < m_entries.size() && m_entries[index]->key.Compare(key) == 0;
  // Putting the same object again changes and flags nothing. This comes before the owner check,
  // which is for objects that are new here.
  if (is_known && At(index).Value() == obj) return At(index);
  // Both calls come before InsertAt(), so that a throw from them leaves no entry without a value.
  CheckHasNoOwner(*obj);
  Associate(obj);
  const DictIterator position = is_known ? At(index) : InsertAt(index, key);
  position.mp_entry->value.reset(obj);
  SetModified(true, obj);
  return position;
}

void Dict::Replace(DictIterator position, Obj* obj) {
  FLX_CHECK(obj, "The value can't be NULL (0)");
  if (const SDFDoc* const this_doc = obj->IsIndirect() ? GetDoc() : nullptr)
    FLX_CHECK(this_doc == obj->GetDoc(), "Objects can't belong to different documents");
  // Throws for the end position. An object that is in place already skips the owner check and the
  // reset, but still flags the change.
  const bool is_new = position.Value() != obj;
  if (is_new) CheckHasNoOwner(*obj);
  Associate(obj);
  if (is_new) position.mp_entry->value.reset(obj);
  SetModified(true, obj);
}

void Dict::EraseAndFlag(std::size_t index) {
  // Also the way out for a missing key or the end position: nothing is erased or flagged.
  if (index >= m_entries.size()) return;
  m_entries.erase(m_entries.begin() + static_cast<std::ptrdiff_t>(index));
  SetModified(true);
}

void Dict::Erase(DictIterator position) { EraseAndFlag(IndexOf(position)); }
void Dict::Erase(const Name& key) { EraseAndFlag(IndexOf(FindEntry(key))); }

DictIterator Dict::Rename(const Name& old_key, const Name& new_key) {
  const DictIterator found = Find(old_key);
  return found == DictEnd() ? found : Rename(found, new_key);
}

DictIterator Dict::Rename(DictIterator position, const Name& new_key) {
  // Refuses a new key that is taken, even by a null value or by this very entry.
  if (IndexOf(position) == m_entries.size() || FindEntry(new_key) != DictEnd()) return DictEnd();
  const DictIterator renamed = InsertAt(LowerBound(new_key), new_key);
  renamed.mp_entry->value = std::move(position.mp_entry->value);
  // Looked up again, because the insertion may have moved the old entry. Renaming A to Z in A, M
  // gives A, M, Z; erasing index 0 then moves Z from 2 to 1, which the last IndexOf() finds.
  m_entries.erase(m_entries.begin() + static_cast<std::ptrdiff_t>(IndexOf(position)));
  SetModified(true);
  return At(IndexOf(renamed));
}

Obj* Dict::MakeIndirect(const Name& key) { return Indirect::Replace(Get(key).mp_entry->value); }

}  // namespace flx::SDF
