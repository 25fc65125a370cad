/*
 * Hands out equally sized slots for elements and reclaims them by mark and sweep. Each slot stands
 * in exactly one of two lists, free or live, and its live index lets it leave the live list
 * without a search. The pools of a set are collected together, because a chain can need elements
 * from several of them.
 */
#include "Layout/Engine/ObjectPool.h"

#include <sanitizer/asan_interface.h>

#include <algorithm>
#include <atomic>

#include "Layout/Engine/MutableElement.h"

namespace flx::Layout {

namespace {

// Works for any alignment above 0: a size of 20 with an alignment of 8 gives 27 / 8 * 8 = 24, and
// 24 stays 24.
constexpr std::size_t RoundUp(std::size_t size, std::size_t alignment) {
  return (size + alignment - 1) / alignment * alignment;
}

}  // namespace

ObjectPool::ObjectPool(std::size_t object_size, std::size_t object_alignment)
    : m_object_size(object_size),
      m_alignment(std::max(object_alignment, alignof(PoolSlot))),
      m_header_size(RoundUp(sizeof(PoolSlot), m_alignment)),
      m_slot_size(m_header_size + RoundUp(object_size, m_alignment)) {}

ObjectPool::~ObjectPool() {
  while (!m_live.empty()) DestroyObject(*m_live.back());
  // The chunks go back to the heap next, and it must not find them poisoned.
  for (PoolSlot* slot : m_free) ASAN_UNPOISON_MEMORY_REGION(GetBuffer(*slot), m_object_size);
}

void ObjectPool::AddChunk() {
  // Room for all slots, so that giving one back never fails.
  const std::size_t capacity = Capacity() + kObjectAllocPoolSize;
  // The first chunk needs 12 places and reserves 24, the second fits, and the third needs 36 and
  // reserves 72. All lists grow before the chunk is allocated, so that a failure can't leave it
  // without an owner.
  if (m_free.capacity() < capacity) m_free.reserve(2 * capacity);
  if (m_live.capacity() < capacity) m_live.reserve(2 * capacity);
  if (m_chunks.capacity() == m_chunks.size()) m_chunks.reserve(2 * m_chunks.size() + 1);
  const std::align_val_t alignment{m_alignment};
  auto* const chunk = static_cast<std::byte*>(::operator new(kObjectAllocPoolSize* m_slot_size, alignment));
  m_chunks.emplace_back(chunk, Free{alignment});
  // Backwards, since slots are taken from the end of the list: the first slot of the chunk goes
  // out first.
  for (std::size_t i = kObjectAllocPoolSize; i-- > 0;) {
    auto* const slot = new (chunk + i * m_slot_size) PoolSlot;
    // Otherwise the sanitizer sees no access to an element that is gone.
    ASAN_POISON_MEMORY_REGION(GetBuffer(*slot), m_object_size);
    m_free.push_back(slot);
  }
}

PoolSlot& ObjectPool::TakeSlot() {
  if (m_free.empty()) AddChunk();
  PoolSlot& slot = *m_free.back();
  m_free.pop_back();
  slot.m_live_index = static_cast<std::uint32_t>(m_live.size());
  m_live.push_back(&slot);
  ASAN_UNPOISON_MEMORY_REGION(GetBuffer(slot), m_object_size);
  return slot;
}

void ObjectPool::GiveBack(PoolSlot& slot) noexcept {
  slot.mp_element = nullptr;
  slot.m_ref_count = -1;
  // The last live slot fills the gap: with A, B and C live, giving back A puts C at index 0. For
  // the last slot itself both assignments change nothing.
  m_live.back()->m_live_index = slot.m_live_index;
  m_live[slot.m_live_index] = m_live.back();
  m_live.pop_back();
  m_free.push_back(&slot);
  ASAN_POISON_MEMORY_REGION(GetBuffer(slot), m_object_size);
}

void ObjectPool::DestroyObject(PoolSlot& slot) noexcept {
  slot.m_ref_count = -1;
  if (slot.mp_element) slot.mp_element->~iMutableElement();
  GiveBack(slot);
}

void ObjectPool::ClearMarks() {
  for (PoolSlot* slot : m_live) slot->m_ref_count = 0;
}

std::size_t ObjectPool::CollectUnreferenced() {
  const std::size_t used = NumUsed();
  for (std::size_t i = 0; i < m_live.size();) {
    if (m_live[i]->m_ref_count > 0) {
      ++i;
    } else {
      DestroyObject(*m_live[i]);  // the last one takes its place in the list
    }
  }
  return (used - NumUsed()) * m_object_size;
}

std::size_t ObjectPoolSet::GetNewIndex() {
  // Atomic, because two threads can ask for the pools of two classes for the first time at once.
  static std::atomic<std::size_t> count = 0;
  return count++;
}

std::size_t ObjectPoolSet::CollectGarbage(const iConstElement* chain) {
  // An entry is null when its class has an index but no pool in this set.
  for (const auto& pool : m_pools) {
    if (pool) pool->ClearMarks();
  }
  iMutableElement::KeepChainAlive(chain);
  std::size_t freed = 0;
  for (const auto& pool : m_pools) {
    if (pool) freed += pool->CollectUnreferenced();
  }
  return freed;
}

std::size_t ObjectPoolSet::NumUsed() const {
  std::size_t used = 0;
  for (const auto& pool : m_pools) used += pool ? pool->NumUsed() : 0;
  return used;
}

std::size_t ObjectPoolSet::GetMemoryUse() const {
  std::size_t size = 0;
  for (const auto& pool : m_pools) size += pool ? pool->PoolSize() : 0;
  return size;
}

}  // namespace flx::Layout
