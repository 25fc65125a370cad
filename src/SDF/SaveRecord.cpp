/*
 * Builds the cross-reference table of a file being saved as entries indexed by object number,
 * apart from the document's own table. One constructor copies the present table, the other starts
 * a fresh one; after that the entries change as objects are written, revived or freed and as file
 * streams take numbers. Entry 0 heads the list of free numbers, which is linked through the offset
 * field.
 */
#include "SDF/SaveRecord.h"

#include "Common/Exception.h"
#include "SDF/XRefTable.h"

namespace flx::SDF {

namespace {

// The generation of free numbers that may not be used again.
constexpr std::uint32_t s_never_reused = 65535;

// A listing wins over a made object. A number with neither gets the default entry, which is free.
SaveRecord::Entry GetPresentEntry(const XRefTable& table, std::size_t obj_num) {
  if (const auto listed = table.FindListing(obj_num))
    return {listed->offset, listed->generation, listed->type};
  const Indirect* const obj = table.FindMade(obj_num);
  if (!obj) return {};
  SaveRecord::Entry entry{obj->GetOffset(), obj->GetField3(), obj->GetField1()};
  if (!obj->IsFree()) return entry;
  entry.is_changed = obj->IsModified() || obj->IsNew();
  // An object that only this process needs keeps its number.
  if (obj_num != 0 && obj->IsLoaded()) entry.generation = s_never_reused;
  return entry;
}

}  // namespace

SaveRecord::SaveRecord(const XRefTable& table) {
  std::size_t size = table.Size();
  while (size > 1 && !table.Find(size - 1)) --size;
  // With room for the streams of the file, so that a huge table isn't moved for them.
  m_entries.reserve(size + size / 16 + 1);
  m_entries.resize(size);
  for (std::size_t i = 0; i < size; ++i) {
    m_entries[i] = GetPresentEntry(table, i);
    // Damaged tables lead anywhere.
    if (m_entries[i].type == Indirect::e_free && m_entries[i].offset >= size) m_entries[i].offset = 0;
  }
}

SaveRecord::SaveRecord(std::size_t size) : m_entries(size, {0, 0, Indirect::e_in_use, true}) {
  m_entries[0] = {0, s_never_reused, Indirect::e_free, true};
}

void SaveRecord::AddObj(const Indirect& obj, Indirect::EntryType type, std::uint64_t offset,
                        std::uint32_t generation) {
  Entry& entry = m_entries[obj.GetObjNum()];
  // Everything is overwritten but is_replaced, so a mark set before the object was written lasts.
  entry = {offset, generation, type, true, entry.is_replaced};
}

void SaveRecord::AddStream(std::uint64_t data_offset, std::uint64_t length, std::uint32_t obj_num,
                           std::uint16_t gen_num) {
  m_streams.push_back({obj_num, gen_num, data_offset, length});
}

std::uint32_t SaveRecord::AddFileStream() {
  std::uint32_t obj_num;
  if (m_reusable.empty()) {
    FLX_CHECK(m_entries.size() <= XRefTable::s_max_obj_num, "The document has too many objects");
    obj_num = static_cast<std::uint32_t>(m_entries.size());
    m_entries.emplace_back();
  } else {
    // The numbers run from the largest down, so the back is the smallest: 9, 7, 4 gives 4 first.
    obj_num = m_reusable.back();
    m_reusable.pop_back();
  }
  m_entries[obj_num] = {0, 0, Indirect::e_in_use, true, true};
  return obj_num;
}

void SaveRecord::SetFileStreamOffset(std::uint32_t obj_num, std::uint64_t offset) {
  m_entries[obj_num].offset = offset;
}

void SaveRecord::Revive(std::uint32_t obj_num) {
  Entry& entry = m_entries[obj_num];
  if (entry.type != Indirect::e_free) return;
  entry.type = Indirect::e_in_use;
  entry.is_changed = false;
}

void SaveRecord::Free(std::uint32_t obj_num) {
  // For a compressed object this field holds its index in the object stream, which must not become
  // a generation.
  const std::uint32_t generation =
      m_entries[obj_num].type == Indirect::e_compressed ? 0 : m_entries[obj_num].generation;
  // The old head is read before it is overwritten: with 0 -> 5, freeing 8 gives 0 -> 8 -> 5.
  m_entries[obj_num] = {m_entries[0].offset, generation, Indirect::e_free, true};
  m_entries[0].offset = obj_num;
  m_entries[0].is_changed = true;
}

void SaveRecord::LinkFreeEntries() {
  std::uint64_t next_free = 0;
  // Going down lets each linked entry point to the next higher one: with 0, 3 and 7 free, 7 gets
  // 0, 3 gets 7 and 0 gets 3.
  for (std::size_t i = m_entries.size(); i-- > 0;) {
    Entry& entry = m_entries[i];
    entry.is_changed = true;
    if (entry.type != Indirect::e_free) continue;
    // Numbers that may not be used again stay out of the chain and point to 0. Entry 0 has the
    // same generation but must stay in as the head.
    const bool is_linked = i == 0 || entry.generation != s_never_reused;
    entry.offset = is_linked ? next_free : 0;
    if (is_linked) next_free = i;
  }
  m_entries[0].generation = s_never_reused;
}

}  // namespace flx::SDF
