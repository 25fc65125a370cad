/*
 * Remembers where coordinates went in two generations of hash tables with open addressing. Lookups
 * try the fresh one, then the old. A fresh one that is full becomes the old one, and what that
 * held is forgotten, so memory stays bounded without tracking the age of single entries.
 */
#include "PDF/Render/PDFAGG/Hinting/SnapTable.h"

#include <algorithm>
#include <utility>

namespace flx::PDF {
namespace {

constexpr int s_slot_bits = 13;
constexpr std::size_t s_slot_count = 1 << s_slot_bits;
// At most 2047 of the 8192 slots are taken, so the probing in FindSlot meets a free one, which it
// needs to end.
constexpr std::size_t s_generation_size = 2047;

}  // namespace

std::optional<std::int64_t> SnapTable::Find(std::int64_t exact) const {
  const std::optional<std::int64_t> snapped = m_fresh.Find(exact);
  return snapped ? snapped : m_old.Find(exact);
}

void SnapTable::Record(std::int64_t exact, std::int64_t snapped) {
  if (!std::in_range<std::int32_t>(exact) || !std::in_range<std::int32_t>(snapped)) return;
  m_fresh.Insert(static_cast<std::int32_t>(exact), static_cast<std::int32_t>(snapped));
  if (m_fresh.size() < s_generation_size) return;
  std::swap(m_fresh, m_old);
  m_fresh.Clear();
}

void SnapTable::Clear() {
  m_fresh.Clear();
  m_old.Clear();
}

std::optional<std::int64_t> SnapTable::Generation::Find(std::int64_t exact) const {
  // Before the first Insert there are no slots to look into.
  const std::size_t entry = m_entries.empty() ? 0 : m_slots[FindSlot(exact)];
  if (entry == 0) return std::nullopt;
  return m_entries[entry - 1].snapped;
}

void SnapTable::Generation::Insert(std::int32_t exact, std::int32_t snapped) {
  m_slots.resize(s_slot_count);
  m_entries.push_back({exact, snapped});
  m_slots[FindSlot(exact)] = static_cast<std::uint16_t>(m_entries.size());
}

void SnapTable::Generation::Clear() {
  // Without entries the slots are all 0 already, or not there yet.
  if (!m_entries.empty()) std::fill(m_slots.begin(), m_slots.end(), 0);
  m_entries.clear();
}

std::size_t SnapTable::Generation::FindSlot(std::int64_t exact) const {
  // Coordinates on a grid differ only in their high bits; the golden ratio spreads them.
  std::size_t slot = static_cast<std::uint32_t>(exact) * 0x9E3779B1u >> (32 - s_slot_bits);
  while (m_slots[slot] != 0 && m_entries[m_slots[slot] - 1].exact != exact) slot = (slot + 1) % s_slot_count;
  return slot;
}

}  // namespace flx::PDF
