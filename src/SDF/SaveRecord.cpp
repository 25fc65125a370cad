#include "SDF/SaveRecord.h"

#include <memory>

#include "Common/Exception.h"
#include "SDF/DocImpl.h"
#include "SDF/Read/FileStream.h"
#include "SDF/XRefTable.h"

namespace flx::SDF {

namespace {

// The generation of free numbers that may not be used again.
constexpr std::uint32_t s_never_reused = 65535;

}  // namespace

SaveRecord::SaveRecord(const XRefTable& table) {
  std::size_t size = table.Size();
  while (size > 1 && !table.Find(size - 1)) --size;
  m_entries.resize(size);
  for (std::size_t i = 0; i < size; ++i) {
    const Indirect* const entry = table.Find(i);
    if (!entry) continue;
    m_entries[i] = {entry->GetOffset(), entry->GetField3(), entry->GetField1()};
    if (!entry->IsFree()) continue;
    m_entries[i].is_changed = entry->IsModified();
    // Damaged tables lead anywhere.
    if (entry->GetOffset() >= size) m_entries[i].offset = 0;
    // An object that only this process needs keeps its number.
    if (i != 0 && entry->IsLoaded()) m_entries[i].generation = s_never_reused;
  }
}

SaveRecord::SaveRecord(std::size_t size) : m_entries(size, {0, 0, Indirect::e_in_use, true}) {
  m_entries[0] = {0, s_never_reused, Indirect::e_free, true};
}

void SaveRecord::AddObj(const Indirect& obj, Indirect::EntryType type, std::uint64_t offset,
                        std::uint32_t generation) {
  Entry& entry = m_entries[obj.GetObjNum()];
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
  const std::uint32_t generation =
      m_entries[obj_num].type == Indirect::e_compressed ? 0 : m_entries[obj_num].generation;
  m_entries[obj_num] = {m_entries[0].offset, generation, Indirect::e_free, true};
  m_entries[0].offset = obj_num;
  m_entries[0].is_changed = true;
}

void SaveRecord::LinkFreeEntries() {
  std::uint64_t next_free = 0;
  for (std::size_t i = m_entries.size(); i-- > 0;) {
    Entry& entry = m_entries[i];
    entry.is_changed = true;
    if (entry.type != Indirect::e_free) continue;
    const bool is_linked = i == 0 || entry.generation != s_never_reused;
    entry.offset = is_linked ? next_free : 0;
    if (is_linked) next_free = i;
  }
  m_entries[0].generation = s_never_reused;
}

void SaveRecord::Apply(DocImpl& doc) const {
  XRefTable& table = doc.GetXRefTable();
  for (const WrittenStream& written : m_streams) {
    Obj* const target = table.Find(written.obj_num)->GetTarget();
    if (target && target->IsStream())
      static_cast<FileStream*>(target)->SetSaved(written.data_offset, written.length, written.obj_num,
                                                 written.gen_num);
  }
  table.Resize(m_entries.size());
  // From the end, since freeing an object changes entry 0. After the streams, whose new lengths flag them.
  for (std::size_t i = m_entries.size(); i-- > 0;) {
    const Entry& written = m_entries[i];
    if (!written.is_changed) continue;
    XRefSlot& entry = table.GetAt(i);
    if (!entry)
      entry =
          std::make_unique<Indirect>(doc, nullptr, 0, static_cast<std::uint32_t>(i), 0, written.type, false);
    if (written.type == Indirect::e_free && !entry->IsFree()) doc.FreeObj(entry.Get());
    if (written.is_replaced) entry->Unload();
    entry->SetField1(written.type);
    entry->SetOffset(written.offset);
    entry->SetField3(written.generation);
    entry->SetModified(false);
    entry->SetNew(false);
  }
}

}  // namespace flx::SDF
