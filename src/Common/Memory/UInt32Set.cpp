/*
 * Keeps the keys in an open-addressing table, where probing starts at the key's low bits. Insert
 * rebuilds the table before it gets half full, so FindSlot meets an unused slot and ends.
 */
#include "Common/Memory/UInt32Set.h"

#include <bit>

namespace flx {

UInt32Set::UInt32Set(std::uint32_t expected_count) {
  // 100 expected keys get 256 slots.
  if (expected_count > 0) m_slots.Resize(std::bit_ceil(std::uint64_t{2} * expected_count));
}

void UInt32Set::Insert(std::uint32_t key) {
  if (!m_slots.IsEmpty() && FindSlot(key).is_used) return;
  // With 16 slots, the eighth key first doubles the table. Slots move then, so the key is looked
  // up again below.
  if (m_count + 1 >= m_slots.Size() / 2) Rebuild();
  FindSlot(key) = {key, true};
  ++m_count;
}

std::uint32_t UInt32Set::GetKeys(FlexVector<std::uint32_t>& keys) const {
  keys.Reserve(std::uint64_t{keys.Size()} + m_count);
  for (const Slot& slot : m_slots) {
    if (slot.is_used) keys.PushBack(slot.key);
  }
  return m_count;
}

UInt32Set::Slot& UInt32Set::FindSlot(std::uint32_t key) {
  const std::uint32_t mask = m_slots.Size() - 1;
  std::uint32_t position = key & mask;
  // Growing steps reach every slot of a table whose size is a power of two.
  for (std::uint32_t step = 1; m_slots[position].is_used && m_slots[position].key != key; ++step) {
    // In 16 slots, key 5 tries 5, 6, 8 and 11.
    position = (position + step) & mask;
  }
  return m_slots[position];
}

void UInt32Set::Rebuild() {
  FlexVector<Slot> slots;
  slots.Resize(std::max<std::uint64_t>(16, std::uint64_t{2} * m_slots.Size()));
  // From here on FindSlot searches the new table, while the loop reads the old one.
  std::swap(m_slots, slots);
  for (const Slot& slot : slots) {
    if (slot.is_used) FindSlot(slot.key) = slot;
  }
}

}  // namespace flx
