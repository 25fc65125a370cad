/*
 * Keeps a document's indirect objects by number in two parts. The main vector is read without a
 * lock, and the overflow deque takes what readers add under m_mutex. A slot starts as a packed
 * listing of 8 bytes and becomes an Indirect at the first lookup that needs it. Functions that
 * resize or append call Merge first, so a number means the same slot before and after.
 */
#include "SDF/XRefTable.h"

#include <algorithm>
#include <utility>

namespace flx::SDF {

// The offset gets the upper 45 bits and the generation 16, so larger values are refused rather
// than cut off. Offset 100, generation 0 and a type of value 1 give 100 << 19 | 1 << 1 | 1 =
// 52428803. The set lowest bit tells a listing from an address.
bool XRefSlot::List(Indirect::EntryType type, std::uint64_t offset, std::uint32_t generation) {
  if (offset >= std::uint64_t{1} << 45 || generation > 0xFFFF) return false;
  m_value.store(offset << 19 | std::uint64_t{generation} << 3 | std::uint64_t{type} << 1 | 1,
                std::memory_order_relaxed);
  return true;
}

Indirect* XRefSlot::MakeListed(std::uint64_t value, DocImpl& doc, std::uint64_t obj_num) const {
  const Listing listing = ToListing(value);
  auto made = std::make_unique<Indirect>(doc, nullptr, listing.offset, static_cast<std::uint32_t>(obj_num),
                                         listing.generation, listing.type, false);
  // Another thread may have been quicker.
  const bool is_first = m_value.compare_exchange_strong(value, reinterpret_cast<std::uintptr_t>(made.get()),
                                                        std::memory_order_acq_rel, std::memory_order_acquire);
  return is_first ? made.release() : ToIndirect(value);
}

// The limit is exclusive. A file of 16777216 bytes gets 16777216 / 8 = 2097152, one of 1000 bytes
// still gets 1048576, and none gets more than 8388608.
std::uint64_t XRefTable::GetObjNumLimit(std::uint64_t file_size) {
  constexpr std::uint64_t always_allowed = 1048576, smallest_obj = 8;
  return std::clamp(file_size / smallest_obj, always_allowed, s_max_obj_num + 1);
}

XRefSlot& XRefTable::GetOverflowAt(std::size_t obj_num) {
  const std::lock_guard lock(m_mutex);
  return m_overflow[obj_num - m_entries.size()];
}

Indirect* XRefTable::FindInOverflow(std::uint64_t obj_num) const {
  const std::lock_guard lock(m_mutex);
  const std::uint64_t index = obj_num - m_entries.size();
  return index < m_overflow.size() ? m_overflow[index].Get() : nullptr;
}

Indirect* XRefTable::FindInUse(std::uint64_t obj_num) const {
  // Asks the listing first, because Find would build an object just to learn that the number is
  // free.
  if (const auto listing = FindListing(obj_num); listing && listing->type == Indirect::e_free) return nullptr;
  Indirect* const entry = Find(obj_num);
  return entry && !entry->IsFree() ? entry : nullptr;
}

// An overflow slot's index counts from the end of the main part, so appending them in order keeps
// their numbers. The Indirects themselves don't move, so pointers to them stay valid.
void XRefTable::Merge() {
  const std::lock_guard lock(m_mutex);
  if (m_overflow.empty()) return;
  m_entries.insert(m_entries.end(), std::make_move_iterator(m_overflow.begin()),
                   std::make_move_iterator(m_overflow.end()));
  m_overflow.clear();
}

void XRefTable::Resize(std::size_t size) {
  Merge();
  m_entries.resize(size);
}

void XRefTable::Reserve(std::size_t size) {
  Merge();
  m_entries.reserve(size);
}

XRefSlot& XRefTable::Grow(std::size_t obj_num) {
  if (obj_num >= m_entries.size()) {
    Merge();
    // Grows by half at least, so that listing numbers one by one doesn't move the table each time.
    // With a capacity of 10000, number 10000 reserves max(11024, 15000) = 15000.
    if (obj_num >= m_entries.capacity())
      m_entries.reserve(std::max(obj_num + 1024, m_entries.capacity() + m_entries.capacity() / 2));
    if (obj_num >= m_entries.size()) m_entries.resize(obj_num + 1);
  }
  return GetAt(obj_num);
}

bool XRefTable::IsListed(std::size_t obj_num) const {
  if (obj_num >= m_entries.size()) return false;
  const XRefSlot& slot = m_entries[obj_num];
  return slot.IsListed() || (slot && slot->GetOffset() != Indirect::s_unset_offset);
}

void XRefTable::List(std::size_t obj_num, Indirect::EntryType type, std::uint64_t offset,
                     std::uint32_t generation) {
  XRefSlot& slot = Grow(obj_num);
  // Grow turns an existing listing into an object, so only an empty slot takes the packed form.
  // Numbers too large for that get an Indirect at once.
  if (!slot && slot.List(type, offset, generation)) return;
  if (!slot)
    slot = std::make_unique<Indirect>(m_doc, nullptr, offset, static_cast<std::uint32_t>(obj_num), generation,
                                      type, false);
  slot->SetField1(type);
  slot->SetOffset(offset);
  slot->SetField3(generation);
}

Indirect* XRefTable::PushBack(std::unique_ptr<Indirect> entry) {
  Merge();
  return (m_entries.emplace_back() = std::move(entry)).Get();
}

void XRefTable::Clear() {
  Merge();
  // Targets refer to entries, so they go first.
  for (const auto& entry : m_entries)
    if (entry) delete entry->GetTarget();
  m_entries.clear();
  std::fill(std::begin(mp_shared), std::end(mp_shared), nullptr);
}

bool XRefTable::IsModified() const {
  return std::any_of(m_entries.begin(), m_entries.end(),
                     [](const auto& entry) { return entry && entry->IsModified(); });
}

// The mutex is held from the check to the end, so two readers can't both build the object. Its
// number follows those of both parts.
Indirect* XRefTable::GetShared(SharedObj which, DocImpl& doc, Indirect::EntryType type,
                               std::unique_ptr<Obj> (*make)()) {
  const std::lock_guard lock(m_mutex);
  if (!mp_shared[which]) {
    const auto obj_num = static_cast<std::uint32_t>(m_entries.size() + m_overflow.size());
    auto& entry = m_overflow.emplace_back();
    entry = std::make_unique<Indirect>(doc, make().release(), 0, obj_num, 0, type, false);
    mp_shared[which] = entry.Get();
  }
  return mp_shared[which];
}

bool XRefTable::IsShared(const Indirect* entry) const {
  const std::lock_guard lock(m_mutex);
  return std::find(std::begin(mp_shared), std::end(mp_shared), entry) != std::end(mp_shared);
}

// The entry stays in the table. Only the shortcut to it is cleared, so GetShared builds a new one
// under a new number.
void XRefTable::ForgetShared(const Indirect* entry) {
  const std::lock_guard lock(m_mutex);
  std::replace(std::begin(mp_shared), std::end(mp_shared), const_cast<Indirect*>(entry),
               static_cast<Indirect*>(nullptr));
}

}  // namespace flx::SDF
