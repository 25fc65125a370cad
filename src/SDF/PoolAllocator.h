#pragma once
#include "SDF/Obj.h"

namespace flx::SDF {

// For the many small vectors inside objects: their memory comes from the pool of the objects.
template <class T>
struct PoolAllocator {
  using value_type = T;

  PoolAllocator() = default;
  template <class Other>
  explicit PoolAllocator(const PoolAllocator<Other>&) {}

  // NOLINTBEGIN(readability-identifier-naming)
  T* allocate(std::size_t count) { return static_cast<T*>(Obj::operator new(count * sizeof(T))); }
  void deallocate(T* memory, std::size_t count) { Obj::operator delete(memory, count * sizeof(T)); }
  // NOLINTEND(readability-identifier-naming)
  bool operator==(const PoolAllocator&) const { return true; }
};

}  // namespace flx::SDF
