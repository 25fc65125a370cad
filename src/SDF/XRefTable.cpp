#include "SDF/XRefTable.h"

#include <algorithm>
#include <utility>

namespace flx::SDF {

std::unique_ptr<Indirect>& XRefTable::GetOverflowAt(std::size_t obj_num) {
  const std::lock_guard lock(m_mutex);
  return m_overflow[obj_num - m_entries.size()];
}

Indirect* XRefTable::FindInOverflow(std::uint64_t obj_num) const {
  const std::lock_guard lock(m_mutex);
  const std::uint64_t index = obj_num - m_entries.size();
  return index < m_overflow.size() ? m_overflow[index].get() : nullptr;
}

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

std::unique_ptr<Indirect>& XRefTable::Grow(std::size_t obj_num) {
  if (obj_num >= m_entries.size()) {
    Merge();
    if (obj_num >= m_entries.capacity())
      m_entries.reserve(std::max(obj_num + 1024, m_entries.capacity() + m_entries.capacity() / 2));
    if (obj_num >= m_entries.size()) m_entries.resize(obj_num + 1);
  }
  return m_entries[obj_num];
}

Indirect* XRefTable::PushBack(std::unique_ptr<Indirect> entry) {
  Merge();
  return m_entries.emplace_back(std::move(entry)).get();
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

Indirect* XRefTable::GetShared(SharedObj which, DocImpl& doc, Indirect::EntryType type,
                               std::unique_ptr<Obj> (*make)()) {
  const std::lock_guard lock(m_mutex);
  if (!mp_shared[which]) {
    const auto obj_num = static_cast<std::uint32_t>(m_entries.size() + m_overflow.size());
    auto& entry = m_overflow.emplace_back();
    entry = std::make_unique<Indirect>(doc, make().release(), 0, obj_num, 0, type, false);
    mp_shared[which] = entry.get();
  }
  return mp_shared[which];
}

bool XRefTable::IsShared(const Indirect* entry) const {
  const std::lock_guard lock(m_mutex);
  return std::find(std::begin(mp_shared), std::end(mp_shared), entry) != std::end(mp_shared);
}

void XRefTable::ForgetShared(const Indirect* entry) {
  const std::lock_guard lock(m_mutex);
  std::replace(std::begin(mp_shared), std::end(mp_shared), const_cast<Indirect*>(entry),
               static_cast<Indirect*>(nullptr));
}

}  // namespace flx::SDF
