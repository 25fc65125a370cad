#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <new>
#include <utility>
#include <vector>

namespace flx::Layout {
class iConstElement;
class iMutableElement;

// What a pool knows about the place of one element. The mark stands here and not in the element, so that it
// can still be read when the element is gone.
struct PoolSlot {
  // Null while the slot is free.
  iMutableElement* mp_element = nullptr;
  // -1 while the slot is free, 1 if the element is to survive the sweep, else 0.
  std::int32_t m_ref_count = -1;
  std::uint32_t m_live_index = 0;
};

// All working copies of one class. They never move, and their slots are used again without touching the heap.
class ObjectPool {
public:
  // So many slots are made at a time.
  static constexpr std::size_t kObjectAllocPoolSize = 12;

  ObjectPool(std::size_t object_size, std::size_t object_alignment);
  ObjectPool(const ObjectPool&) = delete;
  ObjectPool& operator=(const ObjectPool&) = delete;
  // Destroys the elements that are left.
  ~ObjectPool();

  // Whoever takes a slot constructs an element in its buffer, or gives it back.
  PoolSlot& TakeSlot();
  void* GetBuffer(PoolSlot& slot) const { return reinterpret_cast<std::byte*>(&slot) + m_header_size; }
  void GiveBack(PoolSlot& slot) noexcept;
  void DestroyObject(PoolSlot& slot) noexcept;

  void ClearMarks();
  // Destroys what isn't marked, and returns its size.
  std::size_t CollectUnreferenced();

  std::size_t NumUsed() const { return m_live.size(); }
  std::size_t Capacity() const { return m_chunks.size() * kObjectAllocPoolSize; }
  std::size_t PoolSize() const { return Capacity() * m_slot_size; }

private:
  struct Free {
    std::align_val_t alignment;
    void operator()(std::byte* chunk) const { ::operator delete(chunk, alignment); }
  };

  void AddChunk();

  const std::size_t m_object_size, m_alignment, m_header_size, m_slot_size;
  std::vector<std::unique_ptr<std::byte, Free>> m_chunks;
  std::vector<PoolSlot*> m_free, m_live;
};

// The working copies of one pagination, by class.
class ObjectPoolSet {
public:
  // Constructs a T with its slot, which it hands on to iMutableElement, and the given arguments.
  template <class T, class... Args>
  T& Make(Args&&... args) {
    ObjectPool& pool = GetPool<T>();
    PoolSlot& slot = pool.TakeSlot();
    try {
      return *new (pool.GetBuffer(slot)) T(slot, std::forward<Args>(args)...);
    } catch (...) {
      pool.GiveBack(slot);
      throw;
    }
  }

  template <class T>
  ObjectPool& GetPool() {
    static const std::size_t index = GetNewIndex();
    if (index >= m_pools.size()) m_pools.resize(index + 1);
    if (!m_pools[index]) m_pools[index] = std::make_unique<ObjectPool>(sizeof(T), alignof(T));
    return *m_pools[index];
  }

  // Destroys every element that this chain doesn't need, see iMutableElement::KeepAlive. Returns the bytes
  // freed.
  std::size_t CollectGarbage(const iConstElement* chain);

  std::size_t NumUsed() const;
  std::size_t GetMemoryUse() const;

private:
  // Each class has the same index in all sets.
  static std::size_t GetNewIndex();

  std::vector<std::unique_ptr<ObjectPool>> m_pools;
};

}  // namespace flx::Layout
